// Adding adapters to the running machine and taking them out.
//
// A request is checked, written into the configuration and queued as an action. The queued actions
// are carried out together: the machine is suspended and resumed, and the power-on of the resume
// creates the new adapters and leaves out those that have gone. Requests for disks and USB devices
// go to their own modules, which plug them into the running machine.
//
// Removing an adapter asks the guest first; when the guest has given it up, Device_HotRemove takes
// it out.
//
// Main thread.
#pragma once

#include <string>

#include "lib/dict/dictionary.h"

struct Device;
struct MsgList;

// Statuses of requests and actions. The numbers are the database's error codes, which clients see;
// failures are negative.
enum HotPlugStatus : int {
    HOTPLUG_DONE = 0,
    HOTPLUG_FAILED = -1,
    HOTPLUG_UNKNOWN_DEVICE = -2,
    HOTPLUG_NOT_IN_THIS_BATCH = -3,
    HOTPLUG_INVALID = -6,  // too many instances, an adapter that can't be removed, or a bad mode
    HOTPLUG_NO_NAME = -9,
    HOTPLUG_BUSY = -21,
    HOTPLUG_NO_BATCH = -24,
    HOTPLUG_DISABLED = -43,
    HOTPLUG_ROLLED_BACK = -48,
};

// Why a move ends when a device comes or goes meanwhile.
inline constexpr char kHotPlugDuringMigration[] =
    "@&!*@*@(msg.devices.hotplugDuringMigration)The migration stopped because a hot-plug operation "
    "occurred while the migration operation was in progress.\n";

using HotPlugDoneFn = void (*)(void* data, int status, const MsgList& messages);
using HotPlugActionDoneFn = void (*)(void* data, int status);

// Requests. `done` (may be null) is called once, with what the user should know about a failure; it
// may be called before these return. Success means that the request was taken, not that the guest
// has the device already.
//
// `settings` (may be null) are the new device's settings, with whole keys ("ethernet1.virtualDev").
// `clean` removes settings that an earlier device of that name has left.
void Devices_HotAdd(const std::string& name, DictionaryPtr settings, bool clean, HotPlugDoneFn done,
                    void* data);
void Devices_HotRemove(const std::string& name, HotPlugDoneFn done, void* data);

// Queues an action that needs the machine to be suspended and resumed. `done` (may be null) gets
// its outcome.
void Devices_QueueHotPlugAction(const std::string& name, bool add, HotPlugActionDoneFn done,
                                void* data);
// The machine can't resume after its actions. Gives them up, which takes back what they have added,
// and answers whether there were any.
bool Devices_GiveUpHotPlug();
bool Devices_IsHotAddQueued(const std::string& name);  // compared without regard to case
// A device has come or gone in the running machine: a hand-over to another process must start
// afresh.
void Devices_HotPlugNoteChange(const std::string& name, bool add);

// A batch collects actions until it is committed, which carries them out together, or rolled back.
enum HotPlugBatchMode : int {
    HOTPLUG_BATCH_NONE = 0,
    HOTPLUG_BATCH_RUN = 1,
    HOTPLUG_BATCH_KEEP = 2,  // committing leaves the actions queued
};
// HOTPLUG_DONE, HOTPLUG_INVALID or HOTPLUG_BUSY.
[[nodiscard]] int Devices_HotPlugBeginBatch(int mode);
void Devices_HotPlugCommitBatch(bool commit, HotPlugDoneFn done, void* data);
// What is asked for while one lives doesn't belong to the open batch, which is another client's: it
// is carried out when the batch has ended, and stays when that is rolled back.
class HotPlugOutsideBatch {
  public:
    HotPlugOutsideBatch();
    ~HotPlugOutsideBatch();
    HotPlugOutsideBatch(const HotPlugOutsideBatch&) = delete;
    HotPlugOutsideBatch& operator=(const HotPlugOutsideBatch&) = delete;
};
// Whether the suspend under way belongs to the committed batch with this client data.
bool Devices_IsBatchSuspend(const void* data);
