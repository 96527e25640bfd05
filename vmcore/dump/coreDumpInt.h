// The files of a core dump.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "lib/crypto/dataTransform.h"

inline constexpr size_t kCoreDumpPage = 4096;

// A compressed file in the working directory, written from front to back. After a failed write
// nothing more is written, and every call returns false.
class CoreDumpFile {
  public:
    // `name` lacks the ".gz" that the file gets. Null, with a line in the log, on failure.
    static std::unique_ptr<CoreDumpFile> Create(const std::string& name);

    bool Write(const void* data, size_t size);
    template <typename Record>
    bool WriteRecord(const Record& record) {
        return Write(&record, sizeof record);
    }
    bool WriteZeros(uint64_t count);
    bool WriteZerosUntil(uint64_t offset) {
        return offset >= offset_ ? WriteZeros(offset - offset_) : Fail();
    }
    // The contents of a machine page; ones when it can't be read, which `read` (may be null) tells.
    // `page` is its number for people.
    bool WriteMachinePage(uint64_t mpn, uint64_t page, bool* read);
    bool Close();  // what is still buffered is written

    bool Failed() const { return !ok_; }
    uint64_t Offset() const { return offset_; }  // of the next byte, before compression
    const std::string& Path() const { return path_; }

  private:
    explicit CoreDumpFile(std::string path) : path_(std::move(path)) {}
    bool Fail() {
        ok_ = false;
        return false;
    }

    const std::string path_;
    std::unique_ptr<DataTransform> chain_;
    uint64_t offset_ = 0;
    bool ok_ = true;
};

// Writes "debug.guest" and "debug.vmem": the registers and the memory of the guest. What can't be
// written is logged.
void CoreDump_WriteGuest(int numVCPUs);
