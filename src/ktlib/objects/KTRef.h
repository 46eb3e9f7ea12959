#pragma once

#include "platform/com/Unknown.h"

// Holds one use of a shared object that counts its own uses with addRef() and release().
template <typename T>
using KTRef = plat::Ref<T>;
