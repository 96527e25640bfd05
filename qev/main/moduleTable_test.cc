#include "qev/main/moduleTable.h"

#include <gtest/gtest.h>

#include <cstdio>

namespace {

// Prints what the tables hold: a look into the state of the program.
template <typename Entry, size_t N>
void ExpectNames(const char* table, std::span<const Entry* const> entries,
                 const moduleRows::Row (&rows)[N]) {
    ASSERT_EQ(entries.size(), N);
    size_t built = 0;
    for (size_t row = 0; row < N; row++) {
        if (entries[row] == nullptr) {
            continue;
        }
        printf("%s %3zu %s\n", table, row, entries[row]->name);
        EXPECT_EQ(entries[row]->name, rows[row].name) << table << " row " << row;
        built++;
    }
    printf("%s: %zu of %zu rows are built.\n", table, built, N);
    EXPECT_GT(built, 0u);
}

TEST(ModuleTable, BuiltRowsHaveTheirNames) {
    ExpectNames("init", ModuleTable_InitRows(), moduleRows::kInit);
    ExpectNames("power-on", ModuleTable_PowerOnRows(), moduleRows::kPowerOn);
}

}  // namespace
