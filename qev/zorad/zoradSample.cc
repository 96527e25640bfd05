// The module "ZoradSample", which every machine has: clients can try all kinds of fields and
// operations on it, without effect on the machine.
#include <cinttypes>
#include <ctime>

#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "lib/zorad/zoradResult.h"
#include "qev/main/device/device.h"
#include "qev/zorad/zorad.h"
#include "zorad/modules/ZoradSample.h"

namespace {

using Text = std::optional<std::string>;
using SampleOption = ZoradSampleFields::SampleOption;

const char* Shown(const Text& text) { return text ? text->c_str() : "(null)"; }

constexpr int64_t kProgressDelayUs = 100'000;
constexpr int kProgressSteps = 100;

struct Progress {
    ZoradRequest request;
    int done = 0;
};

void ProgressCb(void* clientData) {
    auto* const progress = static_cast<Progress*>(clientData);
    Log("%s: Zorad sample progress is %d\n", "ZoradSampleProgressCb", progress->done);
    Zorad_ReportProgress(progress->request, progress->done, kProgressSteps);
    if (++progress->done == kProgressSteps) {
        Zorad_ReplyDone(progress->request);
    }
    // It has also been answered when the machine was powered off meanwhile.
    if (!ZoradRequest_IsOpen(progress->request)) {
        Poll_CallbackRemove(PollMaskMain, PollFlagPeriodic, ProgressCb, progress, PollRTime);
        delete progress;
    }
}

void StartProgress(Device*, const ZoradRequest& request) {
    (void)Poll_Callback(PollMaskMain, PollFlagPeriodic, ProgressCb, new Progress{request},
                        PollRTime, kProgressDelayUs, nullptr);
}

bool AlwaysFail(Device*) {
    Msg_AppendFormatted(
        "@&!*@*@(msg.zoradsample.command.alwaysfails)This command always returns an error.\n");
    return false;
}

bool SetStringValue(Device* device, const Text& value) {
    ZoradSampleFields* const fields = ZoradSample_GetFields(device);
    Log("%s: Setting string value to be \"%s\", old value was \"%s\".\n",
        "ZoradSampleSetStringValue", Shown(value), Shown(fields->stringValue));
    fields->stringValue = value;
    ZoradSample_Put(device);
    return true;
}

bool IncCounter(Device* device) {
    Log("%s: Incrementing counter.\n", "ZoradSampleIncCounter");
    int32_t& counter = ZoradSample_GetFields(device)->counter;
    counter = static_cast<int32_t>(static_cast<uint32_t>(counter) + 1);
    ZoradSample_Put(device);
    return true;
}

bool SetInt64Value(Device* device, int64_t value) {
    ZoradSampleFields* const fields = ZoradSample_GetFields(device);
    Log("%s: Setting int64 value to be %" PRId64 ", old value was %" PRId64 ".\n",
        "ZoradSampleSetInt64Value", value, fields->int64Value);
    fields->int64Value = value;
    ZoradSample_Put(device);
    return true;
}

bool SetDoubleValue(Device* device, double value) {
    ZoradSampleFields* const fields = ZoradSample_GetFields(device);
    Log("%s: Setting double value to be %f, old value was %f.\n", "ZoradSampleSetDoubleValue",
        value, fields->doubleValue);
    fields->doubleValue = value;
    ZoradSample_Put(device);
    return true;
}

bool SetBlobValue(Device* device, const std::vector<uint8_t>& value) {
    Log("%s: Setting binary value\n", "ZoradSampleSetBlobValue");
    ZoradSample_GetFields(device)->blobValue = value;
    ZoradSample_Put(device);
    return true;
}

// Refuses counts that would exhaust the memory of the process or of the tree database. `size` is
// that of one value in bytes.
template <typename T>
bool Fill(Device* device, std::vector<T>* list, int32_t count, const T& value, size_t size) {
    constexpr size_t kMaxBytes = 1 << 20;
    if (count < 0 || static_cast<size_t>(count) > kMaxBytes / size) {
        MsgList messages;
        Zorad_ErrInvalidArgument(&messages);
        Msg_AppendMsgList(messages);
        return false;
    }
    list->assign(count, value);
    ZoradSample_Put(device);
    return true;
}

bool StrArrayFill(Device* device, const Text& text, int32_t count) {
    Log("%s: Filling array with %d instances of \"%s\".\n", "ZoradSampleStrArrayFill", count,
        Shown(text));
    const std::string value = text.value_or("");
    return Fill(device, &ZoradSample_GetFields(device)->strArray, count, value,
                sizeof value + value.size());
}

bool Int64ArrayFill(Device* device, int64_t value, int32_t count) {
    Log("%s: Filling array with %d instances of %" PRId64 ".\n", "ZoradSampleInt64ArrayFill", count,
        value);
    return Fill(device, &ZoradSample_GetFields(device)->int64Array, count, value, sizeof value);
}

const char* BackingName(ZoradSampleFields::BackingType type) {
    switch (type) {
        case ZoradSampleFields::ZORAD_SAMPLE_BACKING_CLIENT_DEVICE:
            return "ZORAD_SAMPLE_BACKING_CLIENT_DEVICE";
        case ZoradSampleFields::ZORAD_SAMPLE_BACKING_HOST_DEVICE:
            return "ZORAD_SAMPLE_BACKING_HOST_DEVICE";
        case ZoradSampleFields::ZORAD_SAMPLE_BACKING_FILE:
            return "ZORAD_SAMPLE_BACKING_FILE";
    }
    return "Unknown backing";
}

bool SetEnumValue(Device* device, ZoradSampleFields::BackingType value) {
    ZoradSampleFields* const fields = ZoradSample_GetFields(device);
    Log("%s: Setting enum value to be %s, old value was %s.\n", "ZoradSampleSetEnumValue",
        BackingName(value), BackingName(fields->enumValue));
    fields->enumValue = value;
    ZoradSample_Put(device);
    return true;
}

bool AddItem(Device* device, const Text& name, int32_t size, bool isInteresting) {
    Log("%s: Adding an item: name=%s, size=%d, isInteresting=%s\n", "ZoradSampleAddItem",
        Shown(name), size, isInteresting ? "Yes" : "No");
    ZoradSampleFields::SampleSet& set = ZoradSample_GetFields(device)->sampleSet;
    set.items.push_back({.name = name, .size = size, .isInteresting = isInteresting});
    const time_t now = time(nullptr);
    char text[32];
    set.modTime = ctime_r(&now, text);
    ZoradSample_Put(device);
    return true;
}

bool SetItemStrOpt(Device* device, int32_t index, const Text& text) {
    Log("%s: Setting an item's string option: index = %d, strOpt = %s\n",
        "ZoradSampleSetItemStrOpt", index, Shown(text));
    auto& items = ZoradSample_GetFields(device)->sampleSet.items;
    if (static_cast<uint32_t>(index) >= items.size()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.zoradsample.setItemStrOpt.outOfBound)Failed to update the ZoradSample "
            "device, item not found, index = %d, count = %d\n",
            index, static_cast<int>(items.size()));
        return false;
    }
    items[index].option = {.member = SampleOption::Member::strOpt, .strOpt = text};
    ZoradSample_Put(device);
    return true;
}

bool PowerOn() {
    auto* const device = new Device("ZoradSample", &Device_DefaultOps);
    device->lock = Device_GetDefaultLock();
    device->zoradClass = ZoradSample_GetZoradClass();
    Device_Register(device);
    return true;
}

}  // namespace

const ZoradVTable_ZoradSample _zoradvtable_ZoradSample = {
    .fieldsGet = [](Device*, ZoradSampleFields* fields) { fields->trueValue = true; },
    .CommandWithProgress = {.async = StartProgress},
    .CommandReturnsError = {.sync = AlwaysFail},
    .SetStringValue = {.sync = SetStringValue},
    .IncCounter = {.sync = IncCounter},
    .SetInt64Value = {.sync = SetInt64Value},
    .SetDoubleValue = {.sync = SetDoubleValue},
    .SetBlobValue = {.sync = SetBlobValue},
    .StrArrayFill = {.sync = StrArrayFill},
    .Int64ArrayFill = {.sync = Int64ArrayFill},
    .SetEnumValue = {.sync = SetEnumValue},
    .AddItem = {.sync = AddItem},
    .SetItemStrOpt = {.sync = SetItemStrOpt},
};

POWERON_ROW(164, "ZoradSample", PowerOn, nullptr);
