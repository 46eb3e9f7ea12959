#pragma once

#include <cstdint>
#include <string>

namespace plat {

// The result of an interface method. Any 32-bit value may occur, and the top bit indicates failure. The constants below
// are those that our code returns or tests for.
enum class HResult : std::uint32_t {};

constexpr bool failed(HResult result) { return (static_cast<std::uint32_t>(result) & 0x80000000) != 0; }

inline constexpr HResult S_OK {0};
inline constexpr HResult S_FALSE {1};
inline constexpr HResult E_NOTIMPL {0x80004001};
inline constexpr HResult E_NOINTERFACE {0x80004002};
inline constexpr HResult E_POINTER {0x80004003};
inline constexpr HResult E_ABORT {0x80004004};
inline constexpr HResult E_FAIL {0x80004005};
inline constexpr HResult E_UNEXPECTED {0x8000FFFF};
inline constexpr HResult E_ACCESSDENIED {0x80070005};
inline constexpr HResult E_OUTOFMEMORY {0x8007000E};
inline constexpr HResult E_INVALIDARG {0x80070057};

inline constexpr HResult DISP_E_MEMBERNOTFOUND {0x80020003};
inline constexpr HResult DISP_E_PARAMNOTFOUND {0x80020004};
inline constexpr HResult DISP_E_TYPEMISMATCH {0x80020005};
inline constexpr HResult DISP_E_UNKNOWNNAME {0x80020006};
inline constexpr HResult DISP_E_EXCEPTION {0x80020009};
inline constexpr HResult DISP_E_OVERFLOW {0x8002000A};
inline constexpr HResult DISP_E_BADINDEX {0x8002000B};
inline constexpr HResult DISP_E_BADPARAMCOUNT {0x8002000E};

inline constexpr HResult CONNECT_E_NOCONNECTION {0x80040200}; // unknown cookie, or no such connection point
inline constexpr HResult CONNECT_E_CANNOTCONNECT {0x80040202}; // the sink lacks the interface

inline constexpr HResult CLASS_E_NOAGGREGATION {0x80040110};
inline constexpr HResult CLASS_E_CLASSNOTAVAILABLE {0x80040111};
inline constexpr HResult REGDB_E_WRITEREGDB {0x80040152};
inline constexpr HResult REGDB_E_CLASSNOTREG {0x80040154};
inline constexpr HResult CO_E_ALREADYINITIALIZED {0x800401F1};

inline constexpr HResult STG_E_FILENOTFOUND {0x80030002};
inline constexpr HResult STG_E_PATHNOTFOUND {0x80030003};
inline constexpr HResult STG_E_TOOMANYOPENFILES {0x80030004};
inline constexpr HResult STG_E_ACCESSDENIED {0x80030005};
inline constexpr HResult STG_E_LOCKVIOLATION {0x80030021};
inline constexpr HResult STG_E_FILEALREADYEXISTS {0x80030050};
inline constexpr HResult STG_E_MEDIUMFULL {0x80030070};
inline constexpr HResult STG_E_INVALIDNAME {0x800300FC};
inline constexpr HResult STG_E_NOTCURRENT {0x80030101};
inline constexpr HResult STG_E_DOCFILECORRUPT {0x80030109};

// Returns a short English description, for viewers that receive a failure without error information.
std::u16string messageText(HResult result);

} // namespace plat
