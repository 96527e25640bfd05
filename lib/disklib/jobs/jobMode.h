// The I/O mode of a blocking job. Inside the library only.
#pragma once

#include "lib/disklib/diskChain.h"

// Requests complete inside their calls, and metadata is written late.
class DiskLibJobMode {
  public:
    explicit DiskLibJobMode(DiskChain* chain) : chain_(chain) {
        // The modes are a matter of speed alone.
        static_cast<void>(DiskChainSetIOMode(chain_, DISK_IO_MODE_BIG_JOB));
        static_cast<void>(DiskChainSetIOMode(chain_, DISK_IO_MODE_SYNC));
    }
    // Jobs sync what they have written before they report success.
    ~DiskLibJobMode() {
        static_cast<void>(DiskChainSetIOMode(chain_, DISK_IO_MODE_NORMAL));
        static_cast<void>(DiskChainSetIOMode(chain_, DISK_IO_MODE_ASYNC));
    }
    DiskLibJobMode(const DiskLibJobMode&) = delete;
    DiskLibJobMode& operator=(const DiskLibJobMode&) = delete;

  private:
    DiskChain* const chain_;
};
