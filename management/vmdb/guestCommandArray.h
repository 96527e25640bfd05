// Commands of a command array that the guest's tools carry out.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "qev/vmdb/commandArray.h"

// Reads a command's arguments. After the first failure the rest are empty: check `error` at the
// end.
class QEVVmdbArguments {
  public:
    QEVVmdbArguments(VmdbCtx* context, std::string path)
        : context_(context), path_(std::move(path)) {}

    VmdbError error = VMDB_SUCCESS;

    int32_t Int(const char* name);
    bool Bool(const char* name);
    std::string Text(const char* name);      // may be empty
    std::string NeedText(const char* name);  // VMDB_BAD_ARGUMENT when it is empty
    // The elements of an array below, each with its own arguments.
    std::vector<QEVVmdbArguments> Elements(const std::string& array);
    // Takes over the failures of the elements.
    void Join(const std::vector<QEVVmdbArguments>& elements);
    void Need(bool ok) { Note(ok ? VMDB_SUCCESS : VMDB_BAD_ARGUMENT); }

  private:
    void Note(VmdbError result) { error = error < 0 ? error : result < 0 ? result : VMDB_SUCCESS; }

    VmdbCtx* context_;
    std::string path_;
};

// Writes what the guest has answered to the nodes at `out`, in one transaction.
using QEVVmdbResultFn = VmdbError (*)(VmdbCtx* context, const std::string& out,
                                      const std::string& answer);

// Sends the message; the guest's answer becomes the command's outcome, and `result` (may be null)
// takes out of it what the client wants to know. VMDB_ERROR when the message can't be queued.
VmdbError QEVVmdb_SendGuestCommand(const QEVVmdbCommand& command, const std::string& application,
                                   std::string_view message, QEVVmdbResultFn result);

// A text that came from the guest: VMDB_ERROR when it isn't UTF-8.
VmdbError QEVVmdbCbSetUtf8(VmdbCtx* context, const std::string& path, std::string_view text);
// A path for a new element of the array, with its final "/".
VmdbError QEVVmdb_NewElement(VmdbCtx* context, const std::string& array, std::string* element);
