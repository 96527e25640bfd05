/*
 * Stores a file's cipher, wrapped key, compression and other attributes in a header in front of
 * the data, and builds the chains of stages that write and read that data. An Envelope is a list
 * of attributes; the key that the caller supplies joins it under a name with a leading underscore,
 * which is neither written nor accepted from a file. Encryption or decryption is established
 * first; GetEffectiveKey then works out the key of the data from the list when a reader or writer
 * is opened. Recrypting wraps the same data key anew or copies the data under another.
 */
#include "lib/crypto/envelope.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "lib/crypto/cryptoHash.h"
#include "lib/crypto/cryptoKey.h"
#include "lib/crypto/cryptoKeyedHash.h"
#include "lib/crypto/cryptoRandom.h"
#include "lib/file/file.h"
#include "lib/keyLocator/keySafe.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/err.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"
#include "lib/unicode/unicodeConvert.h"
#include "lib/user/msgList.h"

namespace {

constexpr char kMagic[] = "DataTransformEnvelope";
// The head ends with two 32-bit little-endian numbers, the size of the area at 504 and the version
// at 508; the area of records begins at 512.
constexpr size_t kHeadSize = 512;
constexpr size_t kAreaSizeOffset = 504;
constexpr size_t kVersionOffset = 508;
constexpr size_t kAlignment = 4096;  // of the header
// Checked before the area is allocated, so a damaged size can't ask for more than 1 MiB. As head
// and area together must be a multiple of 4096, the largest accepted area is 1048064 bytes.
constexpr uint32_t kMaxAreaSize = 1 << 20;
constexpr uint32_t kNewestVersion = 1;
constexpr size_t kRecordHeadSize = 4;
constexpr size_t kEndMarkSize = 4;
// A multiple of the 16-byte AES block, so that with an IV of that size CryptBuffer, which handles
// whole pieces only, leaves no rest of the key blob in the clear.
constexpr size_t kKeyBlobAlignment = 128;
constexpr mode_t kRecryptedMode = 0644;
constexpr int64_t kProcessDumpOffset = 4096;

constexpr char kCipherName[] = "zorvan.cipherName";
constexpr char kCompression[] = "zorvan.compressionMethod";
constexpr char kContentType[] = "zorvan.contentType";
constexpr char kKeyInfo[] = "zorvan.keyInfo";
constexpr char kKeyHash[] = "zorvan.keyHash";
constexpr char kIV[] = "zorvan.iv";
constexpr char kWrappedKey[] = "zorvan.internal.key";
constexpr char kWrappedKeyHash[] = "zorvan.internal.key.hash";
// Only in the wrapped key, and in what describes the key of the data.
constexpr char kKeyData[] = "zorvan.key.data";
// Never stored: the envelope's own key.
constexpr char kOwnKey[] = "_cryptoKey";

constexpr char kDataCipher[] = "XTS-AES-256";
constexpr char kGzip[] = "gzip";

// Name and type must both match: a text attribute named "zorvan.iv" is not a known one.
constexpr EnvelopeKnownAttribute kKnown[] = {
    {kCipherName, ENVELOPE_ATTR_TEXT},   {kCompression, ENVELOPE_ATTR_TEXT},
    {kContentType, ENVELOPE_ATTR_TEXT},  {kKeyInfo, ENVELOPE_ATTR_TEXT},
    {kKeyHash, ENVELOPE_ATTR_BINARY},    {kIV, ENVELOPE_ATTR_BINARY},
    {kWrappedKey, ENVELOPE_ATTR_BINARY}, {kWrappedKeyHash, ENVELOPE_ATTR_BINARY},
};

bool IsInternal(std::string_view name) { return name.starts_with('_'); }

size_t NumberSize(uint32_t type) {
    // Indexed without a check. Add and ParseRecords come here only after ruling out zero, text,
    // bytes and types beyond the last.
    constexpr uint8_t kSizes[] = {0, 1, 2, 4, 8, 1, 2, 4, 8, 4, 8};
    return kSizes[type];
}

bool AppendNotEnvelope(MsgList* messages) {
    MsgList_Append(messages, "@&!*@*@(msg.e.notEnvelope)The source is not an envelope file.");
    return false;
}

bool AppendCipherMismatch(MsgList* messages) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.e.cipherMismatch)The cipher and/or key differs from the "
                   "established cipher and key.");
    return false;
}

bool AppendUnknownType(uint32_t type, MsgList* messages) {
    MsgList_Append(messages, "@&!*@*@(msg.e.unknownDataType)The '%u' data type is unknown.", type);
    return false;
}

bool AppendNotUTF8(MsgList* messages) {
    MsgList_Append(messages, "@&!*@*@(msg.e.notUTF8)String data is not UTF8 encoded.");
    return false;
}

void AppendInvalidArguments(MsgList* messages) {
    MsgList_Append(messages, "@&!*@*@(msg.e.invalidArgs)One or more arguments are invalid.");
}

bool AppendIOError(MsgList* messages) {
    // Reads errno, so it has to come right after the failed call, before any clean-up.
    MsgList_Append(messages, "@&!*@*@(msg.e.ioError)I/O error: %s.", Err_LastErrnoString());
    return false;
}

// ---- Attributes, with the internal ones ------------------------------------------------------

const EnvelopeAttribute* Find(const Envelope& envelope, std::string_view name) {
    // Names match without regard to case. The result points into the list and lasts only until the
    // list changes.
    auto found = std::ranges::find_if(envelope.attributes, [name](const auto& attribute) {
        return StrUtil_EqualsNoCase(attribute.name, name);
    });
    return found == envelope.attributes.end() ? nullptr : &*found;
}

std::span<const uint8_t> ValueOf(const Envelope& envelope, std::string_view name) {
    // An absent attribute and an empty value look the same here; callers that must tell them apart
    // use Find.
    const EnvelopeAttribute* attribute = Find(envelope, name);
    return attribute == nullptr ? std::span<const uint8_t>() : attribute->value;
}

// Of a text attribute; empty when there is none.
std::string_view TextOf(const Envelope& envelope, std::string_view name) {
    const EnvelopeAttribute* attribute = Find(envelope, name);
    // The stored value ends in a NUL, which is cut off. Add admits no text value without one, so
    // size() - 1 can't go below zero.
    return attribute == nullptr || attribute->type != ENVELOPE_ATTR_TEXT
               ? std::string_view()
               : Secret_AsText(attribute->value).substr(0, attribute->value.size() - 1);
}

bool Add(Envelope* envelope, std::string_view name, uint32_t type, uint32_t flags,
         std::span<const uint8_t> value, MsgList* messages) {
    if (type == 0 || type > ENVELOPE_ATTR_BINARY) {
        return AppendUnknownType(type, messages);
    }
    if (type != ENVELOPE_ATTR_BINARY) {
        if (value.empty()) {
            MsgList_Append(
                messages,
                "@&!*@*@(msg.e.dataMissing)The data pointer is NULL when it must not be.");
            return false;
        }
        // The first NUL must be the last byte: "ab" with its NUL is 3 bytes and passes; without it
        // the sum is still 3 but the size 2, and a NUL in the middle makes the sum too small.
        const size_t size = type == ENVELOPE_ATTR_TEXT
                                ? strnlen(Secret_AsText(value).data(), value.size()) + 1
                                : NumberSize(type);
        if (size != value.size()) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.e.dataSizeMismatch)The data size is invalid for the "
                           "specified data type.");
            return false;
        }
    }
    // Names are unique without regard to case, which is why code that replaces an attribute has to
    // remove it first.
    if (Find(*envelope, name) != nullptr) {
        MsgList_Append(messages, "@&!*@*@(msg.e.exists)The attribute name '%s' already exists.",
                       std::string(name).c_str());
        return false;
    }
    // Takes a copy of the value. The list may move as it grows, so pointers from Find and views
    // from ValueOf or TextOf must not be used after this.
    envelope->attributes.push_back(
        {std::string(name), type, flags, SecretBytes(value.begin(), value.end())});
    return true;
}

bool AddBytes(Envelope* envelope, std::string_view name, std::span<const uint8_t> value,
              MsgList* messages) {
    return Add(envelope, name, ENVELOPE_ATTR_BINARY, 0, value, messages);
}

bool AddText(Envelope* envelope, std::string_view name, std::string_view text, MsgList* messages) {
    SecretText copy(text);
    // The NUL becomes part of the value. A text that already has one inside is refused by Add.
    copy.push_back('\0');
    return Add(envelope, name, ENVELOPE_ATTR_TEXT, 0, Secret_AsBytes(copy), messages);
}

void Remove(Envelope* envelope, std::string_view name) {
    auto* found = const_cast<EnvelopeAttribute*>(Find(*envelope, name));
    if (found != nullptr) {
        // The last attribute takes the freed place, so the order changes: A, B, C, D without B is
        // A, D, C. An absent name is no error.
        std::swap(*found, envelope->attributes.back());
        envelope->attributes.pop_back();
    }
}

// ---- Records ---------------------------------------------------------------------------------

void AppendBytes(std::span<const uint8_t> bytes, SecretBytes* out) {
    out->insert(out->end(), bytes.begin(), bytes.end());
}

// The public attributes, the end mark, and zeros up to the alignment.
void AppendRecords(const Envelope& envelope, size_t alignment, SecretBytes* out) {
    for (const EnvelopeAttribute& attribute : envelope.attributes) {
        if (IsInternal(attribute.name)) {
            continue;
        }
        const uint8_t head[kRecordHeadSize] = {static_cast<uint8_t>(attribute.type),
                                               static_cast<uint8_t>(attribute.flags)};
        AppendBytes(head, out);
        AppendBytes(Secret_AsBytes(attribute.name), out);
        out->push_back(0);
        // Only bytes carry a length. ParseRecords gets the size of a number from its type and that
        // of a text from its NUL.
        if (attribute.type == ENVELOPE_ATTR_BINARY) {
            uint8_t length[8];
            StoreLittleEndian(length, uint64_t{attribute.value.size()});
            AppendBytes(length, out);
        }
        AppendBytes(attribute.value, out);
    }
    // The size counts from the start of `out`, with whatever it held before. Rounding makes room
    // for the end mark: records that end at 4092 fit into 4096 bytes, at 4093 they go on to 8192.
    out->resize((out->size() + kEndMarkSize + alignment - 1) / alignment * alignment);
}

// The text before the next NUL, which is there: the area ends in one.
std::string_view NextText(std::span<const uint8_t> rest) {
    return std::string_view(reinterpret_cast<const char*>(rest.data()));
}

bool ParseRecords(std::span<const uint8_t> area, Envelope* envelope, MsgList* messages) {
    // This last zero is what stops NextText inside the area, so it is checked before any text is
    // taken.
    if (area.empty() || area.back() != 0) {
        return AppendNotEnvelope(messages);
    }
    std::span<const uint8_t> rest = area;
    // A type of zero is the end mark, and what follows it is not looked at. An area used up to its
    // last byte ends the loop as well.
    while (!rest.empty() && rest[0] != 0) {
        if (rest.size() <= kRecordHeadSize) {
            return AppendNotEnvelope(messages);
        }
        const uint32_t type = rest[0];
        const uint32_t flags = rest[1];
        rest = rest.subspan(kRecordHeadSize);
        const std::string_view name = NextText(rest);
        if (!UTF8Validator_IsValid(name)) {
            return AppendNotUTF8(messages);
        }
        // May leave nothing, when the name's NUL is the last byte of the area. A text then keeps
        // size 0, which is refused below, as a real one has at least 1.
        rest = rest.subspan(name.size() + 1);
        if (type > ENVELOPE_ATTR_BINARY) {
            return AppendUnknownType(type, messages);
        }
        uint64_t size = 0;
        if (type == ENVELOPE_ATTR_BINARY) {
            if (rest.size() < sizeof size) {
                return AppendNotEnvelope(messages);
            }
            size = LoadLittleEndian<uint64_t>(rest.data());
            rest = rest.subspan(sizeof size);
        } else if (type != ENVELOPE_ATTR_TEXT) {
            size = NumberSize(type);
        } else if (!rest.empty()) {
            const std::string_view text = NextText(rest);
            if (!UTF8Validator_IsValid(text)) {
                return AppendNotUTF8(messages);
            }
            size = text.size() + 1;
        }
        // The length of bytes comes from the file and may be any 64-bit number, so it is compared
        // before the value is cut out.
        if (size > rest.size() || (type == ENVELOPE_ATTR_TEXT && size == 0)) {
            return AppendNotEnvelope(messages);
        }
        // The public function, not Add: it turns down names with a leading underscore, so neither
        // a file nor an unwrapped key blob can plant `_cryptoKey`.
        if (!Envelope_AddAttribute(envelope, name, type, flags, rest.first(size), messages)) {
            return false;
        }
        rest = rest.subspan(size);
    }
    return true;
}

// ---- Keys ------------------------------------------------------------------------------------

// SHA-256 of the text, if any, and the data.
bool HashKey(std::string_view text, std::span<const uint8_t> data, SecretBytes* hash,
             MsgList* messages) {
    const CryptoHash* method;
    if (CryptoHash_FromString("SHA-256", &method) != CryptoError::Success) {
        MsgList_Append(messages, "@&!*@*@(msg.e.unknownHash)The '%s' hash is unknown.", "SHA-256");
        return false;
    }
    SecretBytes all;
    AppendBytes(Secret_AsBytes(text), &all);
    AppendBytes(data, &all);
    hash->resize(CryptoHash_GetOutputSize(method));
    return CryptoHash_Compute(method, all, *hash) == CryptoError::Success;
}

const CryptoCipher* FindCipher(std::string_view name, MsgList* messages) {
    const CryptoCipher* cipher;
    if (CryptoCipher_FromString(name, &cipher) != CryptoError::Success) {
        MsgList_Append(messages, "@&!*@*@(msg.e.unknownCipher)The '%s' cipher is unknown.",
                       std::string(name).c_str());
    }
    return cipher;
}

bool AddNewIV(Envelope* envelope, std::string_view cipherName, MsgList* messages) {
    const CryptoCipher* cipher = FindCipher(cipherName, messages);
    if (cipher == nullptr) {
        return false;
    }
    if (CryptoCipher_GetType(cipher) != CryptoCipherType::Symmetric) {
        return AppendCipherMismatch(messages);
    }
    // The IV is as long as a block. CryptBuffer takes its piece size from it, and an IV that is
    // already there makes AddBytes fail.
    SecretBytes iv(CryptoCipher_GetBlockSize(cipher));
    return CryptoRandom_GetBytes(iv) == CryptoError::Success &&
           AddBytes(envelope, kIV, iv, messages);
}

// With the envelope's own key, in place. The format of wrapped keys: each piece as long as the IV
// is encrypted by itself, with the same IV.
bool CryptBuffer(const Envelope& envelope, CryptoDirection direction, std::span<uint8_t> data,
                 MsgList* messages) {
    const CryptoCipher* cipher = FindCipher(TextOf(envelope, kCipherName), messages);
    if (cipher == nullptr) {
        return false;
    }
    const std::span<const uint8_t> iv = ValueOf(envelope, kIV);
    std::unique_ptr<CryptoKey> key;
    // Without the check for an empty IV the loop below would never get shorter and never end.
    bool done = !iv.empty() &&
                CryptoKey_Create(cipher, ValueOf(envelope, kOwnKey), &key) == CryptoError::Success;
    // With a 16-byte IV a blob of 128 bytes takes 8 calls. A rest shorter than the IV stays as it
    // is. After a failure part of the data may already be converted, so callers drop it.
    for (; done && data.size() >= iv.size(); data = data.subspan(iv.size())) {
        const auto crypt =
            direction == CryptoDirection::Encrypt ? CryptoKey_CBCEncrypt : CryptoKey_CBCDecrypt;
        done = crypt(key.get(), iv, data.data(), data.data(), iv.size()) == CryptoError::Success;
    }
    return done || AppendCipherMismatch(messages);
}

// The key of the data, for the envelope to wrap.
bool AddNewWrappedKey(Envelope* envelope, MsgList* messages) {
    // Needs the envelope's cipher name, own key and IV, so it runs after those have been added.
    const CryptoCipher* cipher = FindCipher(kDataCipher, messages);
    std::unique_ptr<CryptoKey> key;
    if (cipher == nullptr || CryptoKey_Generate(cipher, &key) != CryptoError::Success) {
        return false;
    }
    Envelope inner;
    SecretBytes blob;
    SecretBytes hash;
    if (!AddText(&inner, kCipherName, kDataCipher, messages) ||
        !AddBytes(&inner, kKeyData, CryptoKey_GetKeyData(key.get()), messages) ||
        !AddNewIV(&inner, kDataCipher, messages)) {
        return false;
    }
    // The blob is a list of records like that in a header, without the head: cipher name, key and
    // IV of the data.
    AppendRecords(inner, kKeyBlobAlignment, &blob);
    // The hash must come first: it is taken from the plain blob, which the next call encrypts in
    // place. After unwrapping it shows whether the right key was used.
    return HashKey("", blob, &hash, messages) &&
           CryptBuffer(*envelope, CryptoDirection::Encrypt, blob, messages) &&
           AddBytes(envelope, kWrappedKey, blob, messages) &&
           AddBytes(envelope, kWrappedKeyHash, hash, messages);
}

// Cipher, key and IV of the data, as far as the envelope has them.
std::optional<Envelope> GetEffectiveKey(const Envelope& envelope, MsgList* messages) {
    // There are three outcomes: nothing on failure, an empty envelope when the data isn't
    // encrypted, and otherwise the cipher name with key and IV where known. The callers look for
    // key and IV themselves and report what is missing.
    Envelope key;
    const EnvelopeAttribute* cipherName = Find(envelope, kCipherName);
    const EnvelopeAttribute* ownKey = Find(envelope, kOwnKey);
    const EnvelopeAttribute* wrapped = Find(envelope, kWrappedKey);
    if (cipherName == nullptr) {
        return key;
    }
    // Without a wrapped key the envelope's own key encrypts the data itself. Without an own key
    // only the cipher name goes out, which tells the caller that a key is needed.
    if (ownKey == nullptr || wrapped == nullptr) {
        key.attributes.push_back(*cipherName);
        const EnvelopeAttribute* iv = Find(envelope, kIV);
        const bool complete =
            ownKey == nullptr || (AddBytes(&key, kKeyData, ownKey->value, messages) &&
                                  (iv == nullptr || AddBytes(&key, kIV, iv->value, messages)));
        return complete ? std::optional(std::move(key)) : std::nullopt;
    }
    // A copy, as unwrapping works in place and the envelope has to keep the wrapped form.
    SecretBytes blob = wrapped->value;
    SecretBytes hash;
    if (!CryptBuffer(envelope, CryptoDirection::Decrypt, blob, messages) ||
        !HashKey("", blob, &hash, messages)) {
        return std::nullopt;
    }
    // Compared before parsing, so that a wrong key is told as such and not as a malformed record.
    if (!CryptoKeyedHash_Equal(hash, ValueOf(envelope, kWrappedKeyHash))) {
        AppendCipherMismatch(messages);
        return std::nullopt;
    }
    return ParseRecords(blob, &key, messages) ? std::optional(std::move(key)) : std::nullopt;
}

bool HasWrappedKey(const Envelope& envelope) {
    return Find(envelope, kWrappedKey) != nullptr && Find(envelope, kWrappedKeyHash) != nullptr;
}

// ---- Chains ----------------------------------------------------------------------------------

std::string CompressionText(int level) {
    // -1 gives "gzip" and 6 gives "gzip(6)"; ParseCompression finds a level by comparing with
    // these texts.
    return level == -1 ? kGzip : Str_AsprintfOrPanic("%s(%d)", kGzip, level);
}

// The level; empty, with a message, when the method is unknown.
std::optional<int> ParseCompression(std::string_view method, MsgList* messages) {
    if (!method.starts_with(kGzip)) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.e.unknownCompression)The '%s' compression method is unknown.",
                       std::string(method).c_str());
        return std::nullopt;
    }
    // -1 stays for plain "gzip" and also for a text that only begins so, such as "gzip(12)".
    // Inflating does not need the level.
    int level = -1;
    for (int i = 0; i <= 9; i++) {
        level = method == CompressionText(i) ? i : level;
    }
    return level;
}

enum class Direction { Read, Write };

// Puts a stage for the envelope's compression on the chain.
std::unique_ptr<DataTransform> AddCompression(Direction direction, const Envelope& envelope,
                                              std::unique_ptr<DataTransform> chain,
                                              MsgList* messages) {
    // A null chain passes through, so callers can hand over the result of the step before and need
    // to check only the final one.
    if (chain == nullptr || Find(envelope, kCompression) == nullptr) {
        return chain;
    }
    const std::optional<int> level = ParseCompression(TextOf(envelope, kCompression), messages);
    if (!level) {
        return nullptr;
    }
    return direction == Direction::Read
               ? DataTransform_CreateInflater(std::move(chain), messages)
               : DataTransform_CreateDeflater(*level, std::move(chain), messages);
}

// Nothing is to be cut off at the end of these: their writers may have died.
bool MayLackFooter(const Envelope& envelope) {
    const std::string_view type = TextOf(envelope, kContentType);
    return type == "zorvan.userworld.dump" || type == "zorvan.zulkernel.dump";
}

bool CheckKnown(const Envelope& envelope, MsgList* messages) {
    const bool known = Envelope_CheckMustUnderstand(envelope, {});
    if (!known) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.e.mustUnderstandFailure)Required attribute check failed!");
    }
    return known;
}

// When the write fails part-way the old header is put back.
bool OverwritePage(const FileIODescriptor& file, uint64_t at, std::span<const uint8_t> header,
                   MsgList* messages) {
    SecretBytes oldHeader(header.size());
    // Saved before anything is written; if this read fails the file is still untouched.
    if (FileIO_Pread(file, oldHeader.data(), oldHeader.size(), at) != FIO_SUCCESS) {
        return AppendIOError(messages);
    }
    const auto write = [&](const uint8_t* bytes) {
        // The sync is part of the success: a header that may not have reached the disk counts as
        // failed and is rolled back.
        return (FileIO_Pwrite(file, bytes, header.size(), at) == FIO_SUCCESS &&
                FileIO_Sync(file) == FIO_SUCCESS) ||
               AppendIOError(messages);
    };
    if (write(header.data())) {
        return true;
    }
    static_cast<void>(write(oldHeader.data()));
    return false;
}

bool ReplaceWithCopy(FileIODescriptor* file, uint64_t at, std::span<const uint8_t> header,
                     MsgList* messages) {
    FileIODescriptor copy;
    if (FileIO_AtomicTempFile(*file, &copy) != FIO_SUCCESS) {
        return AppendIOError(messages);
    }
    // The original is replaced last, after the copy has its data and the new header, so a failure
    // before that leaves it as it was.
    if (File_CopyFromFdToFd(*file, copy) &&
        FileIO_Pwrite(copy, header.data(), header.size(), at) == FIO_SUCCESS &&
        FileIO_AtomicUpdate(&copy, file)) {
        return true;
    }
    AppendIOError(messages);
    static_cast<void>(FileIO_CloseAndUnlink(&copy));
    return false;
}

// A process that dies can't tear a write of one page. It can tear that of a longer header, and then
// neither key would open the file: such a file is replaced whole.
bool ExchangeHeader(const std::string& path, int64_t offset, std::span<const uint8_t> header,
                    MsgList* messages) {
    FileIODescriptor file;
    if (FileIO_Open(&file, path, FIO_READ | FIO_WRITE, FIO_ACT_OPEN) != FIO_SUCCESS) {
        MsgList_Append(messages, "@&!*@*@(msg.e.cannotOpen)Cannot open envelope file '%s': %s",
                       path.c_str(), Err_LastErrnoString());
        return false;
    }
    const auto at = static_cast<uint64_t>(offset);
    // One page of 4096 bytes is overwritten, 8192 are not. Either way the new header must be as
    // long as the old one, since the data right after it stays where it is;
    // Envelope_RecryptInPlace checks that.
    return header.size() <= kAlignment ? OverwritePage(file, at, header, messages)
                                       : ReplaceWithCopy(&file, at, header, messages);
}

}  // namespace

// ---- Attributes ------------------------------------------------------------------------------

bool Envelope_AddAttribute(Envelope* envelope, std::string_view name, uint32_t type, uint32_t flags,
                           std::span<const uint8_t> value, MsgList* messages) {
    if (IsInternal(name)) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.e.invalidAttributeName)The attribute name '%s' is invalid.",
                       std::string(name).c_str());
        return false;
    }
    return Add(envelope, name, type, flags, value, messages);
}

const EnvelopeAttribute* Envelope_GetAttribute(const Envelope& envelope, std::string_view name,
                                               MsgList* messages) {
    const EnvelopeAttribute* attribute = IsInternal(name) ? nullptr : Find(envelope, name);
    if (attribute == nullptr) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.e.attributeNotFound)The attribute named '%s' was not found.",
                       std::string(name).c_str());
    }
    return attribute;
}

bool Envelope_RemoveAttribute(Envelope* envelope, std::string_view name, MsgList* messages) {
    if (Envelope_GetAttribute(*envelope, name, messages) == nullptr) {
        return false;
    }
    Remove(envelope, name);
    return true;
}

Envelope Envelope_Clone(const Envelope& envelope) {
    Envelope clone;
    // Leaves out the own key, so a clone of an encrypted envelope can't open the data until
    // decryption is established on it.
    std::ranges::copy_if(envelope.attributes, std::back_inserter(clone.attributes),
                         [](const auto& attribute) { return !IsInternal(attribute.name); });
    return clone;
}

bool Envelope_CheckMustUnderstand(const Envelope& envelope,
                                  std::span<const EnvelopeKnownAttribute> known) {
    return std::ranges::all_of(envelope.attributes, [known](const auto& attribute) {
        const auto matches = [&attribute](const EnvelopeKnownAttribute& row) {
            return row.type == attribute.type && StrUtil_EqualsNoCase(row.name, attribute.name);
        };
        return (attribute.flags & ENVELOPE_MAY_IGNORE) != 0 || IsInternal(attribute.name) ||
               std::ranges::any_of(kKnown, matches) || std::ranges::any_of(known, matches);
    });
}

// ---- Keys and compression --------------------------------------------------------------------

bool Envelope_EstablishEncryption(Envelope* envelope, EnvelopeWrap wrap, const KeyFob& fob,
                                  MsgList* messages) {
    // The key hash serves as the sign that encryption is set up, which is why it is added last
    // below.
    if (Find(*envelope, kKeyHash) != nullptr) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.e.encryptionEstablished)Encryption has already been "
                       "established.");
        return false;
    }
    SecretBytes hash;
    // The order matters: wrapping needs the cipher name, own key and IV of the lines before. A
    // failure leaves what was added so far, and a second try on the same envelope would then
    // stumble over the names that exist.
    return AddText(envelope, kCipherName, fob.cipherName, messages) &&
           AddBytes(envelope, kOwnKey, fob.key, messages) &&
           (!fob.keyInfo || AddText(envelope, kKeyInfo, *fob.keyInfo, messages)) &&
           AddNewIV(envelope, fob.cipherName, messages) &&
           (wrap == EnvelopeWrap::No || AddNewWrappedKey(envelope, messages)) &&
           HashKey(fob.cipherName, fob.key, &hash, messages) &&
           AddBytes(envelope, kKeyHash, hash, messages);
}

bool Envelope_EstablishDecryption(Envelope* envelope, const KeyFob& fob, MsgList* messages) {
    SecretBytes hash;
    if (!HashKey(fob.cipherName, fob.key, &hash, messages)) {
        return false;
    }
    // The hash covers the cipher name as well as the key, so the same key under another cipher is
    // refused too.
    const EnvelopeAttribute* stored = Find(*envelope, kKeyHash);
    if (stored != nullptr && !CryptoKeyedHash_Equal(stored->value, hash)) {
        return AppendCipherMismatch(messages);
    }
    // With no stored hash there is nothing to compare: this key and cipher become the envelope's
    // own. A cipher name that is already there makes AddText fail.
    if (stored == nullptr && (!AddText(envelope, kCipherName, fob.cipherName, messages) ||
                              !AddBytes(envelope, kKeyHash, hash, messages))) {
        return false;
    }
    if (Find(*envelope, kOwnKey) != nullptr) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.e.decryptionEstablished)Decryption has already been "
                       "established.");
        return false;
    }
    return AddBytes(envelope, kOwnKey, fob.key, messages);
}

bool Envelope_SetCompression(Envelope* envelope, int level, MsgList* messages) {
    if (level < -1 || level > 9) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.e.invalidGzipLevel)The specified gzip compression level (%d) "
                       "is invalid.",
                       level);
        return false;
    }
    const std::string method = CompressionText(level);
    if (Find(*envelope, kCompression) == nullptr) {
        return AddText(envelope, kCompression, method, messages);
    }
    const std::string established(TextOf(*envelope, kCompression));
    // Setting the same level again succeeds. The texts decide, so -1 and 6 differ.
    if (established != method) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.e.compressionMismatch)The specified compression method '%s' "
                       "differs from the established method '%s'.",
                       method.c_str(), established.c_str());
    }
    return established == method;
}

// ---- Files -----------------------------------------------------------------------------------

SecretBytes Envelope_Serialize(const Envelope& envelope) {
    // The empty head goes in first, so that AppendRecords aligns head and area together. Its
    // fields are filled in last, when the size is known.
    SecretBytes header(kHeadSize);
    AppendRecords(envelope, kAlignment, &header);
    memcpy(header.data(), kMagic, sizeof kMagic);
    StoreLittleEndian(&header[kAreaSizeOffset], static_cast<uint32_t>(header.size() - kHeadSize));
    StoreLittleEndian(&header[kVersionOffset], kNewestVersion);
    return header;
}

std::optional<Envelope> Envelope_ReadFromStream(FILE* stream, uint32_t* version,
                                                MsgList* messages) {
    // Stays 0 unless the head is recognised; for a file that is too new it holds the file's
    // version.
    if (version != nullptr) {
        *version = 0;
    }
    uint8_t head[kHeadSize];
    if (fread(head, 1, sizeof head, stream) != sizeof head ||
        memcmp(head, kMagic, sizeof kMagic) != 0) {
        AppendNotEnvelope(messages);
        return std::nullopt;
    }
    const auto stored = LoadLittleEndian<uint32_t>(&head[kVersionOffset]);
    if (version != nullptr) {
        *version = stored;
    }
    if (stored > kNewestVersion) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.e.tooNew)The envelope version (%u) is newer than this "
                       "implementation (%u) can support.",
                       stored, kNewestVersion);
        return std::nullopt;
    }
    const auto areaSize = LoadLittleEndian<uint32_t>(&head[kAreaSizeOffset]);
    if (areaSize > kMaxAreaSize || (kHeadSize + areaSize) % kAlignment != 0) {
        AppendNotEnvelope(messages);
        return std::nullopt;
    }
    SecretBytes area(areaSize);
    // Afterwards the stream stands at the first byte of the data. Envelope_OpenReader,
    // Envelope_RecryptFile and Envelope_RecryptInPlace build on that.
    if (fread(area.data(), 1, area.size(), stream) != area.size()) {
        AppendNotEnvelope(messages);
        return std::nullopt;
    }
    Envelope envelope;
    return ParseRecords(area, &envelope, messages) ? std::optional(std::move(envelope))
                                                   : std::nullopt;
}

std::optional<Envelope> Envelope_ReadFromPath(const std::string& path, int64_t offset,
                                              uint32_t* version, MsgList* messages) {
    const FileStream stream = DataTransform_OpenRawFile(path, offset, messages);
    return stream == nullptr ? std::nullopt
                             : Envelope_ReadFromStream(stream.get(), version, messages);
}

std::unique_ptr<DataTransform> Envelope_OpenWriter(const std::string& path, mode_t mode,
                                                   const Envelope& envelope, MsgList* messages) {
    const std::optional<Envelope> key = GetEffectiveKey(envelope, messages);
    if (!key) {
        return nullptr;
    }
    const bool encrypted = Find(*key, kCipherName) != nullptr;
    // Checked before the file is opened for writing, so a missing key leaves an existing file
    // alone.
    if (encrypted && (Find(*key, kKeyData) == nullptr || Find(*key, kIV) == nullptr)) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.e.encryptionRequired)Encryption is necessary but was not "
                       "specified.");
        return nullptr;
    }
    // The header is the prefix of the raw file and is fixed here; later changes to the envelope
    // don't reach the file.
    auto chain =
        DataTransform_CreateRawFileWriter(path, Envelope_Serialize(envelope), mode, messages);
    if (chain != nullptr && encrypted) {
        // Built from the file upwards. Data passes the deflater, the padder and the encryptor on
        // its way down; it has to be compressed first, as ciphertext hardly shrinks.
        chain = DataTransform_CreateEncryptor(TextOf(*key, kCipherName), ValueOf(*key, kKeyData),
                                              ValueOf(*key, kIV), std::move(chain), messages);
        chain = chain == nullptr ? nullptr
                                 : DataTransform_CreateBlockPadder(std::move(chain), messages);
    }
    return AddCompression(Direction::Write, envelope, std::move(chain), messages);
}

std::unique_ptr<DataTransform> Envelope_OpenReaderFromStream(FileStream stream,
                                                             const Envelope& envelope,
                                                             MsgList* messages) {
    const std::optional<Envelope> key = GetEffectiveKey(envelope, messages);
    if (!key) {
        return nullptr;
    }
    // The stream must stand right after the header, since the raw reader knows nothing of
    // envelopes and passes on what comes next.
    auto chain = DataTransform_CreateRawStreamReader(std::move(stream));
    if (Find(*key, kCipherName) != nullptr) {
        if (Find(*key, kKeyData) == nullptr || Find(*key, kIV) == nullptr) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.e.decryptionRequired)Decryption is necessary but was not "
                           "specified.");
            return nullptr;
        }
        // For the two dump types a file without its footer can still be read; for other content
        // its absence is an error, which is how a cut-off file shows.
        chain = DataTransform_CreateDecryptor(
            MayLackFooter(envelope) ? DataTransformFooter::Optional : DataTransformFooter::Required,
            TextOf(*key, kCipherName), ValueOf(*key, kKeyData), ValueOf(*key, kIV),
            std::move(chain), messages);
    }
    return AddCompression(Direction::Read, envelope, std::move(chain), messages);
}

std::unique_ptr<DataTransform> Envelope_OpenReader(const std::string& path, int64_t offset,
                                                   const Envelope& envelope, MsgList* messages) {
    // The header in the file may be longer than this envelope's: it has attributes more or less.
    FileStream stream = DataTransform_OpenRawFile(path, offset, messages);
    // Read only to move the stream past the header. The caller's envelope is used, as that is the
    // one with the key established.
    return stream == nullptr || !Envelope_ReadFromStream(stream.get(), nullptr, messages)
               ? nullptr
               : Envelope_OpenReaderFromStream(std::move(stream), envelope, messages);
}

// ---- Changing keys ---------------------------------------------------------------------------

std::optional<Envelope> Envelope_Recrypt(const KeyFob& oldFob, Envelope* envelope,
                                         const KeyFob& newFob, EnvelopeRecrypt depth,
                                         MsgList* messages) {
    if (Find(*envelope, kCipherName) == nullptr) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.e.cannotRecrypt)Envelope is not encrypted but a recrypt was "
                       "specified!");
        return std::nullopt;
    }
    // Changes the caller's envelope: the old key is added to it. Envelope_RecryptFile relies on
    // this when it opens the old data afterwards. An envelope with decryption already established
    // is refused.
    if (!Envelope_EstablishDecryption(envelope, oldFob, messages)) {
        return std::nullopt;
    }
    Envelope result = Envelope_Clone(*envelope);
    // These have to go, or Envelope_EstablishEncryption would meet names that exist. Compression,
    // content type and the rest are kept.
    for (const char* name : {kCipherName, kKeyInfo, kIV, kKeyHash, kWrappedKey, kWrappedKeyHash}) {
        Remove(&result, name);
    }
    const bool shallow = depth == EnvelopeRecrypt::Shallow;
    // Shallow without a wrapped key still needs the data rewritten, but gives the file a wrapped
    // key, so that the next shallow change only touches the header. Deep uses the new key for the
    // data itself and leaves no wrapped key.
    if (!shallow || !HasWrappedKey(*envelope)) {
        return Envelope_EstablishEncryption(&result, shallow ? EnvelopeWrap::Yes : EnvelopeWrap::No,
                                            newFob, messages)
                   ? std::optional(std::move(result))
                   : std::nullopt;
    }
    // From here the key of the data stays the same and only its wrapping changes: unwrapped with
    // the old key and IV, checked, then encrypted with the new ones.
    SecretBytes blob = Find(*envelope, kWrappedKey)->value;
    SecretBytes hash;
    const std::span<const uint8_t> storedHash = ValueOf(*envelope, kWrappedKeyHash);
    if (!Envelope_EstablishEncryption(&result, EnvelopeWrap::No, newFob, messages) ||
        !CryptBuffer(*envelope, CryptoDirection::Decrypt, blob, messages) ||
        !HashKey("", blob, &hash, messages)) {
        return std::nullopt;
    }
    // A damaged key would look sound under its new wrapping.
    if (!CryptoKeyedHash_Equal(hash, storedHash)) {
        AppendCipherMismatch(messages);
        return std::nullopt;
    }
    // The stored hash is carried over, as it is that of the plain blob, which has not changed.
    return CryptBuffer(result, CryptoDirection::Encrypt, blob, messages) &&
                   AddBytes(&result, kWrappedKey, blob, messages) &&
                   AddBytes(&result, kWrappedKeyHash, storedHash, messages)
               ? std::optional(std::move(result))
               : std::nullopt;
}

bool Envelope_RecryptFile(const std::string& source, int64_t offset, const KeyFob& oldFob,
                          const std::string& destination, const KeyFob& newFob,
                          EnvelopeRecrypt depth, std::unique_ptr<DataTransform>* reader,
                          std::unique_ptr<DataTransform>* writer, MsgList* messages) {
    reader->reset();
    writer->reset();
    FileStream stream = DataTransform_OpenRawFile(source, offset, messages);
    std::optional<Envelope> oldEnvelope =
        stream == nullptr ? std::nullopt : Envelope_ReadFromStream(stream.get(), nullptr, messages);
    if (!oldEnvelope || !CheckKnown(*oldEnvelope, messages)) {
        return false;
    }
    const std::optional<Envelope> newEnvelope =
        Envelope_Recrypt(oldFob, &*oldEnvelope, newFob, depth, messages);
    if (!newEnvelope) {
        return false;
    }
    // The same condition as in Envelope_Recrypt. The data key has not changed, so the encrypted
    // data is passed on as it is, from the stream that stands after the old header. Otherwise the
    // data is decrypted and encrypted again.
    if (depth == EnvelopeRecrypt::Shallow && HasWrappedKey(*oldEnvelope)) {
        *reader = DataTransform_CreateRawStreamReader(std::move(stream));
        *writer = DataTransform_CreateRawFileWriter(destination, Envelope_Serialize(*newEnvelope),
                                                    kRecryptedMode, messages);
    } else {
        *reader = Envelope_OpenReaderFromStream(std::move(stream), *oldEnvelope, messages);
        *writer = *reader == nullptr
                      ? nullptr
                      : Envelope_OpenWriter(destination, kRecryptedMode, *newEnvelope, messages);
    }
    if (*reader == nullptr || *writer == nullptr) {
        reader->reset();
        writer->reset();
        return false;
    }
    // Nothing has been copied yet: the caller moves the data from the reader to the writer.
    return true;
}

bool Envelope_RecryptInPlace(const std::string& path, int64_t offset, const KeyFob& oldFob,
                             const KeyFob& newFob, MsgList* messages) {
    const FileStream stream = DataTransform_OpenRawFile(path, offset, messages);
    std::optional<Envelope> oldEnvelope =
        stream == nullptr ? std::nullopt : Envelope_ReadFromStream(stream.get(), nullptr, messages);
    if (!oldEnvelope) {
        return false;
    }
    if (!HasWrappedKey(*oldEnvelope)) {
        MsgList_Append(messages, "@&!*@*@(msg.e.noWrappedKey)No wrapped key present!");
        return false;
    }
    if (!CheckKnown(*oldEnvelope, messages)) {
        return false;
    }
    const std::optional<Envelope> newEnvelope =
        Envelope_Recrypt(oldFob, &*oldEnvelope, newFob, EnvelopeRecrypt::Shallow, messages);
    if (!newEnvelope) {
        return false;
    }
    const SecretBytes newHeader = Envelope_Serialize(*newEnvelope);
    // After the read ftello gives the end of the old header. The data begins there and does not
    // move, so the new header must have the same size. Padding to 4096 absorbs small differences,
    // but a longer key info can take it from 4096 to 8192, which is refused.
    if (ftello(stream.get()) - offset != static_cast<int64_t>(newHeader.size())) {
        MsgList_Append(messages, "@&!*@*@(msg.e.cannotInPlace)Unable to recrypt in place.");
        return false;
    }
    return ExchangeHeader(path, offset, newHeader, messages);
}

bool Envelope_RecryptCoreDumps(const std::string& directory, const std::string& oldKeyInfo,
                               const std::string& newKeyInfo, MsgList* messages) {
    if (!File_IsFullPath(directory) || oldKeyInfo.empty() || newKeyInfo.empty()) {
        AppendInvalidArguments(messages);
        return false;
    }
    bool succeeded = true;
    for (const std::string& name :
         File_ListDirectory(directory).value_or(std::vector<std::string>())) {
        const bool isMonitorDump = name.starts_with("vmmcores") && name.ends_with(".ve");
        if (!isMonitorDump && name.find("-zdump") == std::string::npos) {
            continue;
        }
        const std::string path = File_PathJoin(directory, name);
        const int64_t offset = isMonitorDump ? 0 : kProcessDumpOffset;
        // No messages, as a file that isn't an envelope is simply passed over.
        const std::optional<Envelope> envelope =
            Envelope_ReadFromPath(path, offset, nullptr, nullptr);
        if (!envelope || TextOf(*envelope, kKeyInfo) != oldKeyInfo) {
            continue;
        }
        const std::unique_ptr<KeyFob> oldFob = KeyFob_Lookup(oldKeyInfo, messages);
        const std::unique_ptr<KeyFob> newFob =
            oldFob == nullptr ? nullptr : KeyFob_Lookup(newKeyInfo, messages);
        // Collected apart, so that the line that names the file comes ahead of its causes.
        MsgList errors;
        if (newFob == nullptr ||
            !Envelope_RecryptInPlace(path, offset, *oldFob, *newFob, &errors)) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.e.problematicFile)Recrypting of file '%s' failed.",
                           path.c_str());
            MsgList_AppendList(messages, std::move(errors));
            // One file that fails does not stop the others; it only turns the result to false.
            succeeded = false;
        }
    }
    return succeeded;
}

std::optional<std::string> Envelope_GetRingFQIDLocator(const KeySafeUserRing* ring,
                                                       MsgList* messages) {
    if (ring == nullptr || ring->entries.empty()) {
        AppendInvalidArguments(messages);
        return std::nullopt;
    }
    std::optional<std::string> found;
    // The search goes on to the end, so of several locators of this type the last is returned, and
    // one that can't be exported ends it with nothing. With none of them the result is empty
    // without a message.
    for (const KeySafeUserRing::Entry& entry : ring->entries) {
        if (KeyLocator_GetType(entry.locator) != KeyLocatorType::FQID) {
            continue;
        }
        SecretText text;
        const KeyLocatorError error = KeyLocator_Export(entry.locator, &text);
        if (error != KeyLocatorError::Success) {
            MsgList_Append(messages,
                           "@&!*@*@(msg.e.keyLocatorExportFail)KeyLocator_Export failed: %s",
                           KeyLocator_Err2String(error));
            return std::nullopt;
        }
        found = std::string(text);
    }
    return found;
}
