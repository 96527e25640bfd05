// Cross-platform names: how a file is named between hosts and guests whose paths differ.
//
// Such a name is a list of components in UTF-8, separated by single NUL bytes, with none before
// the first and none after the last. Several NULs between components count as one when a name is
// read. "." and ".." are never components. Conversions into host paths refuse what breaks this, so
// a path that comes out of them leads nowhere but down.
#pragma once

#include <optional>
#include <string>
#include <string_view>

// The length of the component at `begin`, or -1 when the name is malformed there (it begins or ends
// with NUL). `*next` is where the following component begins, `end` after the last. At `end` the
// length is 0.
int CPName_GetComponent(const char* begin, const char* end, const char** next);

// Every component behind `separator`; an empty name gives an empty path. Nothing when the name is
// malformed or the path and its NUL need more than `limit` bytes.
std::optional<std::string> CPNameConvertFrom(std::string_view name, char separator, size_t limit);
// The same with each component escaped first (hgfsEscape.h): the form for names from a guest.
std::optional<std::string> CPNameEscapeAndConvertFrom(std::string_view name, char separator,
                                                      size_t limit);

// Host paths into names; separators at both ends are dropped and the components unescaped.
std::string CPName_FromHostPath(std::string_view path, char separator);
std::string CPName_FromPosixPath(std::string_view path);
std::string CPName_FromWindowsPath(std::string_view path);
// The same for a path from the top of the host's file system: its components follow "root", and
// for Windows then "drive" and a letter, or "unc" and a machine.
std::string CPName_FromPosixRootPath(std::string_view path);
std::string CPName_FromWindowsRootPath(std::string_view path);

// For log lines: "|" in place of each NUL, cut to 127 characters.
std::string CPName_DebugString(std::string_view name);
