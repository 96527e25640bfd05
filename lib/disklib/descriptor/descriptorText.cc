// Reading and composing the text of a descriptor.
#include "lib/disklib/descriptor/descriptorText.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <initializer_list>
#include <iterator>
#include <set>

#include "lib/disklib/extent.h"
#include "lib/log/log.h"
#include "lib/objlib/objLib.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"
#include "lib/unicode/unicodeConvert.h"

namespace {

// Each version keeps out the programs that would damage such a disk.
enum Version : int32_t {
    // Reading takes every number from 1 to kVersionNewest, so 5 passes too, though ChooseVersion
    // never gives it.
    kVersionPlain = 1,
    kVersionEncrypted = 2,
    kVersionTracked = 3,
    kVersionObjects = 4,
    kVersionSectorSizes = 6,
    // The limit of the "version" reader. A higher version that ChooseVersion may give has to move
    // this as well, or the text would be refused when it is read back.
    kVersionNewest = kVersionSectorSizes,
};

constexpr std::string_view kBlanks = " \t";
// The length is spelled out because the literal holds a NUL. Without it the view would stop after
// the LF, and FitsOnALine would let through a NUL, which ends the whole text for the reader.
constexpr std::string_view kLineBreakers("\r\n\0", 3);
constexpr std::string_view kDatabasePrefix = "ddb.";
constexpr char kCreateTypeKey[] = "createType";
constexpr char kOldParentKey[] = "parentFileName";  // behind kDatabasePrefix

// By DescriptorAccess.
constexpr const char* kAccessWords[] = {"XXX", "RDONLY", "RW", "NOACCESS"};

// Several words may share a kind, as V2I, TIB and SPF do. Reading keeps the kind alone, so the
// word that stood in the line is not kept.
struct KindWord {
    const char* word;
    DescriptorExtentKind kind;
};
// The words that are read. The first of a kind is the one that is written.
constexpr KindWord kKindWords[] = {
    {"SPARSE", EXTENT_SPARSE},
    {"FLAT", EXTENT_FLAT},
    {"ZERO", EXTENT_ZERO},
    {"KLFS", EXTENT_KLFS},
    {"VPCSPARSE", EXTENT_VPCSPARSE},
    {"VHDX", EXTENT_VHDX},
    {"VPCFLAT", EXTENT_VPCFLAT},
    {"LEGACYKLFS", EXTENT_LEGACYKLFS},
    {"KLFSSPARSE", EXTENT_KLFSSPARSE},
    {"KLFSRDM", EXTENT_KLFSRDM},
    {"KLFSRAW", EXTENT_KLFSRAW},
    {"LEGACYKLFSSPARSE", EXTENT_LEGACYKLFSSPARSE},
    {"LEGACYKLFSRDM", EXTENT_LEGACYKLFSRDM},
    {"PARALLELSSPARSE", EXTENT_PARALLELSSPARSE},
    {"V2I", EXTENT_THIRDPARTY},
    {"TIB", EXTENT_THIRDPARTY},
    {"SPF", EXTENT_THIRDPARTY},
    {"SESPARSE", EXTENT_SESPARSE},
    {"ZELKSPARSE", EXTENT_ZELKSPARSE},
};

// For a blank or empty text the search gives npos, and substr throws on a start beyond the end.
// The minimum turns that into the text's size, so the result is empty.
std::string_view TrimFront(std::string_view text) {
    return text.substr(std::min(text.find_first_not_of(kBlanks), text.size()));
}

// For a blank or empty text npos + 1 wraps to 0, which gives an empty result. For "ab  " the last
// other character is at 1, so two characters stay.
std::string_view TrimBack(std::string_view text) {
    return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

// A '#' counts in the first column only. Behind a blank it is ordinary text, and the line must
// then parse as an extent or as a key with a value.
bool SaysNothing(std::string_view line) { return line.starts_with('#') || TrimFront(line).empty(); }

bool IsOneOf(std::string_view name, std::initializer_list<const char*> names) {
    return std::ranges::any_of(
        names, [&](const char* other) { return StrUtil_EqualsNoCase(name, other); });
}

// The name comes without its "ddb." prefix. ReadLine and DescriptorIsStorableEntry both ask here,
// so an entry that would be refused on reading is not written either.
bool IsUnsupportedEntry(std::string_view name) {
    return IsOneOf(name, {DDB_IOFILTERS, DDB_IOFILTERS_COPY, DDB_SIDECARS});
}

// The texts that name files, with what the log calls them.
struct FileName {
    // Points into the DescriptorContents it was made from, so that the text can be converted in
    // place. Adding or removing extents may leave it dangling.
    std::string* text;
    const char* what;
};
// DecodeFileNames and SettleEncoding both walk this list, so a new field that names a file needs
// only an entry here to be converted and checked. For an extent the text is all that follows the
// kind word, not the bare name.
std::vector<FileName> FileNamesOf(DescriptorContents* contents) {
    std::vector<FileName> names = {{&contents->parentFileNameHint, "parentFileNameHint"},
                                   {&contents->changeTrackPath, "change track path"}};
    for (DescriptorExtent& extent : contents->extents) {
        names.push_back({&extent.text, "extentLine"});
    }
    return names;
}

// ---- Reading ---------------------------------------------------------------------------------

struct Refusal {
    const char* reason = nullptr;  // null: accepted
    // Counts only beside a reason. The "encoding" reader fills it in even when it accepts the
    // value.
    DiskLibError error = DISKLIB_INVALIDDISK;
};

constexpr Refusal kWrongFormat = {"Wrong line format."};

struct Reader {
    DescriptorContents* contents;
    std::set<const char*> seen;  // the keys that may come once, by their complaints
    // Set by ReadLine when a key of the header is found in its old place in the database.
    bool outdated = false;
};

// Cuts off the front field and the blanks behind it: "8  FLAT x" gives "8" and leaves "FLAT x".
// The text must not start with a blank, or the field is empty. When no blank is left the whole
// text is the field, and later calls give empty fields.
std::string_view TakeField(std::string_view* rest) {
    const std::string_view field = rest->substr(0, rest->find_first_of(kBlanks));
    *rest = TrimFront(rest->substr(field.size()));
    return field;
}

// Gives nothing, rather than a refusal, for a line of another shape, since ReadLine tries each
// line here first. `RW 2048 FLAT "a-flat.vuvu" 0` becomes read-write access, 2048 sectors, the
// kind EXTENT_FLAT and the text `"a-flat.vuvu" 0`.
std::optional<DescriptorExtent> ParseExtentLine(std::string_view line) {
    std::string_view rest = TrimFront(line);
    const std::string_view accessWord = TakeField(&rest);
    // Copied to a string because sscanf needs a NUL at the end, which a view into the line doesn't
    // have.
    const std::string sizeField(TakeField(&rest));
    const std::string_view kindWord = TakeField(&rest);

    // The search starts at RDONLY, so the placeholder word before it is not accepted. The position
    // found is itself the DescriptorAccess value, which ties the order of kAccessWords to that
    // enum.
    const auto* access =
        std::find_if(kAccessWords + ACCESS_RDONLY, std::end(kAccessWords),
                     [&](const char* word) { return StrUtil_EqualsNoCase(word, accessWord); });
    const auto* kind = std::ranges::find_if(kKindWords, [&](const KindWord& known) {
        return StrUtil_EqualsNoCase(known.word, kindWord);
    });
    uint64_t size;
    if (access == std::end(kAccessWords) || kind == std::end(kKindWords) ||
        sscanf(sizeField.c_str(), "%lu", &size) != 1) {
        return std::nullopt;
    }
    return DescriptorExtent{kind->kind, static_cast<DescriptorAccess>(access - kAccessWords), size,
                            std::string(rest)};
}

// A quoted value reaches to the last quote of the same sort, so `"a "b".vuvu"` gives `a "b".vuvu`,
// and what follows that quote is dropped. Blanks at the end go even from inside the quotes, while
// those at the front of a quoted value stay.
std::optional<std::string_view> Unquote(std::string_view value) {
    value = TrimFront(value);
    if (value.starts_with('"') || value.starts_with('\'')) {
        const size_t end = value.rfind(value.front());
        // The opening quote was found again, so the value is never closed. An empty value, `""`,
        // has its last quote at 1 and passes.
        if (end == 0) {
            return std::nullopt;
        }
        value = value.substr(1, end - 1);
    }
    return TrimBack(value);
}

// Reads at most eight hex digits. With a null complaint nothing is refused, and a value without
// digits leaves the number as it was.
Refusal ReadHex(const std::string& value, uint32_t* number, const char* complaint) {
    return {sscanf(value.c_str(), "%08x", number) == 1 ? nullptr : complaint};
}

struct HeaderKey {
    const char* name;
    // Also the key's identity in Reader::seen, which compares addresses. Two keys must therefore
    // not share a complaint, or one would count as a repetition of the other.
    const char* whenRepeated;  // null: the last one counts
    Refusal (*read)(const std::string& value, DescriptorContents* contents);
};
// The target of the old "ddb.parentFileName" too. Both spellings fill one field, and a text that
// has both is refused as having multiple parents.
constexpr char kParentKey[] = "parentFileNameHint";
constexpr HeaderKey kHeaderKeys[] = {
    {"version", "Multiple descriptor versions specified.",
     [](const std::string& value, DescriptorContents* contents) -> Refusal {
         // Kept as a long until the range is checked. Text without a number gives 0 and fails the
         // test for a positive version, and a number too large for a long is clamped to the
         // largest one and so counts as too new.
         const long version = strtol(value.c_str(), nullptr, 10);
         if (version > kVersionNewest) {
             return {"Descriptor version too new.", DISKLIB_UNSUPPORTEDDISKVERSION};
         }
         contents->version = static_cast<int32_t>(version);
         return {version > 0 ? nullptr : "Invalid version string."};
     }},
    {"CID", "Multiple CIDs specified.",
     [](const std::string& value, DescriptorContents* contents) {
         return ReadHex(value, &contents->cid, "CID invalid");
     }},
    {"parentCID", "Multiple parentCIDs specified.",
     [](const std::string& value, DescriptorContents* contents) {
         return ReadHex(value, &contents->parentCID, "parent CID invalid");
     }},
    {kCreateTypeKey, "Multiple create types specified.",
     [](const std::string& value, DescriptorContents* contents) -> Refusal {
         contents->createType = DiskLib_CreateTypeFromName(value);
         return {contents->createType == DISKLIB_TYPE_INVALID ? "Invalid create type." : nullptr};
     }},
    {kParentKey, "Multiple parents specified.",
     [](const std::string& value, DescriptorContents* contents) -> Refusal {
         contents->parentFileNameHint = value;
         return {};
     }},
    {"keyID", "Multiple key IDs specified.",
     [](const std::string& value, DescriptorContents* contents) {
         // A key ID that can't be read is not refused. It leaves 0, which DescriptorComposeNormal
         // takes as having no key ID.
         return ReadHex(value, &contents->keyId, nullptr);
     }},
    {"encryptionKeys", "Multiple encryption keys specified.",
     [](const std::string& value, DescriptorContents* contents) -> Refusal {
         // The key safe is put in place before the import, so it is present even when the import
         // fails. The refusal then carries the error of the import instead of the general one.
         const DiskLibError error =
             DiskLib_MakeErrorFromKeySafe(KeySafe_Import(value, &contents->dataKeySafe.emplace()));
         return {DiskLib_Failed(error) ? "Error parsing encryption keys." : nullptr, error};
     }},
    {"changeTrackPath", nullptr,
     [](const std::string& value, DescriptorContents* contents) -> Refusal {
         contents->changeTrackPath = value;
         return {};
     }},
    {"encoding", nullptr,
     [](const std::string& value, DescriptorContents* contents) -> Refusal {
         contents->encoding = UnicodeIANALookup(value);
         // Makes this tag win over the one in the database, wherever the two lines stand, and
         // tells the composer to write the tag back to the header.
         contents->encodingInHeader = true;
         return {Unicode_EncodingInRange(contents->encoding)
                     ? nullptr
                     : "Invalid encoding tag value in descriptor file.",
                 DISKLIB_ENCODING};
     }},
};

// A key that isn't in the table is logged and accepted, but nothing of it is stored, so the next
// write leaves it out.
Refusal ReadHeaderKey(Reader* reader, const std::string& key, const std::string& value) {
    for (const HeaderKey& known : kHeaderKeys) {
        if (StrUtil_EqualsNoCase(key, known.name)) {
            // Tested before the value is read, so a second line is refused even when it repeats
            // the first one exactly.
            if (known.whenRepeated != nullptr && !reader->seen.insert(known.whenRepeated).second) {
                return {known.whenRepeated};
            }
            return known.read(value, reader->contents);
        }
    }
    Log("DISKLIB-DSCPTR: Unrecognized ddb entry. ID='%s' Val='%s'\n", key.c_str(), value.c_str());
    return {};
}

// An extent line is tried before the search for '=', because a file name may hold one: `RW 8 FLAT
// "a=b"` must not be split into a key and a value.
Refusal ReadLine(Reader* reader, std::string_view line) {
    if (SaysNothing(line)) {
        return {};
    }
    if (std::optional<DescriptorExtent> extent = ParseExtentLine(line)) {
        reader->contents->extents.push_back(std::move(*extent));
        return {};
    }
    // The first '=' ends the key, and later ones belong to the value. Names with a '=' are
    // therefore kept out by DescriptorIsStorableEntry.
    const size_t equals = line.find('=');
    const std::optional<std::string_view> unquoted =
        equals == line.npos ? std::nullopt : Unquote(line.substr(equals + 1));
    if (!unquoted) {
        return kWrongFormat;
    }
    const std::string key(TrimBack(TrimFront(line.substr(0, equals))));
    const std::string value(*unquoted);
    if (!StrUtil_StartsWithNoCase(key, kDatabasePrefix)) {
        return ReadHeaderKey(reader, key, value);
    }
    const std::string name = key.substr(kDatabasePrefix.size());
    if (IsOneOf(name, {kCreateTypeKey, kOldParentKey})) {
        // The value goes to the header's field and not into the database, so the next write has it
        // in its new place only.
        reader->outdated = true;
        return ReadHeaderKey(
            reader, StrUtil_EqualsNoCase(name, kOldParentKey) ? kParentKey : kCreateTypeKey, value);
    }
    if (IsUnsupportedEntry(name)) {
        Log("DISKLIB-DSCPTR: Unsupported ddb entry. ID='%s' Val='%s'\n", key.c_str(),
            value.c_str());
        return {"Unsupported ddb entry."};
    }
    // Stored without the prefix, which DescriptorComposeNormal puts back.
    reader->contents->db.Set(name, value);
    return {};
}

// Runs once all lines are read, since the encoding may be named after the file names. Until then
// those hold the raw bytes of the descriptor, and afterwards UTF-8.
DiskLibError DecodeFileNames(DescriptorContents* contents) {
    if (!contents->encodingInHeader) {
        const std::optional<std::string> name = contents->db.Get(DDB_ENCODING);
        // A text without any tag is taken to be in the encoding of the running system.
        contents->encoding = name ? UnicodeIANALookup(*name) : Unicode_GetCurrentEncoding();
        if (!Unicode_EncodingInRange(contents->encoding)) {
            Log(name ? "DISKLIB-DSCPTR: %s : Invalid encoding tag in DDB.\n"
                     : "DISKLIB-DSCPTR: %s : Current system encoding not supported.\n",
                "DescriptorReadHandleEncoding");
            return DISKLIB_ENCODING;
        }
        // Records the encoding that was used, so that the next write names it and a system with
        // another encoding reads the same names.
        contents->db.Set(DDB_ENCODING, Unicode_EncodingEnumToName(contents->encoding));
    }
    for (const auto& [text, what] : FileNamesOf(contents)) {
        if (!Unicode_IsBufferValid(text->data(), std::ssize(*text), contents->encoding)) {
            Log("DISKLIB-DSCPTR: Failed to read descriptor: Invalid %s '%s' for encoding %s.\n",
                what, text->c_str(), Unicode_EncodingEnumToName(contents->encoding));
            return DISKLIB_ENCODING;
        }
        *text = Unicode_AllocWithLength(text->data(), std::ssize(*text), contents->encoding);
    }
    return DISKLIB_SUCCESS;
}

// ---- Composing -------------------------------------------------------------------------------

bool FitsOnALine(std::string_view text) { return text.find_first_of(kLineBreakers) == text.npos; }

// The descriptor turns to UTF-8 when its encoding can't say one of the names.
DiskLibError SettleEncoding(DescriptorContents* contents) {
    // A switch to UTF-8 on the way needs no second pass. The names before it have already been
    // found to be valid UTF-8 without line breakers, which is all that the new encoding asks of
    // them.
    for (const auto& [text, what] : FileNamesOf(contents)) {
        if (!UTF8Validator_IsValid(*text)) {
            Log("DISKLIB-DSCPTR: Failed to write descriptor: Invalid %s '%s' for encoding %s.\n",
                what, text->c_str(), Unicode_EncodingEnumToName(contents->encoding));
            return DISKLIB_ENCODING;
        }
        if (!FitsOnALine(*text)) {
            return DISKLIB_INVAL;
        }
        const std::optional<std::string> bytes = Unicode_GetAllocBytes(*text, contents->encoding);
        // The encoded bytes are tested as well as the text, because an encoding with wide units
        // can produce a NUL, CR or LF byte from an ordinary character.
        if (!bytes || !FitsOnALine(*bytes)) {
            Log("DISKLIB-DSCPTR: Upgrading encoding to utf-8 for string '%s'.\n", text->c_str());
            Log("DISKLIB-DSCPTR: Upgraded disk encoding to utf-8.\n");
            contents->encoding = UnicodeEncoding::Utf8;
        }
    }
    // The tag goes back to where it was read. Contents that were not read from a text have it in
    // the database.
    if (!contents->encodingInHeader) {
        contents->db.Set(DDB_ENCODING, Unicode_EncodingEnumToName(contents->encoding));
    }
    return DISKLIB_SUCCESS;
}

// Asks for the highest version first, so the first need that is met decides. A link with a sector
// size entry and a change track path gets 6, and an encrypted one with a change track path gets 3.
int32_t ChooseVersion(const DescriptorContents& contents, DescriptorProtection protection) {
    // The presence of an entry is enough, whatever its value.
    if (contents.db.Get(DDB_LOGICAL_SECTOR_SIZE) || contents.db.Get(DDB_PHYSICAL_SECTOR_SIZE)) {
        return kVersionSectorSizes;
    }
    const auto isObject = [](const DescriptorExtent& extent) {
        return !ObjLib_IsFilePath(DescriptorExtractExtentName(extent.text).value_or(""));
    };
    // A link that has version 4 keeps it unless it needs 6. The other versions are worked out
    // anew, so 3 falls back to 1 or 2 once the change track path is gone.
    if (contents.version == kVersionObjects || std::ranges::any_of(contents.extents, isObject)) {
        return kVersionObjects;
    }
    if (!contents.changeTrackPath.empty()) {
        return kVersionTracked;
    }
    return protection == DescriptorProtection::Encrypted ? kVersionEncrypted : kVersionPlain;
}

// A device map follows the size of its device.
std::string CylindersToWrite(const DescriptorContents& contents, const std::string& stored) {
    // Needs at least one extent. The reader refuses a text without any, and contents built by hand
    // must keep to the same when they have a cylinders entry.
    if (contents.extents.front().kind != EXTENT_KLFSRDM) {
        return stored;
    }
    const auto heads = static_cast<uint32_t>(contents.db.GetNumber(DDB_GEOMETRY.heads));
    const auto sectors = static_cast<uint32_t>(contents.db.GetNumber(DDB_GEOMETRY.sectors));
    // GetNumber gives 0 for an entry that is missing or isn't a number, so this covers those cases
    // as well as a stored 0, and keeps the division below from dividing by zero.
    if (heads == 0 || sectors == 0) {
        Log("DISKLIB-DSCPTR: %s: could not recompute geometry for RDM: heads (%d), sectors (%d).\n",
            "DescriptorComposeNormal", heads, sectors);
        return stored;
    }
    constexpr uint64_t kMostCountedCylinders = 0x7FFFFFF;
    // With 2097152 sectors, 16 heads and 63 sectors per track this gives 131072 / 63, rounded down
    // to 2080.
    const uint64_t cylinders = contents.extents.front().size / heads / sectors;
    // A device smaller than one cylinder keeps the stored value. Counts above the limit are all
    // written as 2147483647.
    return cylinders == 0
               ? stored
               : std::to_string(cylinders > kMostCountedCylinders ? INT32_MAX : cylinders);
}

}  // namespace

// The copy is complete before the old database is let go, so assigning an object to itself works.
// Values pass through "%s", since a percent sign in one would otherwise be read as a format.
DescriptorDB& DescriptorDB::operator=(const DescriptorDB& other) {
    std::unique_ptr<DDB> copy = DDB_Create();
    for (const std::string& name : other.Names()) {
        DDB_Set(copy.get(), name, "%s", other.GetText(name).c_str());
    }
    db_ = std::move(copy);
    return *this;
}

uint64_t DescriptorDB::GetNumber(std::string_view name) const {
    uint64_t value = 0;
    return DDB_GetUint64(db_.get(), name, &value) ? value : 0;
}

uint32_t DescriptorDB::GetHex(std::string_view name) const {
    uint32_t value = 0;
    // The result can be ignored: without digits the value stays 0, which is the answer for a
    // missing entry too.
    ReadHex(GetText(name), &value, nullptr);
    return value;
}

void DescriptorDB::SetGeometry(const DiskLibGeometryNames& names, const DiskGeometry& geometry) {
    SetNumber(names.cylinders, geometry.cylinders);
    SetNumber(names.heads, geometry.heads);
    SetNumber(names.sectors, geometry.sectors);
}

// The lines are views into the text and live no longer than it does. Each round takes off at least
// one byte, since an empty line means that a CR or LF is next, so the loop ends.
std::vector<std::string_view> DescriptorSplitLines(std::string_view text) {
    text = text.substr(0, text.find('\0'));
    std::vector<std::string_view> lines;
    while (!text.empty()) {
        // A line of 20000 bytes comes out as pieces of 8192, 8192 and 3616, and each is then read
        // as a line of its own.
        const std::string_view piece = text.substr(0, DESCRIPTOR_MAX_LINE);
        lines.push_back(piece.substr(0, piece.find_first_of("\r\n")));
        text.remove_prefix(lines.back().size());
        // A CR and the LF after it go together, so CR LF ends one line and doesn't add an empty
        // one.
        if (text.starts_with('\r')) {
            text.remove_prefix(1);
        }
        if (text.starts_with('\n')) {
            text.remove_prefix(1);
        }
    }
    return lines;
}

bool DescriptorIsText(std::string_view text) {
    const std::vector<std::string_view> lines = DescriptorSplitLines(text);
    const auto first = std::ranges::find_if_not(lines, SaysNothing);
    int version;
    // Stricter than ReadLine: the key must be in lower case, at the start of the line and directly
    // before the '='. Any number will do, since the range is checked when the descriptor is read.
    return first != lines.end() && sscanf(std::string(*first).c_str(), "version=%d", &version) == 1;
}

// Clears the contents, reads line by line until the first refusal, and converts the file names
// last. After a failure the contents hold only what had been read by then, and a refused text
// leaves `outdated` unset.
DiskLibError DescriptorReadHandleEncoding(std::string_view text, DescriptorPlace place,
                                          DescriptorContents* contents, bool* outdated) {
    *contents = {};
    Reader reader = {contents};
    Refusal refusal;
    for (const std::string_view line : DescriptorSplitLines(text)) {
        refusal = ReadLine(&reader, line);
        if (refusal.reason != nullptr) {
            break;
        }
    }
    if (refusal.reason == nullptr && contents->extents.empty()) {
        refusal = {"Descriptor file contains no extents."};
    }
    if (refusal.reason != nullptr) {
        Log("DISKLIB-DSCPTR: Failed to parse %sdescriptor file in normal mode: %s\n",
            place == DescriptorPlace::Embedded ? "embedded " : "", refusal.reason);
        return refusal.error;
    }
    *outdated = reader.outdated;
    return DecodeFileNames(contents);
}

// The encoding is settled first because every name is written in it. The result stays empty unless
// the whole text is accepted, but the version and encoding in the contents may have changed even
// when an error is returned.
DiskLibError DescriptorComposeNormal(DescriptorContents* contents, DescriptorProtection protection,
                                     std::string* result) {
    result->clear();
    const DiskLibError error = SettleEncoding(contents);
    if (DiskLib_Failed(error)) {
        return error;
    }
    // The reader drops blanks at the end of a value, which would name another file.
    for (const std::string& name : {contents->parentFileNameHint, contents->changeTrackPath}) {
        if (TrimBack(name) != name) {
            return DISKLIB_INVAL;
        }
    }
    const auto encoded = [&](const std::string& name) {
        // There is always a value here: SettleEncoding has tried each of these names and gone over
        // to UTF-8 if one could not be encoded.
        return *Unicode_GetAllocBytes(name, contents->encoding);
    };
    contents->version = ChooseVersion(*contents, protection);

    std::string text =
        Str_AsprintfOrPanic("# Disk DescriptorFile\nversion=%d\n", contents->version);
    if (contents->encodingInHeader) {
        text += Str_AsprintfOrPanic("encoding=\"%s\"\n",
                                    Unicode_EncodingEnumToName(contents->encoding));
    }
    text += Str_AsprintfOrPanic("CID=%08x\nparentCID=%08x\ncreateType=\"%s\"\n", contents->cid,
                                contents->parentCID, DiskLib_CreateTypeName(contents->createType));
    if (contents->keyId != 0) {
        text += Str_AsprintfOrPanic("keyID=%08x\n", contents->keyId);
    }
    if (contents->dataKeySafe) {
        SecretText safe;
        const KeySafeError safeError = KeySafe_Export(*contents->dataKeySafe, &safe);
        if (safeError != KeySafeError::Success) {
            return DiskLib_MakeErrorFromKeySafe(safeError);
        }
        const std::string line = Str_AsprintfOrPanic("encryptionKeys=\"%s\"\n", safe.c_str());
        // Tested here to give this case its own error. The check of the longest line at the end
        // would call it INVAL.
        if (line.size() > DESCRIPTOR_MAX_LINE) {  // it has a key for each link of the chain
            return DISKLIB_TOOMANYREDO;
        }
        text += line;
    }
    if (!contents->parentFileNameHint.empty()) {
        // Has no line end of its own. The LF in front of the extent heading ends it, and makes an
        // empty line when there is no parent.
        text += "parentFileNameHint=\"" + encoded(contents->parentFileNameHint) + "\"";
    }
    text += "\n# Extent description\n";
    for (const DescriptorExtent& extent : contents->extents) {
        const auto* kind = std::ranges::find(kKindWords, extent.kind, &KindWord::kind);
        // A backup image opens for reading only, and its text may hold a password.
        if (kind == std::end(kKindWords) || extent.kind == EXTENT_THIRDPARTY) {
            return DISKLIB_INVAL;
        }
        text += Str_AsprintfOrPanic("%s %lu %s ", kAccessWords[extent.access], extent.size,
                                    kind->word) +
                encoded(extent.text) + "\n";
    }
    if (!contents->changeTrackPath.empty()) {
        text += "\n# Change Tracking File\nchangeTrackPath=\"" +
                encoded(contents->changeTrackPath) + "\"\n";
    }
    text += "\n# The Disk Data Base \n#DDB\n\n";
    for (const std::string& name : contents->db.Names()) {
        const std::string value = contents->db.GetText(name);
        // Entries can also be set by a caller, so they are checked here and not only on reading.
        if (!DescriptorIsStorableEntry(name, value)) {
            return DISKLIB_INVAL;
        }
        // The recomputed cylinders go into the text alone, and the database keeps its stored
        // value. Quotes within a value need no escape, since the reader goes by the last one.
        text += "ddb." + name + " = \"" +
                (name == DDB_GEOMETRY.cylinders ? CylindersToWrite(*contents, value) : value) +
                "\"\n";
    }
    // The reader would cut a longer line in pieces and take the rest for another line.
    if (StrUtil_GetLongestLineLength(text) > DESCRIPTOR_MAX_LINE) {
        Log("DISKLIB-DSCPTR: %s: A line in the descriptor exceeds maximum line length.\n",
            __func__);
        return DISKLIB_INVAL;
    }
    *result = std::move(text);
    return DISKLIB_SUCCESS;
}

// Each test matches a step of ReadLine: a line breaker would split the entry, a '=' would end its
// name early, blanks behind the name would be trimmed, and the listed names are refused or moved
// to the header. Blanks at the front of a name are kept, as the prefix stands before them.
bool DescriptorIsStorableEntry(std::string_view name, std::string_view value) {
    return FitsOnALine(name) && FitsOnALine(value) && name.find('=') == name.npos &&
           TrimBack(name) == name && !IsUnsupportedEntry(name) &&
           !IsOneOf(name, {kCreateTypeKey, kOldParentKey});
}

std::optional<std::string> DescriptorExtractExtentName(std::string_view text) {
    const size_t first = text.find('"');
    const size_t last = text.rfind('"');
    // True both without quotes, when the two are npos, and with a single one. For `"a-flat.vuvu"
    // 0` they are 0 and 12, which gives the 11 characters between them.
    if (first == last) {
        return std::nullopt;
    }
    return std::string(text.substr(first + 1, last - first - 1));
}

// What stands around the name stays, such as the offset behind it. A text without a pair of quotes
// is left alone.
void DescriptorReplaceExtentName(std::string* text, std::string_view name) {
    if (const std::optional<std::string> old = DescriptorExtractExtentName(*text)) {
        text->replace(text->find('"') + 1, old->size(), name);
    }
}

DescriptorExtent DescriptorComposeExtent(const DiskLibExtentCreateParam& entry,
                                         const std::string& descriptorDir) {
    const std::string line = DiskExtent_CreateExtentLine(entry, descriptorDir);
    std::string_view rest = line;
    if (rest.ends_with('\n')) {
        // With its line end the text would be refused by SettleEncoding.
        rest.remove_suffix(1);
    }
    // Only the format's own part of the line is kept. Kind, access and length come from the
    // parameters.
    TakeField(&rest);  // the type word
    return {entry.kind, entry.access, entry.length, std::string(rest)};
}
