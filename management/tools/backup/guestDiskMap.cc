#include "management/tools/backup/guestDiskMap.h"

#include <algorithm>
#include <cerrno>
#include <limits>
#include <memory>
#include <utility>

#include "lib/dict/dictll.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/base64.h"
#include "lib/string/strUtil.h"
#include "management/tools/rpc/xdrBuf.h"
#include "management/tools/toolsInt.h"
#include "qev/main/config/guestOSSettings.h"

namespace {

constexpr uint32_t kMaxBitmapBytes = 262'144;
constexpr uint32_t kMaxDisks = 68;
constexpr size_t kMaxFileBytes = 32 << 20;  // what that many disks can take

constexpr char kParser[] = "GuestDiskMapGetBitmapFromFile";

// ---- Reading the file --------------------------------------------------------------------------

class Parser {
  public:
    explicit Parser(uint32_t numDisks) : machineDisks_(numDisks) {}

    bool Take(const std::string& name, const std::string& value) {
        if (name == "Version") {
            map_.key =
                value == "BITMAPPER_V2" ? GuestDiskMap::Key::Signature : GuestDiskMap::Key::Adapter;
            return IsFirst(&hasVersion_, name) &&
                   (value == "BITMAPPER_V1" || value == "BITMAPPER_V2" ||
                    Refuse("unknown version", value));
        }
        if (name == "maxBitmapSize") {
            return Number(name, value, &maxBitmapBytes_) &&
                   (maxBitmapBytes_ == kMaxBitmapBytes || Refuse("not what was asked for", name));
        }
        if (name == "maxDisks") {
            return Number(name, value, &maxDisks_) &&
                   (maxDisks_ == machineDisks_ || Refuse("not what was asked for", name));
        }
        if (name == "numDisks") {
            return Number(name, value, &numDisks_) &&
                   (numDisks_ <= std::min(kMaxDisks, machineDisks_) ||
                    Refuse("more disks than the machine has:", value));
        }
        return TakeOfDisk(name, value);
    }

    std::optional<GuestDiskMap> Finish() {
        if (!hasVersion_ || numDisks_ != map_.disks.size()) {
            Refuse("the file is incomplete", "");
            return std::nullopt;
        }
        return std::move(map_);
    }

  private:
    static constexpr uint32_t kNone = std::numeric_limits<uint32_t>::max();

    struct Disk : GuestDiskBitmap {
        bool hasSignature = false;
        bool hasAdapter = false;
        bool hasSize = false;
        uint32_t block = kNone;
        uint32_t bitmapBytes = kNone;
    };

    static bool Refuse(const char* reason, const std::string& value) {
        Log("%s: Parse Error: %s %s\n", kParser, reason, value.c_str());
        return false;
    }
    static bool IsFirst(bool* known, const std::string& name) {
        return !std::exchange(*known, true) || Refuse("Duplicate Entry for", name);
    }
    static bool Number(const std::string& name, const std::string& value, uint32_t* number) {
        bool known = *number != kNone;
        return IsFirst(&known, name) &&
               (StrUtil_ParseUint32(number, value) || Refuse("Unable to parse", name));
    }

    bool TakeOfDisk(const std::string& name, const std::string& value) {
        if (name == "signature") {
            disk_.signature = value;
            return IsFirst(&disk_.hasSignature, name);
        }
        if (name == "adapter") {
            disk_.adapter = value;
            return IsFirst(&disk_.hasAdapter, name);
        }
        if (name == "diskSize") {
            return IsFirst(&disk_.hasSize, name) && (StrUtil_ParseUint64(&disk_.diskBytes, value) ||
                                                     Refuse("Unable to parse", name));
        }
        if (name == "bitAlign") {
            return Number(name, value, &disk_.block);
        }
        if (name == "diskBitmapSize") {
            return Number(name, value, &disk_.bitmapBytes);
        }
        return name == "diskBitmap" ? EndDisk(value) : Refuse("unknown string", name);
    }

    bool EndDisk(const std::string& bitmap) {
        if (map_.disks.size() == numDisks_ || numDisks_ == kNone) {
            return Refuse("unexpected", "diskBitmap");
        }
        if (disk_.block == kNone || disk_.block == 0) {
            return Refuse("no", "bitAlign");
        }
        disk_.blockKB = disk_.block;
        constexpr uint64_t kBytesPerKB = 1024;
        const uint64_t bytesPerByte = disk_.blockKB * kBytesPerKB * 8;
        const uint64_t expected =
            disk_.diskBytes / bytesPerByte + (disk_.diskBytes % bytesPerByte != 0);
        std::optional<std::vector<uint8_t>> bits = Base64_EasyDecode(bitmap);
        if (!bits) {
            return Refuse("failed base64 decode of", "diskBitmap");
        }
        if (bits->size() != expected || disk_.bitmapBytes != expected ||
            expected > kMaxBitmapBytes) {
            return Refuse("a bitmap of the wrong size", "");
        }
        disk_.used = *std::move(bits);
        map_.disks.push_back(std::exchange(disk_, {}));
        return true;
    }

    const uint32_t machineDisks_;
    bool hasVersion_ = false;
    uint32_t maxBitmapBytes_ = kNone;
    uint32_t maxDisks_ = kNone;
    uint32_t numDisks_ = kNone;
    Disk disk_;  // until its bitmap ends it
    GuestDiskMap map_;
};

// ---- Asking the guest --------------------------------------------------------------------------

constexpr char kService[] = "toolbox";

struct Fetch {
    uint32_t numDisks;
    GuestDiskMapDoneFn done;
    std::string file;
};

int Collect(std::string* file, std::span<const uint8_t> data, uint64_t offset) {
    if (data.empty()) {
        return 0;
    }
    if (offset > kMaxFileBytes || data.size() > kMaxFileBytes - offset) {
        return EFBIG;
    }
    file->resize(std::max<size_t>(file->size(), offset + data.size()));
    std::ranges::copy(data, file->begin() + static_cast<ptrdiff_t>(offset));
    return 0;
}

void CopyFile(std::shared_ptr<Fetch> fetch, const std::string& path) {
    HGFileCopy_TransferFileUsingReader(
        {.transfer = [fetch](std::span<uint8_t> data, uint64_t offset,
                             uint32_t*) { return Collect(&fetch->file, data, offset); }},
        path,
        {.transport = ToolsGetFileTransport(kService),
         .completion =
             [fetch](bool ok, uint32_t) {
                 if (!ok) {
                     Log("%s: Receive Error: Unable to get Bitmap File from Guest\n",
                         "GuestDiskMapCopyFileCB");
                 }
                 fetch->done(ok ? GuestDiskMap_Parse(fetch->file, fetch->numDisks) : std::nullopt);
                 return true;
             }},
        ToolsGetCopyFlags(HGFILECOPY_SILENT | HGFILECOPY_DELETE_ALL | HGFILECOPY_OVERWRITE),
        std::nullopt, HGFileCopyDirection::FromGuest);
}

void HavePath(void* data, const GuestRpcAnswer& answer) {
    std::unique_ptr<Fetch> fetch(static_cast<Fetch*>(data));
    if ((answer.flags & GUESTRPC_POWER_OFF) != 0) {
        return;
    }
    const std::string path = answer.text.substr(0, answer.text.find('\0'));
    if (answer.Succeeded() && !path.empty()) {
        return CopyFile(std::move(fetch), path);
    }
    Log("%s: RPC Error: rpcStatus: %u, tclStatus: %u \n", "GuestDiskMapGetBitmapCB", answer.flags,
        answer.status);
    fetch->done(std::nullopt);
}

}  // namespace

bool GuestDiskBitmap::IsUsed(uint64_t firstByte, uint64_t endByte) const {
    const uint64_t blockBytes = uint64_t{blockKB} * 1024;
    if (endByte > diskBytes || endByte <= firstByte) {
        return true;
    }
    for (uint64_t block = firstByte / blockBytes; block <= (endByte - 1) / blockBytes; ++block) {
        if ((used[block / 8] >> block % 8 & 1) != 0) {
            return true;
        }
    }
    return false;
}

std::optional<GuestDiskMap> GuestDiskMap_Parse(std::string_view file, uint32_t numDisks) {
    Parser parser(numDisks);
    DictLL_ReadUTF8BOM(&file);
    std::string name;
    std::string value;
    for (std::string_view line; DictLL_ReadLine(&file, DictLineEnds::File, &line);) {
        if (DictLL_IsBlankOrComment(line)) {
            continue;
        }
        if (!DictLL_UnmarshalLine(line, &name, &value)) {
            Log("%s: Parse Error: unable to parse the bitmap file!\n", kParser);
            return std::nullopt;
        }
        if (!parser.Take(name, value)) {
            return std::nullopt;
        }
    }
    return parser.Finish();
}

void GuestDiskMap_Fetch(uint32_t numDisks, GuestDiskMapDoneFn done) {
    constexpr uint64_t kTimeoutUs = 10'000'000;
    if (!GuestOS_IsWindows(GuestOS_GetId())) {
        return done(std::nullopt);
    }
    BitMapperInputV1 input = {.first = kMaxBitmapBytes / 1024,
                              .second = static_cast<int32_t>(numDisks)};
    BitMapperInput record = {.ver = GUEST_MESSAGE_V2, .BitMapperInput_u = {.v1 = &input}};
    std::string message = "sskelp.get.bitmap ";
    auto fetch = std::make_unique<Fetch>(Fetch{numDisks, std::move(done), {}});
    if (!Xdr_Append(&message, xdr_BitMapperInput, &record) ||
        GuestRpc_SendTCLOMsg(kService, message, kTimeoutUs, HavePath, fetch.get()) == 0) {
        Log("%s: the guest can't be asked.\n", __func__);
        return fetch->done(std::nullopt);
    }
    static_cast<void>(fetch.release());  // HavePath takes it
}
