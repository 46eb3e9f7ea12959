// What tests need besides the common headers.
#pragma once

#include "../src/Precompiled.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
