// Arithmetic on the paths of the tree database. Nothing here looks at a database or takes a lock.
//
// A path is a sequence of components, each followed by "/"; an absolute one also begins with "/".
// A relative path may begin with ".." components. A component that begins with "#" is an element
// of an array, one that begins with "##" an element of a command array. "#" and "##" alone are
// wildcards, which stand for any element. Results of type string_view point into the argument.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

inline constexpr size_t kVmdbMaxPathLength = 253;

// `relative` seen from `base`, with a final "/". Empty when the result is too long, lies above the
// root or holds a NUL.
std::optional<std::string> VmdbUtil_JoinPath(std::string_view base, std::string_view relative);

// The way from `base`, which ends with "/", to `target`. A relative target is returned as it is.
// Empty when the result is too long.
std::optional<std::string> VmdbUtil_RelPath(std::string_view target, std::string_view base);
// The same, but the result names at least one component of the target. Cross references are stored
// in this form.
std::optional<std::string> VmdbUtil_RelPathKeepLast(std::string_view target, std::string_view base);

// "/a/b/" has the parent "/a/" and the last component "b". Both are empty for the root.
std::string_view VmdbUtil_ParentPath(std::string_view path);
std::string_view VmdbUtil_GetLastComponent(std::string_view path);
// The number of components of an absolute path with its final "/", and its first `depth` ones.
size_t VmdbUtil_Depth(std::string_view path);
std::string_view VmdbUtil_Ancestor(std::string_view path, size_t depth);

// The first text in bytewise order behind all paths at and below `path`, which ends with "/".
std::string VmdbUtil_SubtreeEnd(std::string_view path);
// The path with every element replaced by its wildcard.
std::string VmdbUtil_SchemaPath(std::string_view path);
// "#" or "##" for the name of an element or a wildcard, else empty.
std::string_view VmdbUtil_WildcardOf(std::string_view name);

bool VmdbUtil_HasNoElement(std::string_view path);
bool VmdbUtil_IsConcretePath(std::string_view path);  // no component is a wildcard
// These three look at the last component. A wildcard counts as an element.
bool VmdbUtil_IsElementPath(std::string_view path);
bool VmdbUtil_IsCmdElementPath(std::string_view path);
bool VmdbUtil_IsWildcardPath(std::string_view path);
// The path up to the end of its first command element. Empty when it has none.
std::string_view VmdbUtil_FindCmdArray(std::string_view path);

// A final "/" on either side doesn't count.
bool VmdbUtil_SamePath(std::string_view a, std::string_view b);
// True when the path begins with the pattern, in which "#/" matches the rest of an element's name.
// `exact` (may be null) tells whether both end together.
bool VmdbUtil_PathMatches(std::string_view path, std::string_view pattern, bool* exact);
// The beginning of the path that the pattern covers, as far as both reach. Empty when they differ.
std::optional<std::string_view> VmdbUtil_MatchPathPrefix(std::string_view path,
                                                         std::string_view pattern);

// The numbers in the names of elements are hexadecimal.
std::string VmdbUtil_FormatIndex(uint64_t index);
std::optional<uint64_t> VmdbUtil_ParseIndex(std::string_view text);
