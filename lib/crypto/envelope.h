// Envelopes: files that say in front how their data is compressed and encrypted.
//
// An envelope is a list of named attributes, which are before a stream of data. The data's key
// can be in the header too, wrapped with the envelope's own key: a new key then only needs a new
// header. Encrypted core dumps are such files.
//
//     Envelope envelope;
//     const bool isReady =
//         Envelope_SetCompression(&envelope, -1, messages) &&
//         Envelope_EstablishEncryption(&envelope, EnvelopeWrap::Yes, fob, messages);
//     auto writer = isReady ? Envelope_OpenWriter(path, 0600, envelope, messages) : nullptr;
//     ... DataTransform_Write(writer.get(), ...) ...
//
//     std::optional<Envelope> read = Envelope_ReadFromPath(path, 0, nullptr, messages);
//     auto reader = read && Envelope_EstablishDecryption(&*read, fob, messages)
//                       ? Envelope_OpenReader(path, 0, *read, messages)
//                       : nullptr;
//
// The file from the envelope's offset on; integers are little-endian:
//
//     offset    length
//     0         504     "DataTransformEnvelope", zeros
//     504       4       A: length of the attributes; 512 + A is a multiple of 4096, A at most 1 MiB
//     508       4       version: 1
//     512       A       attribute records, then zeros, at least 4
//     512 + A           the data, see lib/crypto/dataTransform.h
//
//     record    length
//     0         1       type, never 0
//     1         1       flags
//     2         2       zero
//     4                 name and its NUL
//               8       binary values only: their length
//                       value; of a text with its NUL
//
// Calls that fail tell `messages` (may be null) why. An envelope is a value: copies are
// independent, and wipe their keys when they go. It belongs to one thread at a time.
//
// For programs that read and write such files. This program doesn't link it.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/crypto/dataTransform.h"
#include "lib/crypto/keyFob.h"
#include "lib/misc/secret.h"

struct KeySafeUserRing;
struct MsgList;

// Stored. Types 1 to 10 are numbers of 1, 2, 4, 8, 1, 2, 4, 8, 4 and 8 bytes.
enum EnvelopeAttrType : uint32_t {
    ENVELOPE_ATTR_TEXT = 11,    // UTF-8, with its NUL
    ENVELOPE_ATTR_BINARY = 12,  // of any length
};

// Readers that don't know the attribute may read the data all the same.
constexpr uint32_t ENVELOPE_MAY_IGNORE = 1;

struct EnvelopeAttribute {
    std::string name;  // unique; case doesn't matter
    uint32_t type;     // EnvelopeAttrType
    uint32_t flags;    // the low 8 bits are stored
    SecretBytes value;
};

// Attributes whose names begin with "_" are this module's own and never stored.
struct Envelope {
    std::vector<EnvelopeAttribute> attributes;
};

// ---- Attributes ------------------------------------------------------------------------------

[[nodiscard]] bool Envelope_AddAttribute(Envelope* envelope, std::string_view name, uint32_t type,
                                         uint32_t flags, std::span<const uint8_t> value,
                                         MsgList* messages);
// The envelope's own; null when there is none.
const EnvelopeAttribute* Envelope_GetAttribute(const Envelope& envelope, std::string_view name,
                                               MsgList* messages);
// The last attribute takes its place.
[[nodiscard]] bool Envelope_RemoveAttribute(Envelope* envelope, std::string_view name,
                                            MsgList* messages);
// Without the module's own attributes, and with them the key.
Envelope Envelope_Clone(const Envelope& envelope);

struct EnvelopeKnownAttribute {
    std::string_view name;
    uint32_t type;
};
// Whether every attribute that may not be ignored is known, here or to the caller.
[[nodiscard]] bool Envelope_CheckMustUnderstand(const Envelope& envelope,
                                                std::span<const EnvelopeKnownAttribute> known);

// ---- Keys and compression --------------------------------------------------------------------

// Yes: the data gets a key of its own, wrapped into the header.
enum class EnvelopeWrap { No, Yes };
// Before the envelope is written. After a failure it is of no use.
[[nodiscard]] bool Envelope_EstablishEncryption(Envelope* envelope, EnvelopeWrap wrap,
                                                const KeyFob& fob, MsgList* messages);
// Before the data is read: the key is the one that the envelope was written with.
[[nodiscard]] bool Envelope_EstablishDecryption(Envelope* envelope, const KeyFob& fob,
                                                MsgList* messages);
// A zlib level: -1 to 9.
[[nodiscard]] bool Envelope_SetCompression(Envelope* envelope, int level, MsgList* messages);

// ---- Files -----------------------------------------------------------------------------------

// The header.
SecretBytes Envelope_Serialize(const Envelope& envelope);
// Empty when it isn't an envelope that this version can read. `version` may be null. The stream is
// left behind the header. The path "-" is standard input.
std::optional<Envelope> Envelope_ReadFromStream(FILE* stream, uint32_t* version, MsgList* messages);
std::optional<Envelope> Envelope_ReadFromPath(const std::string& path, int64_t offset,
                                              uint32_t* version, MsgList* messages);

// Chains for the data; null on failure. A file is read with the envelope that was read from it.
std::unique_ptr<DataTransform> Envelope_OpenWriter(const std::string& path, mode_t mode,
                                                   const Envelope& envelope, MsgList* messages);
std::unique_ptr<DataTransform> Envelope_OpenReader(const std::string& path, int64_t offset,
                                                   const Envelope& envelope, MsgList* messages);
std::unique_ptr<DataTransform> Envelope_OpenReaderFromStream(FileStream stream,
                                                             const Envelope& envelope,
                                                             MsgList* messages);

// ---- Changing keys ---------------------------------------------------------------------------

// Shallow: only the wrapped key gets a new wrapping; the data stays.
enum class EnvelopeRecrypt { Deep, Shallow };

// The envelope for the new key. `envelope` gets the old key.
std::optional<Envelope> Envelope_Recrypt(const KeyFob& oldFob, Envelope* envelope,
                                         const KeyFob& newFob, EnvelopeRecrypt depth,
                                         MsgList* messages);
// Opens both files; the caller moves the data and ends the writer.
[[nodiscard]] bool Envelope_RecryptFile(const std::string& source, int64_t offset,
                                        const KeyFob& oldFob, const std::string& destination,
                                        const KeyFob& newFob, EnvelopeRecrypt depth,
                                        std::unique_ptr<DataTransform>* reader,
                                        std::unique_ptr<DataTransform>* writer, MsgList* messages);
// Replaces the header of a file whose data key is wrapped. On failure the old one stays.
[[nodiscard]] bool Envelope_RecryptInPlace(const std::string& path, int64_t offset,
                                           const KeyFob& oldFob, const KeyFob& newFob,
                                           MsgList* messages);
// The same for the core dumps in a directory that were written with the key that `oldKeyInfo`
// names. Goes on after failures.
[[nodiscard]] bool Envelope_RecryptCoreDumps(const std::string& directory,
                                             const std::string& oldKeyInfo,
                                             const std::string& newKeyInfo, MsgList* messages);
// The text that names the ring's key on a key server. Empty when it has none.
std::optional<std::string> Envelope_GetRingFQIDLocator(const KeySafeUserRing* ring,
                                                       MsgList* messages);
