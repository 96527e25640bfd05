/*
 * Keeps named entries in one file, a chain of headers with data behind them, and orders its writes
 * so that the chain can be followed after a crash. Nvrammgr_Open opens the file or creates it with
 * defaults, and Load turns the chain into tables of entries and free spaces. Calls that read or
 * change entries start with NvmanReopen, which opens and loads the file again if its handle was
 * given up. A change first brings the file in line with the tables, then writes data into unused
 * space, names it, and frees the old place.
 */
#include "qev/main/nvram/nvramManager.h"

#include <zlib.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <filesystem>
#include <iterator>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "lib/config/cfgView.h"
#include "lib/file/file.h"
#include "lib/file/fileLock.h"
#include "lib/keyLocator/keySafe.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/page.h"
#include "lib/misc/secret.h"
#include "lib/objlib/objLib.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"

// A zlib stream (nvramDefault.S).
extern "C" const uint8_t nvramDefault[];
// Marks the end of the stream, whose length is the difference of the two addresses.
extern "C" const uint8_t nvramDefaultEnd[];

namespace {

using Result = ObjLibError;

constexpr uint32_t kMagic = 0x4E56524D;
constexpr uint32_t kVersion = 1;
// Magic and version, four bytes each, little-endian. The first entry begins right behind them.
constexpr int64_t kFileHeaderSize = 8;
constexpr size_t kNameSize = 8;
// The name and a length of four bytes, which counts the data without the header. An entry of 100
// bytes at offset 8 has its data at 20 and ends at 120.
constexpr int64_t kHeaderSize = 12;
// The exact room that the inflated defaults need; uncompress fails with a smaller buffer.
constexpr size_t kDefaultImageSize = 8664;

// The length is given because the name begins with a zero byte, at which a view of a plain literal
// would end.
constexpr std::string_view kFree{"\0FREESPC", kNameSize};

// When the machine's clock was last set, and by how much it is off: never anybody else's.
constexpr std::string_view kTimeOffset = "CMOStimA";
constexpr std::string_view kLongTimeOffset = "CMOStimB";
// Stored in both entries, once in four bytes and once in eight.
constexpr int32_t kNoTimeOffset = INT32_MIN;

struct Entry {
    int64_t offset = 0;  // of its header
    uint32_t length = 0;

    int64_t End() const { return offset + kHeaderSize + length; }
    // Whether the data can be overwritten without crossing a page. With pages of 4,096 bytes and a
    // header at 4000, the data starts at 4012: 84 bytes end with byte 4095, and one more would
    // reach the next page. Empty data is a case of its own, since its last byte would be one of
    // the header.
    bool LiesInOnePage() const {
        return length == 0 || (offset + kHeaderSize) / kPageSize == (End() - 1) / kPageSize;
    }
};

struct FreeSpace {
    // The start is the key in the map; header included, the space is `end` minus that key.
    int64_t end;
    bool stale;  // the file doesn't have its header yet
};

// Names are the same when their first eight characters are. The calls from outside cut the name
// before they look it up or write it.
std::string_view CutName(std::string_view name) { return name.substr(0, kNameSize); }

// The name must have been cut to eight characters. A shorter one is filled up with zeros, which
// DecodeName takes off again.
std::vector<uint8_t> EncodeHeader(std::string_view name, uint32_t length) {
    std::vector<uint8_t> header(kHeaderSize);
    std::copy(name.begin(), name.end(), header.begin());
    StoreLittleEndian(&header[kNameSize], length);
    return header;
}

// The view points into `header` and lives no longer than that buffer. A name of zeros alone
// becomes the empty name.
std::string_view DecodeName(const uint8_t* header) {
    const std::string_view name(reinterpret_cast<const char*>(header), kNameSize);
    return name == kFree ? name : name.substr(0, name.find_last_not_of('\0') + 1);
}

bool IsHeaderValid(const uint8_t* header) {
    return LoadLittleEndian<uint32_t>(header) == kMagic &&
           LoadLittleEndian<uint32_t>(header + 4) == kVersion;
}

Result ReadAt(const OwnedObject& file, int64_t offset, std::span<uint8_t> buffer) {
    // An entry may have no data; the library isn't called for that.
    return buffer.empty() ? OBJLIB_SUCCESS
                          : ObjLib_Read(file.Get(), buffer.data(), buffer.size(),
                                        static_cast<uint64_t>(offset));
}

Result GetSize(const OwnedObject& file, int64_t* size) {
    uint64_t bytes = 0;
    const Result result = ObjLib_GetSize(file.Get(), &bytes);
    *size = static_cast<int64_t>(bytes);
    return result;
}

// Null for a plain file.
std::unique_ptr<KeySafeUserRing> RingOf(NvramGetKeyFn getKey) {
    // Asked at each opening, so a changed key is used from the next one on.
    const std::shared_ptr<const CryptoKey> key = getKey == nullptr ? nullptr : getKey();
    if (key == nullptr) {
        return nullptr;
    }
    auto ring = std::make_unique<KeySafeUserRing>();
    KeySafeUserRing_AddKey(ring.get(), key);
    return ring;
}

// Opens an existing file and checks its header.
Result OpenFile(const std::string& path, uint32_t flags, const KeySafeUserRing* ring,
                OwnedObject* file) {
    Result result = ObjLib_Open({.path = path, .flags = flags, .keyRing = ring}, file->Out());
    if (result != OBJLIB_SUCCESS) {
        return result;
    }
    uint8_t header[kFileHeaderSize];
    result = ReadAt(*file, 0, header);
    // An encrypted file is checked after decryption, so this also tells whether what was read
    // makes sense. On any failure the caller is left without a handle.
    if (result == OBJLIB_SUCCESS && !IsHeaderValid(header)) {
        result = NVRAM_BAD_VERSION;
    }
    if (result != OBJLIB_SUCCESS) {
        *file = {};
    }
    return result;
}

std::vector<uint8_t> InflateDefaultImage() {
    std::vector<uint8_t> image(kDefaultImageSize);
    uLongf length = image.size();
    if (uncompress(image.data(), &length, nvramDefault,
                   static_cast<uLong>(nvramDefaultEnd - nvramDefault)) != Z_OK) {
        // A stream that can't be inflated gives an empty image, which WriteImage answers with
        // OBJLIB_READ_EOF.
        length = 0;
    }
    image.resize(length);
    return image;
}

Result ReadImage(const std::string& path, std::vector<uint8_t>* image) {
    OwnedObject file;
    int64_t size = 0;
    // No keys are passed, so a file of defaults has to be a plain one.
    Result result = OpenFile(path, FIO_READ, nullptr, &file);
    if (result == OBJLIB_SUCCESS) {
        result = GetSize(file, &size);
    }
    // Checked before the buffer gets its size from the file.
    if (result != OBJLIB_SUCCESS || size > NVRAM_MAX_FILE_SIZE) {
        return result != OBJLIB_SUCCESS ? result : NVRAM_TOO_BIG;
    }
    image->resize(static_cast<size_t>(size));
    return ReadAt(file, 0, *image);
}

}  // namespace

// The file and what is known of it. Entries and free spaces together cover the bytes from 8 to
// `end` without gap or overlap; allocation, merging and truncation rely on that. Where the file
// differs from the tables, `stale`, `truncatePending` and `damaged` say so until FlushPending has
// settled it.
struct NvramManager {
    NvramMode mode;
    std::string path;
    NvramGetKeyFn getKey;
    CfgView* config;

    OwnedObject file = {};  // none while closed
    // Can differ from `mode`, which may change while the file is open.
    bool writable = false;  // how it is open
    bool closed = false;    // by MarkClosed, until the next reopen

    // The comparison std::less<> lets a name be looked up as a string_view.
    std::map<std::string, Entry, std::less<>> entries = {};
    // By offset. Neighbours are always merged, and none is the last of the file.
    std::map<int64_t, FreeSpace> freeSpaces = {};
    int64_t end = kFileHeaderSize;  // where the last entry ends
    bool truncatePending = false;   // the file goes on behind that
    bool damaged = false;           // with entries that can't be found, perhaps
    bool syncPending = false;       // what has been put right may not be on the disk

    Result Open();
    Result Load();
    Result Create();
    Result Write(std::string_view name, std::span<const uint8_t> data);
    Result Free(const Entry& entry);
    Result WriteDefaults();
    Result FlushPending();

  private:
    bool KeepDamaged() const;
    void AddFree(const Entry& entry, bool stale);
    void CutFreeEnd();
    Result WriteAt(int64_t offset, std::span<const uint8_t> bytes);
    Result WriteHeader(int64_t offset, std::string_view name, int64_t length);
    Result Sync();
    Result WriteThenName(int64_t offset, std::span<const uint8_t> bytes, const Entry& entry,
                         std::string_view name);
    Result WriteInto(std::map<int64_t, FreeSpace>::iterator place, std::string_view name,
                     std::span<const uint8_t> data);
    Result Append(std::string_view name, std::span<const uint8_t> data);
    Result WriteImage(std::span<const uint8_t> image);
};

// ---- Opening ---------------------------------------------------------------------------------

Result NvramManager::Open() {
    // Kept beside the handle, because Nvrammgr_SetMode has to know later whether the handle can
    // write.
    writable = mode == NvramMode::Persistent;
    return OpenFile(path, writable ? FIO_READ | FIO_WRITE : FIO_READ, RingOf(getKey).get(), &file);
}

// Finds the entries. Whatever is wrong with them is put right in the file before its next change.
Result NvramManager::Load() {
    entries.clear();
    freeSpaces.clear();
    end = kFileHeaderSize;
    int64_t size;
    if (const Result result = GetSize(file, &size); result != OBJLIB_SUCCESS) {
        return result;
    }
    damaged = size > NVRAM_MAX_FILE_SIZE;
    // Fewer than 12 bytes at the end can't be a header; they are left to the truncation.
    while (end + kHeaderSize <= size && end <= NVRAM_MAX_FILE_SIZE) {
        uint8_t header[kHeaderSize];
        const Result result = ReadAt(file, end, header);
        if (result != OBJLIB_SUCCESS) {
            return result;
        }
        const std::string_view name = DecodeName(header);
        const Entry entry{end, LoadLittleEndian<uint32_t>(header + kNameSize)};
        if (entry.End() > size) {
            // A process that dies while it appends leaves unused space. Anything else is damage,
            // and there may be good entries behind it.
            damaged = name != kFree;
            break;
        }
        // The first entry of a name wins. A second one becomes free space that is stale, since its
        // header in the file still has the name.
        if (name == kFree || !entries.emplace(name, entry).second) {
            AddFree(entry, name != kFree);
        }
        end = entry.End();
    }
    truncatePending = end != size;
    // If the entries reach exactly to the end of the file, nothing would be cut off and no copy is
    // needed.
    damaged = damaged && truncatePending;
    // Comes after `damaged` is settled: free space at the end can be cut off without a loss.
    CutFreeEnd();
    return OBJLIB_SUCCESS;
}

// Copies the file before its first change cuts off what Load couldn't make out.
bool NvramManager::KeepDamaged() const {
    const std::string copy = path + ".damaged";
    // An earlier copy gets a number instead of being overwritten, as it may hold entries that this
    // one lacks.
    if (File_Exists(copy)) {
        static_cast<void>(File_Rotate(copy, INT_MAX, FileRotation::Renumber));
    }
    // False makes FlushPending fail, and with it the change that was about to cut the file.
    if (!File_Copy(path, copy, FileOverwrite::No)) {
        // Moves the reasons to the log, so they don't turn up in a later message to the user.
        Msg_TakeAndLog();
        Warning("NVRAMMGR: '%s' is damaged and can't be copied: it stays as it is.\n",
                path.c_str());
        return false;
    }
    Log("NVRAMMGR: '%s' is damaged, kept a copy as '%s'.\n", path.c_str(), copy.c_str());
    return true;
}

// Beside the file, and nobody else's: the machine's settings may name any place of the host's.
static std::string UnfinishedName(const std::string& path) {
    std::string name = path + ".new";
    // Symbolic links are asked about apart, so that a name which is a link counts as taken. With
    // "vm.nvram.new" in use the result is "vm.nvram.new1".
    for (int i = 1; File_Exists(name) || File_IsSymbolicLink(name); i++) {
        name = path + ".new" + std::to_string(i);
    }
    return name;
}

// The file gets its name when it is whole.
Result NvramManager::Create() {
    // A crash before the rename leaves at most this file, and the real name still doesn't exist.
    // The tables must be empty here, as WriteDefaults appends by them; Nvrammgr_Open comes here
    // only without having loaded a file.
    const std::string unfinished = UnfinishedName(path);
    const Result created =
        ObjLib_CreateAndOpen(unfinished, FIO_ACT_CREATE_NEW, FIO_READ | FIO_WRITE, 0600,
                             OBJCLASS_GENERIC, 0, RingOf(getKey).get(), file.Out());
    if (created != OBJLIB_SUCCESS) {
        File_Unlink(unfinished);
        return created;
    }
    writable = true;
    uint8_t header[kFileHeaderSize];
    StoreLittleEndian(header, kMagic);
    StoreLittleEndian(header + 4, kVersion);
    Result result = WriteAt(0, header);
    if (result == OBJLIB_SUCCESS) {
        result = WriteDefaults();
    }
    if (result == OBJLIB_SUCCESS) {
        // Before the rename, so that the name can't reach the disk ahead of the contents.
        result = Sync();
    }
    if (result == OBJLIB_SUCCESS) {
        // The open handle stays with the file, which needn't be opened again under its new name.
        result = ObjLib_MakeErrnoError(File_Rename(unfinished, path));
    }
    if (result != OBJLIB_SUCCESS) {
        file = {};
        File_Unlink(unfinished);
    }
    return result;
}

// ---- Changes ---------------------------------------------------------------------------------

Result NvramManager::WriteAt(int64_t offset, std::span<const uint8_t> bytes) {
    return bytes.empty() ? OBJLIB_SUCCESS
                         : ObjLib_Write(file.Get(), bytes.data(), bytes.size(),
                                        static_cast<uint64_t>(offset));
}

Result NvramManager::WriteHeader(int64_t offset, std::string_view name, int64_t length) {
    return WriteAt(offset, EncodeHeader(name, static_cast<uint32_t>(length)));
}

// What is acknowledged must be on the disk, and an encrypted file keeps its last block in memory.
Result NvramManager::Sync() {
    const Result result = ObjLib_Sync(file.Get());
    // A failed sync is remembered, and FlushPending tries it again before the next change.
    syncPending = result != OBJLIB_SUCCESS;
    return result;
}

// Joins the entry's space with free neighbours. With free space from 100 to 150 and from 200 to
// 260, freeing the entry from 150 to 200 gives one space from 100 to 260. The file isn't touched.
void NvramManager::AddFree(const Entry& entry, bool stale) {
    int64_t spaceEnd = entry.End();
    auto next = freeSpaces.lower_bound(entry.offset);
    if (next != freeSpaces.end() && next->first == spaceEnd) {
        spaceEnd = next->second.end;
        // The header in the file has the length of the entry alone, which no longer fits.
        stale = true;
        next = freeSpaces.erase(next);
    }
    if (next != freeSpaces.begin() && std::prev(next)->second.end == entry.offset) {
        std::prev(next)->second = {spaceEnd, true};
    } else {
        freeSpaces.emplace_hint(next, entry.offset, FreeSpace{spaceEnd, stale});
    }
}

void NvramManager::CutFreeEnd() {
    // One look is enough: neighbours are merged, so at most one space can touch the end.
    if (!freeSpaces.empty() && freeSpaces.rbegin()->second.end == end) {
        end = freeSpaces.rbegin()->first;
        freeSpaces.erase(end);
        truncatePending = true;
    }
}

// Before a change the file must be as the tables say: what is written into merged free space would
// else be taken for entries if the process died on the way.
Result NvramManager::FlushPending() {
    // Must come first, as the steps below already change the file. A second change makes no
    // further copy.
    if (damaged && !KeepDamaged()) {
        return ObjLib_MakeErrnoError(EIO);
    }
    damaged = false;
    for (auto& [offset, space] : freeSpaces) {
        if (space.stale) {
            // The length leaves out the header itself: a space from 100 to 260 gets 148. After an
            // error the flag stays set, and the next call writes the header again.
            const Result result = WriteHeader(offset, kFree, space.end - offset - kHeaderSize);
            if (result != OBJLIB_SUCCESS) {
                return result;
            }
            space.stale = false;
            syncPending = true;
        }
    }
    if (truncatePending) {
        // Cuts off what lies behind the last entry, such as a half-written append or freed space.
        const Result result = ObjLib_Truncate(file.Get(), static_cast<uint64_t>(end));
        if (result != OBJLIB_SUCCESS) {
            return result;
        }
        truncatePending = false;
        syncPending = true;
    }
    // One sync covers all the headers and the truncation.
    return syncPending ? Sync() : OBJLIB_SUCCESS;
}

// The entry must be out of the table of entries already, or its bytes would be listed twice. If
// writing fails, the tables are right and the file follows at the next FlushPending.
Result NvramManager::Free(const Entry& entry) {
    AddFree(entry, true);
    CutFreeEnd();
    return FlushPending();
}

// The entry's space stays unused until everything in it is in the file.
Result NvramManager::WriteThenName(int64_t offset, std::span<const uint8_t> bytes,
                                   const Entry& entry, std::string_view name) {
    // Until the last header is written, a reader finds free space here and steps over it. The data
    // is put on the disk first, then the name, and then the name is synced as well.
    Result result = WriteAt(offset, bytes);
    if (result == OBJLIB_SUCCESS) {
        result = Sync();  // or a power cut could leave the name without the data
    }
    if (result == OBJLIB_SUCCESS) {
        result = WriteHeader(entry.offset, name, entry.length);
    }
    return result == OBJLIB_SUCCESS ? Sync() : result;
}

// The caller picks a space that the data fills exactly or that has room for another header behind
// it. Otherwise the rest below would be negative.
Result NvramManager::WriteInto(std::map<int64_t, FreeSpace>::iterator place, std::string_view name,
                               std::span<const uint8_t> data) {
    const int64_t offset = place->first;
    const int64_t spaceEnd = place->second.end;
    const Entry entry{offset, static_cast<uint32_t>(data.size())};
    SecretBytes bytes(data.begin(), data.end());
    if (entry.End() != spaceEnd) {
        // In a space from 100 to 260, data of 40 bytes ends at 152; the rest has its header there
        // and the length 260 - 152 - 12 = 96.
        const auto rest = static_cast<uint32_t>(spaceEnd - entry.End() - kHeaderSize);
        const std::vector<uint8_t> header = EncodeHeader(kFree, rest);
        // The header of the rest goes out with the data, before the entry is named. Once the
        // entry's shorter length counts, the chain leads to it.
        bytes.insert(bytes.end(), header.begin(), header.end());
    }
    // A failed write may have left the space with a new header. Marked, it stays free and gets a
    // proper header before the next change.
    place->second.stale = true;  // should this fail
    const Result result = WriteThenName(offset + kHeaderSize, bytes, entry, name);
    if (result == OBJLIB_SUCCESS) {
        freeSpaces.erase(place);
        if (entry.End() != spaceEnd) {
            // Its header is in the file by now, so it isn't stale.
            freeSpaces.emplace(entry.End(), FreeSpace{spaceEnd, false});
        }
    }
    return result;
}

Result NvramManager::Append(std::string_view name, std::span<const uint8_t> data) {
    const Entry entry{end, static_cast<uint32_t>(data.size())};
    if (entry.End() > NVRAM_MAX_FILE_SIZE) {  // nobody would read what follows it
        return NVRAM_TOO_BIG;
    }
    // The new space starts as unused and gets its name last. If the process dies in between, Load
    // finds an unfinished free space at the end and cuts it off without calling it damage.
    const std::vector<uint8_t> header = EncodeHeader(kFree, entry.length);
    SecretBytes bytes(header.begin(), header.end());
    bytes.insert(bytes.end(), data.begin(), data.end());
    // After an error the file may be longer than `end` says.
    truncatePending = true;  // should this fail
    const Result result = WriteThenName(end, bytes, entry, name);
    if (result == OBJLIB_SUCCESS) {
        end = entry.End();
        truncatePending = false;
    }
    return result;
}

Result NvramManager::Write(std::string_view name, std::span<const uint8_t> data) {
    // Before the size is narrowed to 32 bits for the header.
    if (data.size() > NVRAM_MAX_FILE_SIZE) {
        return NVRAM_TOO_BIG;
    }
    // Free space is about to be written over, so its headers must be right in the file first.
    Result result = FlushPending();
    if (result != OBJLIB_SUCCESS) {
        return result;
    }
    const auto known = entries.find(name);
    const bool keepsLength = known != entries.end() && known->second.length == data.size();
    // Changes neither header nor tables, and therefore fits only data of the old length.
    const auto writeInPlace = [&] {
        const Result written = WriteAt(known->second.offset + kHeaderSize, data);
        return written == OBJLIB_SUCCESS ? Sync() : written;
    };
    // Across pages, a crash between two of them could leave the data half old and half new, so
    // such an entry is written to another place first.
    if (keepsLength && known->second.LiesInOnePage()) {
        return writeInPlace();
    }

    // The smallest space that the entry fills, or leaves room in for a header.
    const auto length = static_cast<int64_t>(data.size());
    auto place = freeSpaces.end();
    for (auto space = freeSpaces.begin(); space != freeSpaces.end(); ++space) {
        const int64_t room = space->second.end - space->first - kHeaderSize;
        // A remainder of 1 to 11 bytes couldn't hold a header and would break the chain. For 40
        // bytes of data, room for 40 or for 52 and more will do, but 45 won't.
        if ((room == length || room >= length + kHeaderSize) &&
            (place == freeSpaces.end() || room < place->second.end - place->first - kHeaderSize)) {
            place = space;
        }
    }
    // Worked out before the write, because Append moves `end` and WriteInto erases the element
    // that `place` points to.
    const Entry entry{place == freeSpaces.end() ? end : place->first,
                      static_cast<uint32_t>(length)};
    result = place == freeSpaces.end() ? Append(name, data) : WriteInto(place, name, data);
    // With the same length the old place can still be used. FlushPending comes first and clears
    // away what the failed attempt has left.
    if (result != OBJLIB_SUCCESS) {
        // A full disk has no room for a second copy.
        return keepsLength && FlushPending() == OBJLIB_SUCCESS ? writeInPlace() : result;
    }
    if (known == entries.end()) {
        entries.emplace(name, entry);
        return OBJLIB_SUCCESS;
    }
    const Entry old = std::exchange(known->second, entry);
    // If the old copy is at 8 and the new one at 500, a failure to free the old one means that it
    // would be read again, so the write has failed. With the places swapped the new one is found
    // first, and the leftover is removed at the next change.
    result = Free(old);
    // The first copy counts when the file is opened again.
    return old.offset < entry.offset ? result : OBJLIB_SUCCESS;
}

// ---- Defaults --------------------------------------------------------------------------------

Result NvramManager::WriteImage(std::span<const uint8_t> image) {
    // Checked before any entry is written. Later errors leave the entries in place that have been
    // written so far.
    if (image.size() < kFileHeaderSize || !IsHeaderValid(image.data())) {
        return image.size() < kFileHeaderSize ? OBJLIB_READ_EOF : NVRAM_BAD_VERSION;
    }
    image = image.subspan(kFileHeaderSize);
    while (image.size() >= kHeaderSize) {
        const std::string_view name = DecodeName(image.data());
        const uint32_t length = LoadLittleEndian<uint32_t>(&image[kNameSize]);
        image = image.subspan(kHeaderSize);
        // Stricter than Load: an image that is cut short is refused, not repaired.
        if (length > image.size()) {
            return OBJLIB_READ_EOF;
        }
        // The time offsets of the machine that the image comes from don't belong in this file;
        // WriteDefaults has set them already.
        if (name != kFree && name != kTimeOffset && name != kLongTimeOffset) {
            const Result result = Write(name, image.first(length));
            if (result != OBJLIB_SUCCESS) {
                return result;
            }
        }
        image = image.subspan(length);
    }
    return OBJLIB_SUCCESS;
}

Result NvramManager::WriteDefaults() {
    uint8_t offset[8];
    StoreLittleEndian<int64_t>(offset, kNoTimeOffset);
    // The eight bytes are 00 00 00 80 FF FF FF FF. As they are little-endian, the first four alone
    // are the same number in 32 bits.
    Result result = Write(kTimeOffset, std::span(offset).first(4));
    if (result == OBJLIB_SUCCESS) {
        result = Write(kLongTimeOffset, offset);
    }
    if (result != OBJLIB_SUCCESS) {
        return result;
    }
    // A file of the configuration comes before the built-in image. If it fails halfway, the
    // built-in entries are written over those it has left; others stay.
    const std::optional<std::string> defaultFile = config->GetString(nullptr, "nvram_default");
    if (defaultFile) {
        std::vector<uint8_t> image;
        result = ReadImage(*defaultFile, &image);
        if (result == OBJLIB_SUCCESS) {
            result = WriteImage(image);
        }
        if (result == OBJLIB_SUCCESS) {
            return result;
        }
        Log("NVRAMMGR: Could not create nvram '%s' from default file '%s': %s\n", path.c_str(),
            defaultFile->c_str(), ObjLib_Err2String(result));
    }
    return WriteImage(InflateDefaultImage());
}

// ---- The manager's calls ---------------------------------------------------------------------

namespace {

// Only a file with such a name is taken for a damaged one of a machine's: the configuration may
// name any other of the host's files by mistake, or on purpose.
bool HasNvramName(const std::string& path) {
    // "nvram" and "vm.NVRAM" match. A file called just ".nvram" doesn't, since std::filesystem
    // sees no extension in it.
    const std::filesystem::path name = std::filesystem::path(path).filename();
    return StrUtil_EqualsNoCase(name.string(), "nvram") ||
           StrUtil_EqualsNoCase(name.extension().string(), ".nvram");
}

}  // namespace

Result Nvrammgr_Open(const std::string& path, NvramMode mode, NvramGetKeyFn getKey, CfgView* config,
                     std::string_view precious, std::unique_ptr<NvramManager>* manager) {
    manager->reset();
    // A FIFO would never answer, and whatever can't be used is renamed below.
    if (File_Exists(path) && !File_IsFile(path)) {
        Warning("NVRAMMGR: '%s' is not a regular file.\n", path.c_str());
        return ObjLib_MakeErrnoError(EINVAL);
    }
    if (!ObjLib_Init()) {  // until Nvrammgr_Close
        return OBJLIB_UNINITIALIZED;
    }
    std::unique_ptr<NvramManager> opened(
        new NvramManager{.mode = mode, .path = path, .getKey = getKey, .config = config});
    Result result = opened->Open();
    // Declared out here so that the lock lasts until the function returns and covers Create.
    std::unique_ptr<FileLockToken> creation;
    if (result != OBJLIB_SUCCESS && !File_Exists(path)) {
        // Another machine of the directory may be creating the file that they share.
        constexpr uint32_t kLongestCreationMs = 10'000;
        creation = FileLock_Lock(UnfinishedName(path), FileLockMode::Exclusive, kLongestCreationMs,
                                 nullptr, nullptr);
        // Tried again because the other machine may have finished the file while this one waited.
        // If it did, the file is used and not created a second time.
        result = opened->Open();
    }
    if (result != OBJLIB_SUCCESS && mode == NvramMode::Persistent) {
        // A file that can be read but not written still serves: the machine sees its entries, and
        // its changes are refused.
        opened->mode = NvramMode::NonPersistent;
        if (opened->Open() == OBJLIB_SUCCESS) {
            Log("NVRAMMGR: NVRAM is read-only, switching to non-persistent mode\n");
            result = OBJLIB_SUCCESS;
        } else {
            // Set back for the file that is created below; otherwise it would open for writing and
            // then refuse all changes.
            opened->mode = NvramMode::Persistent;
        }
    }
    if (result == OBJLIB_SUCCESS) {
        result = opened->Load();
        // Returns before anything is written, so the damaged file stays as it was found.
        if (result == OBJLIB_SUCCESS && opened->damaged && !precious.empty() &&
            !opened->entries.contains(CutName(precious))) {
            return OBJLIB_CORRUPT;
        }
        if (result == OBJLIB_SUCCESS && opened->writable) {
            // A failure isn't an error of opening: the entries can be read, and the flags that are
            // still set keep the work for later.
            static_cast<void>(opened->FlushPending());  // tried again before the next change
        }
    } else {
        std::optional<std::string> kept;
        if (File_Exists(path) && !HasNvramName(path)) {
            Warning("NVRAMMGR: '%s' is no NVRAM file and stays as it is.\n", path.c_str());
            return result;
        }
        // A new file would replace the entry that the caller can't do without.
        if (File_Exists(path) && !precious.empty()) {
            return result;
        }
        Log("NVRAMMGR: No valid NVRAM file found, will create default NVRAM.\n");
        if (File_Exists(path)) {
            // The unusable file keeps its contents under another name. If it can't be renamed,
            // nothing is created.
            kept = File_Rotate(path, INT_MAX, FileRotation::Renumber);
            if (!kept) {
                return result;
            }
            Warning("NVRAMMGR: Cannot use '%s' (%s), kept it as '%s'.\n", path.c_str(),
                    ObjLib_Err2String(result), kept->c_str());
        }
        result = opened->Create();
        if (result != OBJLIB_SUCCESS) {
            Log("NVRAMMGR: Failed to create default NVRAM file (%s)\n", path.c_str());
            // Gives the old file its name back, so that a failed creation changes nothing in the
            // directory.
            if (kept && File_Rename(*kept, path) != 0) {
                Log("NVRAMMGR: '%s' keeps that name.\n", kept->c_str());
            }
        }
    }
    if (result == OBJLIB_SUCCESS) {
        *manager = std::move(opened);
    }
    return result;
}

void Nvrammgr_Close(NvramManager* manager) {
    if (manager != nullptr) {
        // Closes the file, so it has to come before ObjLib_Exit, which ends what Nvrammgr_Open
        // began with ObjLib_Init.
        delete manager;
        static_cast<void>(ObjLib_Exit());
    }
}

// Makes the manager ready for an access. With a handle still there the tables are valid and
// nothing is read; the closed mark is taken away in any case, even if opening fails.
Result NvmanReopen(NvramManager* manager) {
    manager->closed = false;
    if (manager->file) {
        return OBJLIB_SUCCESS;
    }
    Result result = manager->Open();
    if (result == OBJLIB_SUCCESS) {
        result = manager->Load();  // another process may have moved the entries
    }
    if (result != OBJLIB_SUCCESS) {
        // Without a handle the next access starts over instead of working with half-loaded tables.
        manager->file = {};
        Log("NVRAMMGR:  %s: Failed to reopen NVRAM: %s\n", __func__, ObjLib_Err2String(result));
    }
    return result;
}

// Gives out a copy of the entry, which holds until the next change moves it.
static Result FindEntry(NvramManager* manager, std::string_view name, Entry* entry) {
    const Result result = NvmanReopen(manager);
    if (result != OBJLIB_SUCCESS) {
        return result;
    }
    const auto known = manager->entries.find(CutName(name));
    if (known == manager->entries.end()) {
        return NVRAM_NO_ENTRY;
    }
    *entry = known->second;
    return OBJLIB_SUCCESS;
}

Result Nvrammgr_ReadEntry(NvramManager* manager, std::string_view name, std::span<uint8_t> buffer) {
    Entry entry;
    const Result result = FindEntry(manager, name, &entry);
    if (result != OBJLIB_SUCCESS) {
        return result;
    }
    // An entry longer than the buffer is cut off without an error. With a buffer of 128 bytes and
    // an entry of 100, the last 28 bytes are zeros.
    const size_t length = std::min<size_t>(buffer.size(), entry.length);
    std::fill(buffer.begin() + static_cast<ptrdiff_t>(length), buffer.end(), 0);
    return ReadAt(manager->file, entry.offset + kHeaderSize, buffer.first(length));
}

static Result LogFailure(const NvramManager* manager, Result result) {
    if (result != OBJLIB_SUCCESS) {
        Log("NVRAMMGR: Could not write to nvram file %s: %s\n", manager->path.c_str(),
            ObjLib_Err2String(result));
    }
    return result;
}

Result Nvrammgr_WriteEntry(NvramManager* manager, std::string_view name,
                           std::span<const uint8_t> data) {
    // Asked before the reopen, so a refused change doesn't touch the file or the closed mark. It
    // isn't logged either.
    if (manager->mode == NvramMode::NonPersistent) {
        return OBJLIB_READ_ONLY;
    }
    const Result result = NvmanReopen(manager);
    return LogFailure(manager,
                      result == OBJLIB_SUCCESS ? manager->Write(CutName(name), data) : result);
}

Result Nvrammgr_DeleteEntry(NvramManager* manager, std::string_view name) {
    if (manager->mode == NvramMode::NonPersistent) {
        return OBJLIB_READ_ONLY;
    }
    const Result result = NvmanReopen(manager);
    if (result != OBJLIB_SUCCESS) {
        return LogFailure(manager, result);
    }
    const auto known = manager->entries.find(CutName(name));
    if (known == manager->entries.end()) {
        return NVRAM_NO_ENTRY;
    }
    // A copy, since erasing the element makes `known` invalid.
    const Entry entry = known->second;
    manager->entries.erase(known);
    return LogFailure(manager, manager->Free(entry));
}

// After a failure the size is 0, that of a fresh Entry.
Result Nvrammgr_GetEntrySize(NvramManager* manager, std::string_view name, uint32_t* size) {
    Entry entry;
    const Result result = FindEntry(manager, name, &entry);
    *size = entry.length;
    return result;
}

Result Nvrammgr_CreateDefault(NvramManager* manager) {
    if (manager->mode == NvramMode::NonPersistent) {
        return OBJLIB_READ_ONLY;
    }
    const Result result = NvmanReopen(manager);
    // Entries that aren't among the defaults stay. The reopen would also end a pause, so callers
    // ask Nvrammgr_IsClosed first.
    return result == OBJLIB_SUCCESS ? manager->WriteDefaults() : result;
}

// With NvramHandle::Keep the tables stay in use after the pause. With Close they are loaded anew,
// as the file may have changed by then.
void Nvrammgr_MarkClosed(NvramManager* manager, NvramHandle handle) {
    manager->closed = true;
    if (handle == NvramHandle::Close) {
        manager->file = {};
    }
}

bool Nvrammgr_IsClosed(const NvramManager* manager) { return manager->closed; }
const std::string& Nvrammgr_GetPath(const NvramManager* manager) { return manager->path; }
// Still the manager's: it becomes invalid when the file is closed by a pause, a change of mode or
// a failed reopen.
ObjLibHandle Nvrammgr_GetHandle(const NvramManager* manager) { return manager->file.Get(); }
NvramMode Nvrammgr_GetMode(const NvramManager* manager) { return manager->mode; }

void Nvrammgr_SetMode(NvramManager* manager, NvramMode mode) {
    manager->mode = mode;
    // The other way round nothing needs to be reopened: a handle that can write stays, and the
    // mode alone refuses the changes.
    if (mode == NvramMode::Persistent && !manager->writable) {
        manager->file = {};  // the next access opens it for writing
    }
}

// Looks at the size alone: a file of zero bytes passes, and the header is checked when the file is
// opened.
bool Nvrammgr_IsFileValid(const std::string& path) {
    const int64_t size = File_GetSize(path);
    if (size < 0) {
        Log("NVRAMMGR:  %s: Failed to get size of '%s'.\n", __func__, path.c_str());
    } else if (size > NVRAM_MAX_FILE_SIZE) {
        Log("NVRAMMGR:  %s: size of '%s' = %lld.\n", __func__, path.c_str(),
            static_cast<long long>(size));
    }
    return size >= 0 && size <= NVRAM_MAX_FILE_SIZE;
}
