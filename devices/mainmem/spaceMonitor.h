// Watching the free space of a host volume while the machine runs. A guest whose memory can't be
// written any more would fail without warning, so it is paused with a question first. The closer
// the volume is to being full, the more often it is looked at.
//
// Main thread.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

class MainMemSpaceMonitor {
  public:
    // Both answer null when "mainMem.freeSpaceCheck" is off.

    // Room for the holes that a paging file still has. The descriptor is borrowed.
    static std::unique_ptr<MainMemSpaceMonitor> ForPageFile(int file, uint64_t bytes,
                                                            const std::string& directory,
                                                            const std::string& path);
    // Room beside the configuration for suspending the machine.
    static std::unique_ptr<MainMemSpaceMonitor> ForMachine();
    ~MainMemSpaceMonitor();

  private:
    MainMemSpaceMonitor(int file, uint64_t bytes, std::string directory, std::string path);
    static void Check(void* monitor);
    void MainMemPageFileSpaceCheck();
    void MainMemHostSpaceCheck();
    void CheckAgain(int64_t seconds);
    void HoldGuest(bool hold);
    void OnEnoughSpace();
    void ReportShortage(uint64_t missingBytes, bool critical);

    const int file_;  // -1 for the machine's monitor
    const uint64_t bytes_;
    const std::string directory_;
    const std::string path_;
    bool checkedBefore_ = false;
    uint64_t repeatSeconds_ = 1;  // from a question to the next, while nothing changes
    bool holdsGuest_ = false;
};
