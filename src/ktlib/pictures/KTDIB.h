#pragma once

#include "platform/pictures/PackedBitmap.h"

// A device-independent bitmap of 1, 4, 8 or 24 bits as records and other programs take it.
using KTDIB = plat::PackedBitmap;
