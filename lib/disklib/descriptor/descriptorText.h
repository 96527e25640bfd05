// What a descriptor says about its link, and the text that it is stored as:
//
//     # Disk DescriptorFile
//     version=1
//     encoding="UTF-8"
//     CID=5f0c21aa
//     parentCID=fffffffe
//     createType="monolithicSparse"
//     parentFileNameHint="base.vuvu"
//     # Extent description
//     RW 2097152 SPARSE "child.vuvu"
//
//     # The Disk Data Base
//     #DDB
//
//     ddb.longContentID = "..."
//
// Lines end in LF, CR LF or CR, and a NUL ends the text. Nothing is escaped: a value reaches to the
// last quote of its line. File names are stored in the descriptor's encoding, all else as bytes.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lib/diskgeo/diskGeo.h"
#include "lib/disklib/contentId.h"
#include "lib/disklib/createType.h"
#include "lib/disklib/databaseNames.h"
#include "lib/disklib/diskLibError.h"
#include "lib/disklib/extentParams.h"
#include "lib/keyLocator/keySafe.h"
#include "lib/misc/ddb.h"
#include "lib/unicode/unicode.h"

inline constexpr size_t DESCRIPTOR_MAX_LINE = 8192;  // bytes, with the line's end
inline constexpr size_t DESCRIPTOR_MAX_BYTES = 16 << 20;

// A link's database, as a value.
class DescriptorDB {
  public:
    DescriptorDB() = default;
    DescriptorDB(const DescriptorDB& other) { *this = other; }
    DescriptorDB& operator=(const DescriptorDB& other);

    std::optional<std::string> Get(std::string_view name) const { return DDB_Get(db_.get(), name); }
    std::string GetText(std::string_view name) const { return Get(name).value_or(""); }
    // The number at the start of the value; 0 when there is none.
    uint64_t GetNumber(std::string_view name) const;
    uint32_t GetHex(std::string_view name) const;
    std::vector<std::string> Names() const { return DDB_ListNames(db_.get()); }

    void Set(std::string_view name, const std::string& value) {
        DDB_Set(db_.get(), name, "%s", value.c_str());
    }
    void SetNumber(std::string_view name, uint64_t value) {
        DDB_Set(db_.get(), name, "%lu", value);
    }
    void SetHex(std::string_view name, uint32_t value) { DDB_Set(db_.get(), name, "%08x", value); }
    void SetGeometry(const DiskLibGeometryNames& names, const DiskGeometry& geometry);
    void Remove(std::string_view name) { DDB_Remove(db_.get(), name); }

  private:
    std::unique_ptr<DDB> db_ = DDB_Create();
};

struct DescriptorExtent {
    DescriptorExtentKind kind;
    DescriptorAccess access;
    uint64_t size;     // sectors
    std::string text;  // the rest of the line, which belongs to the extent's format
};

// Texts are UTF-8, and empty where there is none.
struct DescriptorContents {
    int32_t version = 0;
    UnicodeEncoding encoding = UnicodeEncoding::Utf8;
    bool encodingInHeader = false;  // else in the database
    uint32_t cid = 0;
    uint32_t parentCID = DISKLIB_CID_NO_PARENT;
    DiskLibCreateType createType = DISKLIB_TYPE_NONE;
    std::string parentFileNameHint;
    uint32_t keyId = 0;                  // of the data key that encrypts the extents
    std::optional<KeySafe> dataKeySafe;  // which holds it
    std::vector<DescriptorExtent> extents;
    std::string changeTrackPath;
    DescriptorDB db;
};

// The lines of a text, without their ends. Longer ones than DESCRIPTOR_MAX_LINE are cut in pieces.
std::vector<std::string_view> DescriptorSplitLines(std::string_view text);
// Whether the first line that says anything is the version line.
bool DescriptorIsText(std::string_view text);

// `outdated` tells that the text has spellings which the next write should replace.
enum class DescriptorPlace { OwnFile, Embedded };
[[nodiscard]] DiskLibError DescriptorReadHandleEncoding(std::string_view text,
                                                        DescriptorPlace place,
                                                        DescriptorContents* contents,
                                                        bool* outdated);

// Settles the version and the encoding in `contents` and makes its text. INVAL for whatever would
// not be read back as it was written.
enum class DescriptorProtection { Plain, Encrypted };
[[nodiscard]] DiskLibError DescriptorComposeNormal(DescriptorContents* contents,
                                                   DescriptorProtection protection,
                                                   std::string* text);

// Whether a descriptor can hold the entry.
bool DescriptorIsStorableEntry(std::string_view name, std::string_view value);

// The file name in an extent's text: what is between the first and the last double quote.
std::optional<std::string> DescriptorExtractExtentName(std::string_view text);
void DescriptorReplaceExtentName(std::string* text, std::string_view name);

// The entry for an extent that has been created.
DescriptorExtent DescriptorComposeExtent(const DiskLibExtentCreateParam& entry,
                                         const std::string& descriptorDir);
