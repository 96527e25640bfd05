// Storing a descriptor. A file of its own is replaced whole, a region of a sparse extent
// overwritten. Either is synced, since a new content id must be on the disk before the data that it
// announces.
#include <algorithm>
#include <cerrno>

#include "lib/disklib/createFile.h"
#include "lib/disklib/descriptor/descriptor.h"
#include "lib/disklib/descriptor/descriptorImage.h"
#include "lib/disklib/descriptor/descriptorLegacy.h"
#include "lib/disklib/descriptor/descriptorPackage.h"
#include "lib/disklib/descriptor/embeddedDescriptor.h"
#include "lib/file/file.h"
#include "lib/log/log.h"

namespace {

// `format` takes the path, the error's text and the error.
DiskLibError Logged(FileIOResult result, const char* format, const std::string& path) {
    // Hands the error on, so that a call can be logged and returned in one expression. Success
    // logs nothing.
    const DiskLibError error = DiskLib_MakeErrorFromFileIO(result);
    if (DiskLib_Failed(error)) {
        Log(format, path.c_str(), DiskLib_Err2String(error), error);
    }
    return error;
}

// The sync is tried only after a complete write, so success means that the bytes have been both
// written and committed.
DiskLibError WriteAndSync(const FileIODescriptor& file, std::string_view bytes, uint64_t offset) {
    const DiskLibError error =
        Logged(FileIO_Pwrite(file, bytes.data(), bytes.size(), offset),
               "DISKLIB-DSCPTR: Could not update descriptor \"%s\": %s (%d)\n", file.fileName);
    return DiskLib_Failed(error)
               ? error
               : Logged(
                     FileIO_Sync(file),
                     "DISKLIB-DSCPTR: Could not commit descriptor \"%s\" after update: %s (%d)\n",
                     file.fileName);
}

// Reads the whole region first, because the steps are planned from its present content. Each step
// is synced before the next one starts, and the first failure ends the sequence with the later
// steps undone.
DiskLibError ReplaceEmbedded(const FileIODescriptor& file, const DiskDescriptor& descriptor,
                             std::string_view bytes) {
    std::string region(descriptor.embeddedSize, '\0');
    DiskLibError error =
        Logged(FileIO_Pread(file, region.data(), region.size(), descriptor.embeddedOffset),
               "DISKLIB-DSCPTR: Could not update descriptor \"%s\": %s (%d)\n", file.fileName);
    if (DiskLib_Failed(error)) {
        return error;
    }
    for (const EmbeddedDescriptorStep& step :
         EmbeddedDescriptor_PlanWrite(std::move(region), descriptor.embeddedOffset, bytes)) {
        // The offset of a step counts from the start of the region, not of the file.
        error = WriteAndSync(file, step.bytes, descriptor.embeddedOffset + step.offset);
        if (DiskLib_Failed(error)) {
            break;
        }
    }
    return error;
}

// Writes the text to a temporary file and then lets that take the place of the old one. The old
// file is not written to before the exchange, so after a failure to open or write the temporary
// file the caller can still fall back to ReplaceInPlace.
DiskLibError ReplaceWhole(FileIODescriptor* file, std::string_view bytes) {
    FileIODescriptor temporary;
    DiskLibError error = Logged(
        FileIO_AtomicTempFile(*file, &temporary),
        "DISKLIB-DSCPTR: %s: Couldn't open temporary descriptor file for writing: %s (%d).\n",
        file->fileName);
    if (DiskLib_Failed(error)) {
        return error;
    }
    FileIOResult result = FileIO_Pwrite(temporary, bytes.data(), bytes.size(), 0);
    // The exchange is tried only when the write succeeded. It reports no error code, so the
    // general one stands in for the log.
    if (result == FIO_SUCCESS && !FileIO_AtomicUpdate(&temporary, file)) {
        result = FIO_ERROR;
    }
    error = Logged(result, "DISKLIB-DSCPTR: Error while updating descriptor file \"%s\": %s (%d)\n",
                   file->fileName);
    if (DiskLib_Failed(error)) {
        // The result is dropped because the error that led here is the one to report.
        static_cast<void>(FileIO_CloseAndUnlink(&temporary));
    }
    return error;
}

// For directories that take no new file. Readers stop at a NUL, so the file holds the old text or
// the new one between any two steps. The room is written before it is needed: a full disk must not
// stop the text halfway.
DiskLibError ReplaceInPlace(const FileIODescriptor& file, std::string bytes) {
    // Taken before a NUL may be appended below, since the final size must not count it.
    const size_t length = bytes.size();
    const int64_t size = FileIO_GetSize(file);
    if (size < 0) {
        return DiskLib_MakeErrorFromFileIO(FIO_ERROR);
    }
    const auto oldLength = static_cast<size_t>(size);
    if (oldLength < length) {
        // With 100 old bytes and 130 new ones, 30 NULs are written at 100 and synced. The old text
        // still ends at 100, and the next write needs no further room.
        const DiskLibError error =
            WriteAndSync(file, std::string(length - oldLength, '\0'), oldLength);
        if (DiskLib_Failed(error)) {
            return error;
        }
    } else if (oldLength > length) {
        // With 130 old bytes and 100 new ones, 101 are written, so the text ends at its NUL while
        // the rest of the old one still follows. A failed truncation then leaves a file that reads
        // correctly.
        bytes.push_back('\0');
    }
    const DiskLibError error = WriteAndSync(file, bytes, 0);
    if (DiskLib_Failed(error) || oldLength <= length) {
        return error;
    }
    return Logged(FileIO_Truncate(file, static_cast<int64_t>(length)) ? FIO_SUCCESS : FIO_ERROR,
                  "DISKLIB-DSCPTR: Could not truncate descriptor \"%s\" after write: %s (%d)\n",
                  file.fileName);
}

DiskLibError ReadWholeFile(const std::string& path, std::string* text) {
    FileIODescriptor file;
    const FileIOResult result = FileIO_Open(&file, path, FIO_READ, FIO_ACT_OPEN);
    // Joins the two failures, so that one test covers a file that can't be opened and one whose
    // size can't be told.
    const int64_t size = result == FIO_SUCCESS ? FileIO_GetSize(file) : -1;
    if (size < 0) {
        return DiskLib_MakeErrorFromFileIO(result == FIO_SUCCESS ? FIO_ERROR : result);
    }
    // A longer file is read only up to the limit of 16777216 bytes.
    text->resize(std::min(static_cast<size_t>(size), DESCRIPTOR_MAX_BYTES));
    return DiskLib_MakeErrorFromFileIO(FileIO_Pread(file, text->data(), text->size(), 0));
}

// Empty for the kinds that have no bytes of their own.
DiskLibError Compose(DiskDescriptor* descriptor, std::string* bytes) {
    DiskLibError error = DISKLIB_SUCCESS;
    // Holds the plain text before it is encrypted or, for a legacy descriptor, the present text of
    // the file, from which the new one is made.
    std::string text;
    switch (descriptor->kind) {
        case DescriptorKind::Text:
            error =
                DescriptorComposeNormal(&descriptor->contents, DescriptorProtection::Plain, bytes);
            break;
        case DescriptorKind::Encrypted:
            error = DescriptorComposeNormal(&descriptor->contents, DescriptorProtection::Encrypted,
                                            &text);
            if (!DiskLib_Failed(error)) {
                error = DescriptorFileEncrypt(descriptor->contents, text, *descriptor->packageSafe,
                                              bytes);
            }
            break;
        case DescriptorKind::LegacyText:
            error = ReadWholeFile(descriptor->path, &text);
            *bytes = DescriptorComposeLegacy(text, descriptor->contents);
            break;
        default:
            break;
    }
    const uint64_t room =
        descriptor->embeddedSize != 0 ? descriptor->embeddedSize : DESCRIPTOR_MAX_BYTES;
    // Measures the bytes as they will be stored, after any encryption. A descriptor that fills its
    // region exactly still fits.
    if (!DiskLib_Failed(error) && bytes->size() > room) {
        Log("DISKLIB-DSCPTR: %s: New descriptor file (%zu bytes) is longer than embedded "
            "descriptor size (%lu).\n",
            descriptor->path.c_str(), bytes->size(), room);
        return DISKLIB_INVAL;
    }
    return error;
}

DiskLibError DescriptorWriteFromBuffer(const DiskDescriptor& descriptor, std::string bytes) {
    FileIODescriptor file;
    // Opened for reading too, since ReplaceEmbedded reads the region before it writes.
    DiskLibError error =
        Logged(FileIO_Open(&file, descriptor.path, FIO_READ | FIO_WRITE, FIO_ACT_OPEN),
               "DISKLIB-DSCPTR: %s: Couldn't open descriptor file for writing: %s (%d).\n",
               descriptor.path);
    if (DiskLib_Failed(error)) {
        return error;
    }
    if (descriptor.embeddedSize != 0) {
        // An embedded descriptor can't be replaced by a new file, as the extent's other data
        // shares its file. For a descriptor of its own any failure of ReplaceWhole leads to the
        // attempt in place, and the result of that one counts.
        error = ReplaceEmbedded(file, descriptor, bytes);
    } else if (DiskLib_Failed(ReplaceWhole(&file, bytes))) {
        error = ReplaceInPlace(file, std::move(bytes));
    }
    // The sync has told whether the bytes are kept.
    Logged(FileIO_Close(&file), "DISKLIB-DSCPTR: Error while closing descriptor \"%s\": %s (%d)\n",
           descriptor.path);
    return error;
}

}  // namespace

// Composes the bytes and drops them, so nothing is written. The version and encoding in the
// descriptor may be settled by it all the same.
DiskLibError Descriptor_CheckStorable(DiskDescriptor* descriptor) {
    std::string bytes;
    return Compose(descriptor, &bytes);
}

DiskLibError Descriptor_Write(DiskDescriptor* descriptor,
                              std::span<const std::unique_ptr<DiskExtent>> extents) {
    if (!descriptor->dirty) {
        return DISKLIB_SUCCESS;
    }
    std::string bytes;
    // A legacy sparse link keeps its information through its extents. The bytes stay empty then,
    // and the file write below is skipped.
    DiskLibError error = descriptor->kind == DescriptorKind::LegacySparse
                             ? DescriptorSetLegacyInfo(descriptor->contents, extents)
                             : Compose(descriptor, &bytes);
    if (!DiskLib_Failed(error) && !bytes.empty()) {
        error = DescriptorWriteFromBuffer(*descriptor, std::move(bytes));
    }
    // A failed write leaves the descriptor dirty, so the next call tries again.
    descriptor->dirty = DiskLib_Failed(error);
    return error;
}

// The file is created empty and then filled by the ordinary write, which needs one to open. An
// existing file is refused, so the deletion below can only hit the file made here.
DiskLibError Descriptor_WriteNew(DiskDescriptor* descriptor, const std::string& permissionHint) {
    DiskLibError error =
        DiskLibCreateFile(descriptor->path, nullptr, permissionHint, DiskLibExisting::Refuse);
    if (DiskLib_Failed(error)) {
        Log("DISKLIB-DSCPTR: %s: %s: Couldn't create descriptor file.\n", __func__,
            descriptor->path.c_str());
        return error;
    }
    // Without this Descriptor_Write could return success at once and leave the file empty.
    descriptor->dirty = true;
    error = Descriptor_Write(descriptor, {});
    // A file without a complete descriptor is not left behind. The caller gets the error of the
    // write, while a failed deletion is only logged.
    if (DiskLib_Failed(error) && File_Unlink(descriptor->path) != 0) {
        Logged(FIO_ERROR,
               "DISKLIB-DSCPTR: Additional error while deleting descriptor \"%s\": %s (%d)\n",
               descriptor->path);
    }
    return error;
}
