#include "devices/efi/signatureList.h"

#include <algorithm>

#include "lib/misc/encoding/littleEndian.h"

namespace {

constexpr size_t kListSize = 16;
constexpr size_t kHeaderSize = 20;
constexpr size_t kSignatureSize = 24;

void Append(std::vector<uint8_t>* buffer, std::span<const uint8_t> bytes) {
    buffer->insert(buffer->end(), bytes.begin(), bytes.end());
}

// The first list of the buffer. None when it doesn't fit or its lengths contradict each other.
std::optional<SigList> TakeList(std::span<const uint8_t>* buffer) {
    if (buffer->size() < kSigListHeaderSize) {
        return std::nullopt;
    }
    const uint8_t* const record = buffer->data();
    const auto listSize = LoadLittleEndian<uint32_t>(record + kListSize);
    const auto headerSize = LoadLittleEndian<uint32_t>(record + kHeaderSize);
    const auto signatureSize = LoadLittleEndian<uint32_t>(record + kSignatureSize);
    if (listSize < kSigListHeaderSize || listSize > buffer->size() ||
        headerSize > listSize - kSigListHeaderSize || signatureSize < kSigOwnerSize ||
        (listSize - kSigListHeaderSize - headerSize) % signatureSize != 0) {
        return std::nullopt;
    }
    const std::span<const uint8_t> body = buffer->first(listSize).subspan(kSigListHeaderSize);
    *buffer = buffer->subspan(listSize);
    return SigList{LoadLittleEndian<EFIGuid>(record), signatureSize, body.first(headerSize),
                   body.subspan(headerSize)};
}

void AppendList(std::vector<uint8_t>* buffer, const SigList& list) {
    uint8_t record[kSigListHeaderSize];
    StoreLittleEndian(record, list.type);
    StoreLittleEndian(
        record + kListSize,
        static_cast<uint32_t>(kSigListHeaderSize + list.header.size() + list.signatures.size()));
    StoreLittleEndian(record + kHeaderSize, static_cast<uint32_t>(list.header.size()));
    StoreLittleEndian(record + kSignatureSize, list.signatureSize);
    Append(buffer, record);
    Append(buffer, list.header);
    Append(buffer, list.signatures);
}

// A list that grows.
struct MergedList {
    bool Holds(std::span<const uint8_t> signature) const {
        for (size_t at = 0; at < signatures.size(); at += signature.size()) {
            if (std::equal(signature.begin(), signature.end(), signatures.begin() + at)) {
                return true;
            }
        }
        return false;
    }

    SigList list;  // its signatures are those below
    std::vector<uint8_t> signatures;
};

}  // namespace

bool SigList_SameHeader(const SigList& a, const SigList& b) {
    return a.type == b.type && a.signatureSize == b.signatureSize &&
           std::ranges::equal(a.header, b.header);
}

bool SigList_Walk(std::span<const uint8_t> buffer, const EFIGuid* type, const SigListFn& each) {
    bool active = true;
    while (!buffer.empty()) {
        const std::optional<SigList> list = TakeList(&buffer);
        if (!list) {
            return false;
        }
        if (type != nullptr && list->type != *type) {
            continue;
        }
        SigWalk next = SigWalk::Continue;
        for (size_t at = 0; active && next == SigWalk::Continue && at < list->signatures.size();
             at += list->signatureSize) {
            next = each(*list, list->signatures.subspan(at, list->signatureSize));
            active = next != SigWalk::Stop;
        }
    }
    return true;
}

void SigList_Append(std::vector<uint8_t>* buffer, const EFIGuid& type, const EFIGuid& owner,
                    std::span<const uint8_t> data) {
    std::vector<uint8_t> signature(kSigOwnerSize);
    StoreLittleEndian(signature.data(), owner);
    Append(&signature, data);
    AppendList(buffer, {type, static_cast<uint32_t>(signature.size()), {}, signature});
}

std::optional<std::vector<uint8_t>> SigList_Merge(std::span<const uint8_t> existing,
                                                  std::span<const uint8_t> added) {
    std::vector<MergedList> merged;
    while (!existing.empty()) {
        const std::optional<SigList> list = TakeList(&existing);
        if (!list) {
            return std::nullopt;
        }
        merged.push_back({*list, {list->signatures.begin(), list->signatures.end()}});
    }
    const bool sound =
        SigList_Walk(added, nullptr, [&](const SigList& list, std::span<const uint8_t> signature) {
            const auto isSameKind = [&](const MergedList& other) {
                return SigList_SameHeader(other.list, list);
            };
            auto first = std::ranges::find_if(merged, isSameKind);
            if (first == merged.end()) {
                merged.push_back({list, {}});
                first = merged.end() - 1;
            } else if (std::ranges::any_of(merged, [&](const MergedList& other) {
                           return isSameKind(other) && other.Holds(signature);
                       })) {
                return SigWalk::Continue;
            }
            Append(&first->signatures, signature);
            return SigWalk::Continue;
        });
    if (!sound) {
        return std::nullopt;
    }
    std::vector<uint8_t> result;
    for (MergedList& list : merged) {
        list.list.signatures = list.signatures;
        AppendList(&result, list.list);
    }
    return result;
}
