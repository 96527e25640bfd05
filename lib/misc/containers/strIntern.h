// Small integer ids in place of strings.
//
// PStrIntern keeps strings for good and finds them without a lock. StrIntern counts references and
// drops strings that have none, in batches. All calls are thread-safe but for Destroy. A
// case-insensitive table keeps its strings in lower case; only the letters A to Z have one.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

struct PStrIntern;
struct StrIntern;

// Frees the table with its strings. Null is allowed. A unique_ptr calls it by itself.
void PStrIntern_Destroy(PStrIntern* table);
void StrIntern_Destroy(StrIntern* table);

template <>
struct std::default_delete<PStrIntern> {
    void operator()(PStrIntern* table) const { PStrIntern_Destroy(table); }
};
template <>
struct std::default_delete<StrIntern> {
    void operator()(StrIntern* table) const { StrIntern_Destroy(table); }
};

std::unique_ptr<PStrIntern> PStrIntern_Init(bool caseInsensitive);
// The string's id. Ids count up from 0.
int32_t PStrIntern_Intern(PStrIntern* table, std::string_view string);
// The same, or -1 for an unknown string.
int32_t PStrIntern_Lookup(const PStrIntern* table, std::string_view string);
// Valid until the table is destroyed.
const char* PStrIntern_GetString(const PStrIntern* table, int32_t id);

std::unique_ptr<StrIntern> StrIntern_Init(bool caseInsensitive);
// The string's id, with one more reference for the caller.
int32_t StrIntern_Intern(StrIntern* table, std::string_view string);
// The id without a reference, or -1 for an unknown string.
int32_t StrIntern_Lookup(StrIntern* table, std::string_view string);
void StrIntern_AddRef(StrIntern* table, int32_t id);
void StrIntern_Release(StrIntern* table, int32_t id);
// Valid while the caller has a reference.
const char* StrIntern_GetString(StrIntern* table, int32_t id);
