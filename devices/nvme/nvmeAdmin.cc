// The admin commands of an NVMe controller.
#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>

#include "devices/nvme/nvmeInt.h"
#include "devices/scsi/hbaHosted.h"
#include "lib/log/guestLog.h"
#include "lib/misc/page.h"
#include "lib/string/str.h"

namespace {

enum Opcode : uint8_t {
    DELETE_SUBMISSION_QUEUE = 0x00,
    CREATE_SUBMISSION_QUEUE = 0x01,
    GET_LOG_PAGE = 0x02,
    DELETE_COMPLETION_QUEUE = 0x04,
    CREATE_COMPLETION_QUEUE = 0x05,
    IDENTIFY = 0x06,
    ABORT = 0x08,
    SET_FEATURES = 0x09,
    GET_FEATURES = 0x0A,
    REQUEST_EVENT = 0x0C,
};

struct Outcome {
    Outcome(NVMEStatus code, uint32_t value = 0) : status(code), result(value) {}

    NVMEStatus status;
    uint32_t result;
};

uint16_t Low(uint32_t dword) { return static_cast<uint16_t>(dword); }
uint16_t High(uint32_t dword) { return static_cast<uint16_t>(dword >> 16); }

// ---- Queues ------------------------------------------------------------------------------------

constexpr uint32_t kQueueContiguous = 0x1;  // of CDW11
constexpr uint32_t kQueueInterrupts = 0x2;
constexpr int kQueuePriorityShift = 1;

bool IsIOQueue(uint32_t id, uint32_t allowed = kNVMEQueues - 1) { return id != 0 && id <= allowed; }

// A queue of one entry could never hold any.
bool HasValidSize(const NVMESubmission& entry) {
    return High(entry.cdw10) != 0 && High(entry.cdw10) < kNVMEMaxQueueEntries;
}

NVMEQueueRecord MakeQueue(const NVMESubmission& entry, uint32_t flags) {
    if ((entry.cdw11 & kQueueContiguous) != 0) {
        flags |= NVMEQueueRecord::kContiguous;
    } else {
        GUEST_LOG("NVME: Create SQ Error: Wrong PC(%u) value is received!\n", 0);
    }
    return {
        .base = entry.prp1,
        .size = static_cast<uint16_t>(High(entry.cdw10) + 1),
        .link = High(entry.cdw11),
        .flags = static_cast<uint8_t>(flags | NVMEQueueRecord::kValid | NVMEQueueRecord::kPhase)};
}

Outcome CreateSubmissionQueue(NVMEShared* shared, const NVMESubmission& entry) {
    const uint16_t id = Low(entry.cdw10), cqId = High(entry.cdw11);
    if (!IsIOQueue(id, shared->numIOSQAllowed) || shared->sQueues[id].IsValid()) {
        return NVME_INVALID_QUEUE_ID;
    }
    if (!HasValidSize(entry)) {
        return NVME_INVALID_QUEUE_SIZE;
    }
    if (!IsIOQueue(cqId, shared->numIOCQAllowed) || !shared->cQueues[cqId].IsValid()) {
        return NVME_INVALID_COMPLETION_QUEUE;
    }
    shared->sQueues[id] = MakeQueue(entry, (entry.cdw11 >> kQueuePriorityShift & 3)
                                               << NVMEQueueRecord::kPriorityShift);
    return NVME_SUCCESS;
}

Outcome CreateCompletionQueue(NVMEShared* shared, const NVMESubmission& entry) {
    const uint16_t id = Low(entry.cdw10);
    if (!IsIOQueue(id) || shared->cQueues[id].IsValid()) {
        return NVME_INVALID_QUEUE_ID;
    }
    if (!HasValidSize(entry)) {
        return NVME_INVALID_QUEUE_SIZE;
    }
    if (High(entry.cdw11) >= kNVMEVectors) {
        return NVME_INVALID_VECTOR;
    }
    shared->cQueues[id] =
        MakeQueue(entry, (entry.cdw11 & kQueueInterrupts) != 0 ? NVMEQueueRecord::kInterrupts : 0);
    return NVME_SUCCESS;
}

// Its commands end before it does: the guest takes their buffers back.
Outcome DeleteSubmissionQueue(NVMEController* controller, uint16_t id) {
    if (!IsIOQueue(id) || !controller->shared->sQueues[id].IsValid()) {
        return NVME_INVALID_QUEUE_ID;
    }
    NVMEQueueRecord& queue = controller->shared->sQueues[id];
    queue.tail = queue.head;
    controller->numQueueDeletions++;
    SCSI_FlushBus(controller->bus, SCSIReset::No);
    controller->numQueueDeletions--;
    queue = {.flags = NVMEQueueRecord::kPhase};
    return NVME_SUCCESS;
}

Outcome DeleteCompletionQueue(NVMEShared* shared, uint16_t id) {
    if (std::ranges::any_of(std::span(shared->sQueues).subspan(1), [=](const auto& queue) {
            return queue.IsValid() && queue.link == id;
        })) {
        return NVME_QUEUE_IN_USE;
    }
    if (!IsIOQueue(id) || !shared->cQueues[id].IsValid()) {
        return NVME_INVALID_QUEUE_ID;
    }
    shared->cQueues[id] = {.flags = NVMEQueueRecord::kPhase};
    return NVME_SUCCESS;
}

// ---- Identify and log pages --------------------------------------------------------------------

class Page {
  public:
    template <typename Number>
    void Put(size_t offset, Number value) {
        memcpy(&bytes_[offset], &value, sizeof value);
    }
    void PutText(size_t offset, std::string_view text) { std::ranges::copy(text, &bytes_[offset]); }

    // The data lies in one or two pages of the guest.
    Outcome Send(const NVMEShared& shared, const NVMESubmission& entry, uint64_t size) const {
        const uint64_t first = std::min(size, kPageSize - entry.prp1 % kPageSize);
        const uint64_t second = std::min(size - first, kPageSize - entry.prp2 % kPageSize);
        Hba_PhysMemWrite(entry.prp1, bytes_.data(), first, shared.requester);
        if (second != 0) {
            Hba_PhysMemWrite(entry.prp2, &bytes_[first], second, shared.requester);
        }
        return first + second == size ? NVME_SUCCESS : NVME_TRANSFER_ERROR;
    }

  private:
    std::array<uint8_t, kPageSize> bytes_ = {};
};

constexpr std::string_view kFirmwareRevision = "1.0";

void DescribeController(const NVMEController& controller, Page* page) {
    constexpr std::pair<uint16_t, uint8_t> kBytes[] = {
        {73, 0x0A},
        {74, 0x7C},
        {75, 0xE5},                 // the maker's identifier
        {77, 8},                    // log2 of the pages in the largest transfer
        {93, 1},                    // tells of changed namespaces; without it no guest listens
        {259, kNVMEMaxEvents - 1},  // event requests
        {260, 3},                   // one firmware slot, read-only
        {262, 3},                   // entries of the error log, less one
        {512, 0x66},                // log2 of the sizes of queue entries
        {513, 0x44},
        {525, 1},  // a volatile write cache: the host's
    };
    constexpr size_t kVendor = 0, kSubsystemVendor = 2, kSerial = 4, kModel = 24, kFirmware = 64,
                     kNamespaces = 516;
    page->Put(kVendor, kPCIVendorSystem);
    page->Put(kSubsystemVendor, kPCIVendorSystem);
    page->PutText(kSerial, Str_AsprintfOrPanic("Zorvan NVME-000%u", controller.number));
    page->PutText(kModel, "Zorvan Virtual NVMe Disk");
    page->PutText(kFirmware, kFirmwareRevision);
    page->Put(kNamespaces, controller.numNamespaces);
    for (const auto& [offset, value] : kBytes) {
        page->Put(offset, value);
    }
}

Outcome Identify(const NVMEController& controller, const NVMESubmission& entry) {
    Page page;
    if ((entry.cdw10 & 0xFF) != 0) {
        DescribeController(controller, &page);
    } else if (entry.namespaceId - 1 >= controller.numNamespaces) {
        return NVME_INVALID_NAMESPACE;
    } else if (const NVMENamespace& space = controller.shared->namespaces[entry.namespaceId - 1];
               space.present != 0) {
        constexpr size_t kSize = 0, kCapacity = 8, kUtilisation = 16, kFirstFormatShift = 130;
        for (const size_t offset : {kSize, kCapacity, kUtilisation}) {
            page.Put(offset, space.capacity);
        }
        page.Put(kFirstFormatShift, space.sectorShift);
    }
    return page.Send(*controller.shared, entry, kPageSize);
}

Outcome GetLogPage(NVMEShared* shared, const NVMESubmission& entry) {
    enum LogPage : uint8_t { ERRORS = 1, HEALTH = 2, FIRMWARE_SLOTS = 3, CHANGED_NAMESPACES = 4 };
    constexpr uint32_t kTooManyToList = UINT32_MAX;  // the guest looks at all of them
    constexpr uint8_t kErrorEvents = 0x1, kHealthEvents = 0x2;
    constexpr std::pair<uint8_t, uint16_t> kHealth[] = {
        {1, 303},   {3, 100},               // kelvins, and the percentage of spare space
        {32, 6},    {48, 5},                // units read and written
        {64, 6000}, {80, 5000},             // commands that did
        {96, 5},    {112, 10},  {128, 60},  // minutes busy, power cycles, hours powered on
    };
    constexpr size_t kActiveSlot = 0, kFirstRevision = 8;
    Page page;
    uint64_t limit = 512;
    switch (entry.cdw10 & 0xFF) {
        case ERRORS:
            limit = kPageSize;
            shared->eventMask &= ~kErrorEvents;
            break;
        case HEALTH:
            for (const auto& [offset, value] : kHealth) {
                page.Put(offset, value);
            }
            shared->eventMask &= ~kHealthEvents;
            break;
        case FIRMWARE_SLOTS:
            page.Put<uint8_t>(kActiveSlot, 1);
            page.PutText(kFirstRevision, kFirmwareRevision);
            break;
        case CHANGED_NAMESPACES:
            page.Put(0, kTooManyToList);
            limit = kPageSize;
            break;
        default:
            return NVME_INVALID_LOG_PAGE;
    }
    return page.Send(*shared, entry, std::min((High(entry.cdw10) + uint64_t{1}) * 4, limit));
}

// ---- Features ----------------------------------------------------------------------------------

constexpr uint8_t kFeatureWriteCache = 0x06;
constexpr uint8_t kFeatureQueueCounts = 0x07;
constexpr uint8_t kFeatureVector = 0x09;

// Those that are only kept.
constexpr struct {
    uint8_t id;
    uint32_t NVMEFeatures::*field;
    uint32_t mask;
} kPlainFeatures[] = {
    {0x01, &NVMEFeatures::arbitration, 0xFFFFFF07},
    {0x02, &NVMEFeatures::powerState, 0x1F},
    {0x04, &NVMEFeatures::temperatureThreshold, 0xFFFF},
    {0x05, &NVMEFeatures::errorRecovery, 0xFFFF},
    {0x08, &NVMEFeatures::interruptCoalescing, 0xFFFF},
    {0x0A, &NVMEFeatures::writeAtomicity, 0x1},
    {0x0B, &NVMEFeatures::eventConfiguration, 0x1FF},
};

Outcome AccessVector(NVMEShared* shared, uint32_t value, bool set) {
    constexpr uint32_t kNoCoalescing = 0x10000;
    Outcome outcome = NVME_INVALID_VECTOR;
    for (NVMEQueueRecord& queue : shared->cQueues) {
        if (!queue.IsValid() || queue.link != Low(value)) {
            continue;
        }
        if (!set) {
            const bool off = (queue.flags & NVMEQueueRecord::kNoCoalescing) != 0;
            return {NVME_SUCCESS, queue.link | (off ? kNoCoalescing : 0)};
        }
        if ((value & kNoCoalescing) != 0) {
            queue.flags |= NVMEQueueRecord::kNoCoalescing;
        }
        outcome = NVME_SUCCESS;
    }
    return outcome;
}

Outcome AccessFeature(NVMEController* controller, const NVMESubmission& entry) {
    NVMEShared* const shared = controller->shared;
    const bool set = entry.opcode == SET_FEATURES;
    const auto id = static_cast<uint8_t>(entry.cdw10);
    if (id == kFeatureVector) {
        return AccessVector(shared, entry.cdw11, set);
    }
    if (id == kFeatureWriteCache) {
        constexpr uint32_t kOn = 0x1;
        uint32_t& off = controller->features.writeCacheOff;
        off = set ? ~entry.cdw11 & kOn : off;
        return {NVME_SUCCESS, set || off != 0 ? 0 : kOn};
    }
    if (id == kFeatureQueueCounts) {
        if (set) {
            shared->numIOSQAllowed = std::min(Low(entry.cdw11) + 1u, kNVMEQueues - 1);
            shared->numIOCQAllowed = std::min(High(entry.cdw11) + 1u, kNVMEQueues - 1);
        }
        return {NVME_SUCCESS, (shared->numIOSQAllowed - 1) | (shared->numIOCQAllowed - 1) << 16};
    }
    for (const auto& feature : kPlainFeatures) {
        if (feature.id == id) {
            uint32_t& value = controller->features.*feature.field;
            value = set ? entry.cdw11 & feature.mask : value;
            return {NVME_SUCCESS, set ? 0 : value};
        }
    }
    return NVME_INVALID_FIELD;
}

// ---- All commands ------------------------------------------------------------------------------

NVMEResult RequestEvent(NVMEShared* shared, const NVMESubmission& entry) {
    NVMEHeldRequests& held = shared->heldRequests;
    NVMEQueuedEvents& queued = shared->queuedEvents;
    if (held.count == kNVMEMaxEvents) {
        return NVMEFinish(shared, kNVMEAdminQueue, entry, NVME_TOO_MANY_EVENT_REQUESTS);
    }
    if (queued.count != 0) {
        return NVMEFinish(shared, kNVMEAdminQueue, entry, NVME_SUCCESS,
                          queued.events[--queued.count]);
    }
    held.commandIds[held.count++] = entry.commandId;
    return NVME_HELD;
}

Outcome Execute(NVMEController* controller, const NVMESubmission& entry) {
    NVMEShared* const shared = controller->shared;
    switch (entry.opcode) {
        case DELETE_SUBMISSION_QUEUE:
            return DeleteSubmissionQueue(controller, Low(entry.cdw10));
        case CREATE_SUBMISSION_QUEUE:
            return CreateSubmissionQueue(shared, entry);
        case GET_LOG_PAGE:
            return GetLogPage(shared, entry);
        case DELETE_COMPLETION_QUEUE:
            return DeleteCompletionQueue(shared, Low(entry.cdw10));
        case CREATE_COMPLETION_QUEUE:
            return CreateCompletionQueue(shared, entry);
        case IDENTIFY:
            return Identify(*controller, entry);
        case ABORT: {
            constexpr uint32_t kNotAborted = 1;  // what is under way always ends by itself
            return Low(entry.cdw10) <= shared->numIOSQAllowed ? Outcome(NVME_SUCCESS, kNotAborted)
                                                              : NVME_INVALID_QUEUE_ID;
        }
        case SET_FEATURES:
        case GET_FEATURES:
            return AccessFeature(controller, entry);
        default:
            return NVME_INVALID_OPCODE;
    }
}

}  // namespace

NVMEResult NVMEExecuteAdmin(NVMEController* controller, const NVMESubmission& entry) {
    if (entry.opcode == REQUEST_EVENT) {
        return RequestEvent(controller->shared, entry);
    }
    const Outcome outcome = Execute(controller, entry);
    return NVMEFinish(controller->shared, kNVMEAdminQueue, entry, outcome.status, outcome.result);
}
