// Opening images without a descriptor.
#include "lib/disklib/descriptor/descriptorImage.h"

#include <algorithm>

#include "lib/disklib/diskPath.h"
#include "lib/disklib/foreign/foreignImage.h"
#include "lib/disklib/foreign/parallelsDescriptor.h"
#include "lib/disklib/plugin/diskPlugin.h"
#include "lib/disklib/plugin/pluginExtent.h"
#include "lib/log/log.h"
#include "lib/string/strUtil.h"

namespace {

// An image that one extent format opens by its path alone.
struct ImageFormat {
    // The key of the table: DescriptorOpenImage looks up the row by the descriptor's kind, so a
    // kind may stand in one row at most.
    DescriptorKind kind;
    DescriptorExtentKind extentKind;
    DiskLibCreateType createType;
    const char* member;  // for the log
};
// A format that opens by its path needs no code of its own in DescriptorOpenImage, just a row
// here. A kind that has neither a row nor a case in that switch is refused with INVALIDDISK.
constexpr ImageFormat kImageFormats[] = {
    {DescriptorKind::LegacySparse, EXTENT_SPARSE, DISKLIB_TYPE_LEGACY_SPARSE, "COWMember"},
    {DescriptorKind::Vhdx, EXTENT_VHDX, DISKLIB_TYPE_VHDX, "VHDX member"},
    {DescriptorKind::VpcSparse, EXTENT_VPCSPARSE, DISKLIB_TYPE_VPC_SPARSE, "VPC sparse member"},
    {DescriptorKind::VpcFlat, EXTENT_VPCFLAT, DISKLIB_TYPE_VPC_FLAT, "VPC flat member"},
    {DescriptorKind::Nbd, EXTENT_NBD, DISKLIB_TYPE_CUSTOM, "NBD extent"},
};

// Turns header fields into descriptor entries, the reverse of DescriptorSetLegacyInfo. A child
// disk gets its parent's name and content id, a base disk gets a geometry, and no disk gets both
// from here.
void DescriptorLegacyInfo2DescriptorInfo(const DescriptorLegacyInfo& info,
                                         DescriptorContents* contents) {
    contents->cid = info.contentID;
    // Zero stands for a version that isn't known, so the entry is left out instead of being stored
    // as 0. DescriptorSetLegacyInfo tests whether the entry exists, not what it holds.
    if (info.virtualHWVersion != 0) {
        contents->db.SetNumber(DDB_HW_VERSION, info.virtualHWVersion);
    }
    if (info.toolsVersion != 0) {
        contents->db.SetNumber(DDB_TOOLS_VERSION, info.toolsVersion);
    }
    // An adapter number without a name gives null, and then the entry stays absent.
    if (const char* adapter =
            DiskLib_AdapterTypeName(static_cast<DiskLibAdapterType>(info.adapter))) {
        contents->db.Set(DDB_ADAPTER_TYPE, adapter);
    }
    if (info.hasParent) {
        contents->parentFileNameHint = info.parentFileName;
        contents->parentCID = info.parentContentID;
        Log("DISKLIB-DSCPTR:%s: parent = %s(%d)\n", __func__, info.parentFileName.c_str(),
            info.parentContentID);
    } else {
        // DescriptorSetLegacyInfo asks for a geometry under the same condition, when there is no
        // parent. Change both together.
        contents->db.SetGeometry(DDB_GEOMETRY, {info.cylinders, info.heads, info.sectors});
    }
}

// Adds one entry to each of the two lists, so that the description and the open extent of a member
// keep the same index.
void AddExtent(std::unique_ptr<DiskExtent> extent, const std::string& text,
               DescriptorContents* contents, DiskExtentList* extents) {
    // The description has to be taken before the move, which leaves `extent` null.
    contents->extents.push_back({extent->kind, extent->access, extent->numSectors, text});
    extents->push_back(std::move(extent));
}

// Opens one file or address as an extent of params.kind, which the caller must have set. When the
// open fails, both lists stay as they were.
DiskLibError OpenMember(const DiskExtentOpenParams& params, const std::string& path,
                        DescriptorContents* contents, DiskExtentList* extents) {
    // The text is the part of an extent line that names the file: disk.vhdx becomes the quoted
    // name with a space on either side. An NBD address is passed bare, without quotes.
    const std::string text = params.kind == EXTENT_NBD ? path : " \"" + path + "\" ";
    std::unique_ptr<DiskExtent> extent;
    const DiskLibError error = DiskExtent_Open(params, text, "", &extent);
    if (!DiskLib_Failed(error)) {
        AddExtent(std::move(extent), text, contents, extents);
    }
    return error;
}

// Opens the member at the descriptor's path, learns from its header how many others there are, and
// opens those by the names derived from that path. `params` is a copy, so its range can move along
// from member to member. After a failure the members opened so far remain in the lists.
DiskLibError OpenMembers(const ImageFormat& format, DiskDescriptor* descriptor,
                         DiskExtentOpenParams params, DiskExtentList* extents) {
    const std::string logPath = DiskLibPathForLog(descriptor->path);
    DescriptorContents* contents = &descriptor->contents;
    params.kind = format.extentKind;
    DescriptorLegacyInfo info;
    DiskLibError error = OpenMember(params, descriptor->path, contents, extents);
    if (!DiskLib_Failed(error)) {
        // Taking front() relies on `extents` being empty on entry. Otherwise the info would come
        // from some other extent.
        error = DiskExtent_GetLegacyInfo(extents->front().get(), &info);
    }
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-DSCPTR: : \"%s\" : Failed to open first %s.\n", logPath.c_str(),
            format.member);
        return error;
    }
    // Members count from 0. A later member is refused because the names of the others are derived
    // from the path of the first.
    if (info.memberNumber != 0) {
        Log("DISKLIB-DSCPTR: : \"%s\" : This is not the first %s.\n", logPath.c_str(),
            format.member);
        return DISKLIB_INVALIDDISK;
    }
    // Member 0 is already open, so a count of 0 or 1 opens nothing more. With a capacity of 5000
    // sectors, 2000 per member and 3 members, starting at sector 0, member 1 covers 2000 to 3999
    // and member 2 starts at 4000.
    for (uint32_t member = 1; member < info.numMembers; member++) {
        params.startSector += extents->back()->numSectors;
        // This has to come before the subtraction below, which would wrap around if the start lay
        // past the capacity. It also refuses a header that counts too many members: with a
        // capacity of 4000 and 2000 per member, a third one would start at 4000.
        if (params.startSector >= info.capacity || info.memberCapacity == 0) {
            return DISKLIB_INVALIDDISK;
        }
        // The last member may be shorter than the rest. Starting at 4000 of 5000 sectors with 2000
        // per member, it gets min(2000, 1000) = 1000.
        params.numSectors = std::min(info.memberCapacity, info.capacity - params.startSector);
        error = OpenMember(params, DiskLibLegacyMemberName(descriptor->path, member), contents,
                           extents);
        if (DiskLib_Failed(error)) {
            return error;
        }
    }
    // The type and the header's values are filled in after the last member has opened, so a failed
    // open leaves them unset here.
    contents->createType = format.createType;
    DescriptorLegacyInfo2DescriptorInfo(info, contents);
    return DISKLIB_SUCCESS;
}

// Plain data is opened from an extent text that carries an offset, sparse data by
// ParallelsSparseExtent_Open from the path and the offset directly.
enum class ParallelsLayout { Sparse, Plain };

// Opens one Parallels file for both the 2.x and the 3.x form. `imageOffset` tells where the disk's
// data begins in the file, and the sector range comes with `params`.
DiskLibError OpenParallelsImage(ParallelsLayout layout, DiskExtentOpenParams params,
                                const std::string& path, uint64_t imageOffset,
                                DescriptorContents* contents, DiskExtentList* extents) {
    params.kind = EXTENT_FLAT;
    // Only the plain layout has its file and offset written into the text. For disk.hdd at offset
    // 0 that is the quoted name followed by 0.
    const std::string text =
        layout == ParallelsLayout::Plain ? " \"" + path + "\" " + std::to_string(imageOffset) : "";
    std::unique_ptr<DiskExtent> extent;
    const DiskLibError error = layout == ParallelsLayout::Plain
                                   ? DiskExtent_Open(params, text, "", &extent)
                                   : ParallelsSparseExtent_Open(params, path, imageOffset, &extent);
    if (!DiskLib_Failed(error)) {
        contents->createType = DISKLIB_TYPE_PARALLELS;
        AddExtent(std::move(extent), text, contents, extents);
    }
    return error;
}

// All that is known of a Parallels disk without a sparse header. Its content id is 0.
DescriptorLegacyInfo ParallelsInfo() {
    // The versions are 1 and not 0, because DescriptorLegacyInfo2DescriptorInfo would leave out a
    // zero.
    return {.toolsVersion = 1, .virtualHWVersion = 1, .adapter = LEGACY_ADAPTER_BUSLOGIC};
}

// A sparse image has a header to ask, a flat one is described by the values of ParallelsInfo
// alone.
DiskLibError OpenParallels2x(DiskDescriptor* descriptor, const DiskExtentOpenParams& params,
                             DiskExtentList* extents) {
    const bool isSparse = descriptor->kind == DescriptorKind::Parallels2xSparse;
    DescriptorLegacyInfo info = ParallelsInfo();
    DiskLibError error =
        OpenParallelsImage(isSparse ? ParallelsLayout::Sparse : ParallelsLayout::Plain, params,
                           descriptor->path, 0, &descriptor->contents, extents);
    if (!DiskLib_Failed(error) && isSparse) {
        // Replaces the assumed values with those of the header. As in OpenMembers, front() is the
        // right extent only if the list was empty on entry.
        error = DiskExtent_GetLegacyInfo(extents->front().get(), &info);
    }
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-DSCPTR: : \"%s\" : Failed to open Parallels 2.x %s extent.\n",
            descriptor->path.c_str(), isSparse ? "sparse" : "Flat");
        return error;
    }
    DescriptorLegacyInfo2DescriptorInfo(info, &descriptor->contents);
    return DISKLIB_SUCCESS;
}

// The path names one image file, and an XML descriptor in the same directory tells which files
// make up the disk, where each lies in it and which parent it has. All three must be known before
// the first file is opened.
DiskLibError DescriptorOpenParallels3x(DiskDescriptor* descriptor, DiskExtentOpenParams params,
                                       DiskExtentList* extents) {
    const std::string& path = descriptor->path;
    const std::string xmlPath = ForeignImage_PathBeside(path, PARALLELS_DESCRIPTOR_NAME);
    const std::optional<ParallelsDiskDescriptor> disk = ParallelsParserParse(xmlPath);
    if (!disk) {
        Log("DISKLIB-DSCPTR: Parsing disk descriptor %s failed.\n", xmlPath.c_str());
        return DISKLIB_INVALIDDISK;
    }
    // The descriptor is searched by file name without the directory, since the other files are
    // looked for beside this one as well.
    const std::vector<ParallelsLinkInfo> members =
        ParallelsParserGetLinkInfo(*disk, DiskLibBaseName(path));
    if (members.empty()) {
        Log("DISKLIB-DSCPTR: ParallelsParserGetLinkInfo for file %s failed.\n", path.c_str());
        return DISKLIB_INVALIDDISK;
    }
    // Three outcomes: no value when the lookup failed, an empty name for a base disk, and
    // otherwise the parent's file name. The GUID of the first member serves for the whole chain of
    // members.
    const std::optional<std::string> parent =
        ParallelsParserGetParent(*disk, members.front().image.guid);
    if (!parent) {
        Log("DISKLIB-DSCPTR: ParallelsParserGetParent for GUID %s failed.\n",
            members.front().image.guid.c_str());
        return DISKLIB_INVALIDDISK;
    }
    for (const ParallelsLinkInfo& member : members) {
        params.startSector = member.start;
        // The end is exclusive: a member from 0 to 2000 has 2000 sectors, and one from 2000 to
        // 3000 has 1000.
        params.numSectors = member.end - member.start;
        // The padding is applied to the member that starts at sector 0. Members further on begin
        // at offset 0 of their files.
        const DiskLibError error = OpenParallelsImage(
            member.image.type == "Compressed" ? ParallelsLayout::Sparse : ParallelsLayout::Plain,
            params, ForeignImage_PathBeside(path, member.image.file),
            member.start == 0 ? disk->padding : 0, &descriptor->contents, extents);
        if (DiskLib_Failed(error)) {
            return error;
        }
    }
    DescriptorLegacyInfo info = ParallelsInfo();
    // With a parent, the geometry set below is not copied into the contents.
    info.hasParent = !parent->empty();
    info.parentFileName = *parent;
    info.cylinders = disk->cylinders;
    info.heads = disk->heads;
    info.sectors = disk->sectors;
    DescriptorLegacyInfo2DescriptorInfo(info, &descriptor->contents);
    return DISKLIB_SUCCESS;
}

// The plugin receives the contents itself, so AddExtent is not used and just the open extent is
// added here.
DiskLibError OpenPlugin(DiskDescriptor* descriptor, const DiskExtentOpenParams& params,
                        DiskExtentList* extents) {
    std::unique_ptr<DiskExtent> extent;
    const DiskLibError error =
        DescriptorOpenPlugin(descriptor->path, params, &descriptor->contents, &extent);
    if (!DiskLib_Failed(error)) {
        extents->push_back(std::move(extent));
    }
    return error;
}

}  // namespace

// Success with no kind means an ordinary path, so callers have to look at both results. Plugins
// are asked first and may therefore claim an address that would also pass as NBD. What still looks
// like a URI after both tests is refused.
DiskLibError DescriptorIdentifyAddress(const std::string& path,
                                       std::optional<DescriptorKind>* kind) {
    kind->reset();
    if (DiskLibPlugin_FindForPath(path)) {
        *kind = DescriptorKind::Plugin;
    } else if (DiskLibIsNbdAddress(path)) {
        *kind = DescriptorKind::Nbd;
    } else if (DiskLibIsURI(path)) {
        Log("DISKLIB-DSCPTR: %s: Attempt to open non-existent plugin %s.\n", "DescriptorOpenInt",
            DiskLibPathForLog(path).c_str());
        return DISKLIB_FILENOTFOUND;
    }
    return DISKLIB_SUCCESS;
}

std::optional<DescriptorKind> DescriptorIdentifyRawImage(const std::string& path,
                                                         ObjLibHandle file) {
    // Without a dot rfind gives npos, which min cuts to the size, so the extension is empty where
    // substr would otherwise throw. For "disk.vhd" the dot is at 4 and the extension is ".vhd".
    const std::string extension = path.substr(std::min(path.rfind('.'), path.size()));
    // The name alone does not decide: a .vhd file that isn't recognized as flat goes on to the
    // next test and may be of another kind.
    if (StrUtil_EqualsNoCase(extension, ".vhd") && VpcFlatExtent_Recognize(file)) {
        return DescriptorKind::VpcFlat;
    }
    return Parallels_IsDescribedImage(path) ? std::optional(DescriptorKind::Parallels3x)
                                            : std::nullopt;
}

// The first match wins. The three tests of the open file come before the one that goes by name,
// because a sparse Parallels image can carry the name of a plain one and would otherwise be opened
// as flat.
std::optional<DescriptorKind> DescriptorIdentifyImage(const std::string& path, ObjLibHandle file) {
    if (VhdxExtentIsVhdxExtent(file)) {
        return DescriptorKind::Vhdx;
    }
    if (VpcSparseExtent_Recognize(file)) {
        return DescriptorKind::VpcSparse;
    }
    if (ParallelsSparseExtent_Recognize(file)) {
        return DescriptorKind::Parallels2xSparse;
    }
    if (Parallels_IsPlainImage(path)) {
        return DescriptorKind::Parallels2xFlat;
    }
    return std::nullopt;
}

// Lets every kind through when the name is not that of a plain image. With such a name just the
// two Parallels 2.x kinds pass, so a file found to be Vhdx is refused.
DiskLibError DescriptorCheckKindFitsName(const std::string& path, DescriptorKind kind) {
    if (!Parallels_IsPlainImage(path) || kind == DescriptorKind::Parallels2xFlat ||
        kind == DescriptorKind::Parallels2xSparse) {
        return DISKLIB_SUCCESS;
    }
    Log("DISKLIB-DSCPTR: \"%s\" has the name of a raw image but begins like a disk of another "
        "kind, which its guest may have forged. If it is such a disk, change its extension.\n",
        path.c_str());
    return DISKLIB_INVALIDDISK;
}

// Kinds that need their own way of opening are handled in the switch, the others through
// kImageFormats. `extents` should be empty, since the openers take its front as the first member.
DiskLibError DescriptorOpenImage(DiskDescriptor* descriptor, DiskExtentOpenParams params,
                                 DiskExtentList* extents) {
    switch (descriptor->kind) {
        case DescriptorKind::Parallels2xSparse:
        case DescriptorKind::Parallels2xFlat:
            return OpenParallels2x(descriptor, params, extents);
        case DescriptorKind::Parallels3x:
            return DescriptorOpenParallels3x(descriptor, params, extents);
        case DescriptorKind::Plugin:
            return OpenPlugin(descriptor, params, extents);
        default:
            break;
    }
    const auto* format = std::ranges::find(kImageFormats, descriptor->kind, &ImageFormat::kind);
    if (format == std::end(kImageFormats)) {
        return DISKLIB_INVALIDDISK;
    }
    return OpenMembers(*format, descriptor, params, extents);
}

// The reverse of DescriptorLegacyInfo2DescriptorInfo. The contents are checked before the first
// header is touched, so incomplete ones change nothing on disk.
DiskLibError DescriptorSetLegacyInfo(const DescriptorContents& contents,
                                     std::span<const std::unique_ptr<DiskExtent>> extents) {
    const DescriptorDB& db = contents.db;
    const bool hasParent = !contents.parentFileNameHint.empty();
    // A child disk may lack a geometry, a base disk needs all three numbers of it. The tools
    // version and the adapter are optional.
    if (!db.Get(DDB_HW_VERSION) ||
        (!hasParent && !(db.Get(DDB_GEOMETRY.cylinders) && db.Get(DDB_GEOMETRY.heads) &&
                         db.Get(DDB_GEOMETRY.sectors)))) {
        Log("DISKLIB-DSCPTR:Attempt to write incomplete descriptor aborted.  Bad.\n");
        return DISKLIB_INVAL;
    }
    const auto number = [&](const char* name) { return static_cast<uint32_t>(db.GetNumber(name)); };
    const std::optional<std::string> adapter = db.Get(DDB_ADAPTER_TYPE);
    const DescriptorLegacyInfo info = {
        .numMembers = static_cast<uint32_t>(extents.size()),
        .contentID = contents.cid,
        .toolsVersion = number(DDB_TOOLS_VERSION),
        .virtualHWVersion = number(DDB_HW_VERSION),
        .adapter = adapter ? DiskLib_AdapterTypeFromName(*adapter) : DISKLIB_ADAPTER_NONE,
        .hasParent = hasParent,
        .parentFileName = contents.parentFileNameHint,
        .parentContentID = contents.parentCID,
        .cylinders = number(DDB_GEOMETRY.cylinders),
        .heads = number(DDB_GEOMETRY.heads),
        .sectors = number(DDB_GEOMETRY.sectors),
    };
    // Each extent gets the same info, which has no member number set. The loop stops at the first
    // failure, and headers already updated keep their new values.
    for (const std::unique_ptr<DiskExtent>& extent : extents) {
        const DiskLibError error = DiskExtent_SetLegacyInfo(extent.get(), info);
        if (DiskLib_Failed(error)) {
            Log("DISKLIB-DSCPTR:SetLegacyInfo failed\n");
            return error;
        }
    }
    return DISKLIB_SUCCESS;
}
