// For tests: a simple model of processors with page tables, and of the few instructions that random
// programs for them consist of.
//
// It has no caches, and looks each address up in the tables. But it knows which translations a
// processor may have cached, and refuses a step that would use one that is out of date: the program
// has to drop it first.
#pragma once

#include <cstdint>
#include <cstring>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "vmmon/soft/architecture.h"

namespace modelMachine {

// Entries of page tables.
inline constexpr uint64_t kIsPresent = 1 << 0;
inline constexpr uint64_t kIsWritable = 1 << 1;
inline constexpr uint64_t kIsForUsers = 1 << 2;
inline constexpr uint64_t kIsAccessed = 1 << 5;
inline constexpr uint64_t kIsDirty = 1 << 6;
inline constexpr uint64_t kIsLarge = 1 << 7;
inline constexpr uint64_t kIsGlobal = 1 << 8;
inline constexpr uint64_t kIsData = uint64_t{1} << 63;  // no code

// The tables of a program's addresses, which all lie below 1 GiB.
struct Space {
    unsigned entryBytes;  // 4 for the old format
    uint64_t cr3;
    uint64_t directory;

    uint64_t LargeBytes() const { return entryBytes == 4 ? 4 << 20 : 2 << 20; }
};

// Memory that lies at other addresses, too, until the host moves it.
struct Window {
    uint64_t address;
    uint64_t bytes;
    uint64_t from;  // in memory; kNothing
    bool isReadOnly;
};
inline constexpr uint64_t kNothing = UINT64_MAX;

// What a read finds where no memory is.
inline uint8_t DeviceByte(uint64_t physical) { return static_cast<uint8_t>(physical * 7 + 3); }

struct Translation {
    uint64_t page;
    uint64_t physical;
    uint64_t rights;
    uint64_t mappedBytes;
    bool isGlobal;

    bool operator==(const Translation&) const = default;
};

struct Processor {
    uint64_t rax = 0;
    bool isUser = false;
    unsigned space = 0;
    bool hasGlobal = false;     // CR4.PGE
    bool protectsPages = true;  // CR0.WP
    bool hasNoExecute = true;   // EFER.NXE
    std::vector<Translation> cached;

    // A debugger's points: an instruction, and four bytes of data. 0: none.
    uint64_t breakpoint = 0;
    uint64_t watched = 0;
    bool watchesReads = false;
    unsigned hits = 0;
    bool isWatchHit = false;  // by the running instruction
};

// These are thrown by a step.
struct PageFault {
    uint64_t error;
    uint64_t address;
};
struct OutOfDate {  // the processor may have another translation
    uint64_t linear;
};
struct Unknown {};  // the step is none that the model can take

class Machine {
  public:
    enum class Access { Read, Write, Fetch };

    Machine(std::span<const uint8_t> memory, const Space (&spaces)[2], const Window& window)
        : window(window), memory_(memory.begin(), memory.end()), spaces_(spaces) {}

    uint64_t Load(Processor& cpu, uint64_t linear, unsigned bytes, Access access = Access::Read);
    void Store(Processor& cpu, uint64_t linear, uint64_t value, unsigned bytes);
    void AddTo(Processor& cpu, uint64_t linear, uint32_t value);
    // Runs a function. `data` is in RBX, `count` in ECX.
    void Call(Processor& cpu, uint64_t function, uint64_t data, uint32_t count);
    void Put(uint64_t physical, uint64_t value, unsigned bytes);  // as a device does

    static void DropPage(Processor& cpu, uint64_t linear);
    static void DropLocal(Processor& cpu);

    // A step can be taken back until the next one begins.
    void BeginStep();
    void TakeBack();

    const std::vector<uint8_t>& Memory() const { return memory_; }
    // Pages that processors have written other than through the window, before this step.
    const std::set<uint64_t>& WrittenPages() const { return writtenPages_; }

    Window window;

  private:
    uint64_t Translate(Processor& cpu, uint64_t linear, Access access);
    uint64_t PlaceOf(uint64_t physical) const;
    uint64_t Get(uint64_t physical, unsigned bytes) const {
        uint64_t value = 0;
        memcpy(&value, &memory_[physical], bytes);
        return value;
    }

    std::vector<uint8_t> memory_;
    const Space (&spaces_)[2];
    std::vector<std::pair<uint64_t, uint8_t>> replaced_;
    std::vector<uint64_t> writtenByStep_;
    std::set<uint64_t> writtenPages_;
};

}  // namespace modelMachine
