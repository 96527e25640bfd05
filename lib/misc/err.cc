// The texts of system error numbers.
#include "lib/misc/err.h"

#include <cerrno>
#include <cstring>
#include <memory>
#include <string>

#include "lib/misc/containers/hashTable.h"
#include "lib/misc/errnoGuard.h"
#include "lib/string/str.h"

namespace {

// Never freed once it is in a table.
struct ErrorText {
    int number;
    std::string text;
};

constexpr uint32_t kBuckets = 2048;

HashTable* errNumTable;  // by number
HashTable* errPtrTable;  // by the address of the text

HashTable* Table(HashTable** table) {
    return HashTable_GetOrAlloc(table, kBuckets, HASH_INT_KEY | HASH_FLAG_ATOMIC);
}

ErrorText* AddText(int errorNumber) {
    char buffer[2048];
    std::string text = Err_Strerror(errorNumber, buffer, sizeof buffer);
    text.resize(Str_WholeLength(text));
    auto added = std::make_unique<ErrorText>(errorNumber, std::move(text));
    // Another thread may have been first.
    auto* kept = static_cast<ErrorText*>(
        HashTable_LookupOrInsert(Table(&errNumTable), errorNumber, added.get()));
    if (kept == added.get()) {
        (void)added.release();
    }
    return kept;
}

}  // namespace

const char* Err_ErrnoToString(int errorNumber) {
    ErrnoGuard keep;
    ErrorText* error;
    if (!HashTable_Lookup(Table(&errNumTable), errorNumber, &error)) {
        error = AddText(errorNumber);
    }
    // Every time, since the thread that made the text may not have got here yet.
    const char* text = error->text.c_str();
    HashTable_LookupOrInsert(Table(&errPtrTable), HashTableKey::FromAddress(text), error);
    return text;
}

const char* Err_LastErrnoString() { return Err_ErrnoToString(errno); }

int Err_StringToErrno(const char* text) {
    ErrorText* error;
    bool found = HashTable_Lookup(Table(&errPtrTable), HashTableKey::FromAddress(text), &error);
    return found ? error->number : -1;
}

const char* Err_Strerror(int errorNumber, char* buffer, size_t size) {
    return strerror_r(errorNumber, buffer, size);
}
