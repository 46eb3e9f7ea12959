#pragma once

#include "platform/pictures/PackedBitmap.h"

// A device-independent bitmap of 1, 4, 8 or 24 bits, in the form that records and other programs use.
using KTDIB = plat::PackedBitmap;
