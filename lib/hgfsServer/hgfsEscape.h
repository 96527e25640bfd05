// Escaping: how a guest's file name holds a character that the host forbids in its own.
//
// Such a character becomes its substitute and "%": a slash is "!%" in the host's name. Where the
// guest's name itself has a "%" that would be read so, "]" is put before it: "!%" becomes "!]%",
// and "!]%" becomes "!]]%". Each component of a cross-platform name (cpName.h) is escaped by
// itself.
#pragma once

#include <optional>
#include <string>
#include <string_view>

inline constexpr std::string_view HGFS_ILLEGAL_CHARS = "/";
inline constexpr std::string_view HGFS_SUBSTITUTE_CHARS = "!";  // in the same order

// 0 when nothing needs escaping, -1 when the name is malformed, else the length once escaped.
int HgfsEscape_GetSize(std::string_view name);
// The escaped name; nothing when it is malformed.
std::optional<std::string> HgfsEscape_Apply(std::string_view name);
// The name before it was escaped.
std::string HgfsEscape_Revert(std::string_view name);
