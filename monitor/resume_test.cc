// A guest that doesn't notice that its machine was saved, and that it was powered off and restored
// in between. All modules are the real ones; the test keeps the checkpoint in memory.
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <map>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "monitor/testing/wholeMachineTest.h"
#include "qev/checkpoint/checkpointInt.h"
#include "qev/checkpoint/migrate.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/qev/main/cpu/cptVcpu.h"
#include "vmcore/qev/main/memory/physMemHandle.h"
#include "vmcore/qev/main/ports/ioSpace.h"
#include "vmcore/qev/main/sharedArea.h"
#include "vmcore/qev/main/sharedState.h"

namespace {

// ---- The checkpoint ----------------------------------------------------------------------------

std::map<std::string, TestCheckpoint> groups;
std::string memory(640 << 10, '\0');

void SaveGroups() {
    CheckpointForEachGroup([](const CheckpointGroup& group) {
        if (group.ops.checkpoint != nullptr &&
            groups[group.name].Save(group.name) != CHECKPOINT_DONE) {
            Log("The group %s isn't saved.\n", group.name.c_str());
            _exit(97);
        }
        return true;
    });
    PhysMem_Read(0, memory.data(), memory.size(), 0, 0);
    Log("Letter |\n");
}

void RestoreGroups() {
    checkpointMode = CHECKPOINT_MODE_RESTORING;
    PhysMem_Write(0, memory.data(), memory.size(), 0, 0);
    for (auto& [name, checkpoint] : groups) {
        if (checkpoint.Restore(name) != CHECKPOINT_DONE) {
            Log("The group %s isn't restored.\n", name.c_str());
            _exit(96);
        }
    }
}

void Sync() {
    CheckpointForEachGroup([](const CheckpointGroup& group) {
        TestCheckpoint().Sync(group.name, checkpointMode);
        return true;
    });
}

// ---- The steps ---------------------------------------------------------------------------------

// What the guest asks for. The main loop comes to it later.
std::atomic<bool> wantsStun = false;
std::atomic<bool> wantsPowerCycle = false;
bool powersOnFromCheckpoint = false;

constexpr uint16_t kPort = 0xEB;

uint32_t ServePort(void*, uint16_t, uint32_t count, uint32_t, uint32_t, void* buffer) {
    const char letter = *static_cast<char*>(buffer);
    Log("Letter %c\n", letter);
    if (letter == 'H' || letter == 'P') {
        wantsPowerCycle = letter == 'P';
        wantsStun = true;
        QEV_WakeMainLoop();
        const auto* const requested = kSharedRequestedCptState.Get();
        while (*requested != CHECKPOINT_MODE_STUNNING) {  // the guest would be done before
            std::this_thread::yield();
        }
    }
    return count;
}

}  // namespace

bool Checkpoint_TakeStunRequest() {
    if (!wantsStun.exchange(false)) {
        return false;
    }
    checkpointMode = CHECKPOINT_MODE_STUNNING;
    QEV_StopVCPUs(true, "stun");
    return true;
}

void Checkpoint_ProcessMode(CheckpointMode mode) {
    checkpointMode = mode;
    switch (mode) {
        case CHECKPOINT_MODE_STUNNING:
            Sync();
            CptVCPU_RequestState(CHECKPOINT_MODE_STUNNED);
            break;
        case CHECKPOINT_MODE_STUNNED:
            CptVCPU_RequestState(CHECKPOINT_MODE_SAVING);
            break;
        case CHECKPOINT_MODE_SAVING:
            SaveGroups();
            if (wantsPowerCycle) {
                powersOnFromCheckpoint = true;
                checkpointMode = CHECKPOINT_MODE_IDLE;
                theCurrentVM->runState = VM_RESET_REQUESTED;
                QEV_WakeMainLoop();
            } else {
                CptVCPU_RequestState(CHECKPOINT_MODE_CONTINUE_SYNC);
            }
            break;
        case CHECKPOINT_MODE_CONTINUE_SYNC:
            Sync();
            checkpointMode = CHECKPOINT_MODE_IDLE;
            CptVCPU_RequestState(CHECKPOINT_MODE_IDLE);
            QEV_StopVCPUs(false, "stun");
            break;
        case CHECKPOINT_MODE_RESTORING:
            checkpointMode = CHECKPOINT_MODE_RESTORE_SYNC;
            Sync();
            break;
        case CHECKPOINT_MODE_RESTORE_SYNC:
            checkpointMode = CHECKPOINT_MODE_IDLE;
            QEV_StopVCPUs(false, "restore");
            break;
        case CHECKPOINT_MODE_IDLE:
            break;
    }
}

// The machine has powered on, and doesn't run yet.
void FSR_DestinationDone() {
    if (theCurrentVM->runState != VM_POWERING_ON) {
        return;
    }
    IOSpace_RegisterPort({.port = kPort, .name = "test", .owner = kIOSpacePlatform}, ServePort,
                         nullptr);
    if (std::exchange(powersOnFromCheckpoint, false)) {
        RestoreGroups();
        QEV_StopVCPUs(true, "restore");
    }
}

namespace {

// Tells the letters from A to Z and then halts. It counts them in BL and in memory, and ends early
// when the two differ.
constexpr char kCode[] =
    "\x31\xC0"                                     //        xor  ax, ax
    "\x8E\xD8"                                     //        mov  ds, ax
    "\xB3\x41"                                     //        mov  bl, 'A'
    "\x88\x1E\x00\x05"                             //        mov  [0x500], bl
    "\xA0\x00\x05"                                 // next:  mov  al, [0x500]
    "\xE6\xEB"                                     //        out  0xEB, al
    "\xFE\xC3"                                     //        inc  bl
    "\xFE\x06\x00\x05"                             //        inc  byte [0x500]
    "\x38\x1E\x00\x05"                             //        cmp  [0x500], bl
    "\x75\x05"                                     //        jne  end
    "\x80\xFB\x5B"                                 //        cmp  bl, 'Z' + 1
    "\x75\xEA"                                     //        jne  next
    "\xFA\xF4";                                    // end:   cli; hlt
constexpr char kStart[] = "\xEA\x00\x00\x00\xF0";  // jmp 0xF000:0

class Resume : public WholeMachineTest {};

TEST_P(Resume, GuestGoesOnWhereItWas) {
    std::string image(0x10000, '\0');
    image.replace(0, sizeof kCode - 1, kCode, sizeof kCode - 1);
    image.replace(0xFFF0, sizeof kStart - 1, kStart, sizeof kStart - 1);
    RunFirmware(image, 1);
    std::string letters;
    for (const std::string& letter : LinesWith("Letter ")) {
        letters += letter;
    }
    ASSERT_FALSE(letters.empty());
    EXPECT_NE(letters.back(), '|');
    EXPECT_EQ(std::erase(letters, '|'), 2u);
    EXPECT_EQ(letters, "ABCDEFGHIJKLMNOPQRSTUVWXYZ");
}

INSTANTIATE_TEST_SUITE_P(, Resume, testing::Bool(), WholeMachineTest::NameOf);

}  // namespace
