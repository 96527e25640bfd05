/*
 * Turns the XML descriptor of a Parallels disk into a ParallelsDiskDescriptor, then answers from
 * it which image files make up a snapshot and which file its parent has. ParallelsParserParse
 * reads the text, has libxml2 build a tree, and runs the readers for parameters, snapshots and
 * storages in turn; the first that fails voids the result. The two queries need just the finished
 * descriptor. Parsing checks that values are there and well-formed, while
 * ParallelsParserGetLinkInfo checks that the storages fit together.
 */
#include "lib/disklib/foreign/parallelsDescriptor.h"

#include <algorithm>
#include <memory>

#include "lib/file/fileIO.h"
#include "lib/string/strUtil.h"
#include "lib/xml/libXml.h"

namespace {

constexpr char kNoParent[] = "{00000000-0000-0000-0000-000000000000}";
// 16 MiB. The whole text is held in memory, and this bound also keeps its length within the int
// that xmlReadMemory takes.
constexpr int64_t kMaxFileBytes = 16 << 20;

using Nodes = std::vector<const xmlNode*>;

bool IsElement(const xmlNode* node, std::string_view name) {
    return node->type == XML_ELEMENT_NODE && name == reinterpret_cast<const char*>(node->name);
}

// Adds the elements of that name, at any depth. The parser limits the depth.
void FindAll(const xmlNode* siblings, std::string_view name, Nodes* found) {
    // A null list finds nothing, which is how a document that failed to parse ends up as a missing
    // Disk_Parameters.
    for (const xmlNode* node = siblings; node != nullptr; node = node->next) {
        if (IsElement(node, name)) {
            found->push_back(node);
        }
        if (node->type == XML_ELEMENT_NODE) {
            FindAll(node->children, name, found);
        }
    }
}

Nodes Children(const Nodes& parents, std::string_view name) {
    Nodes found;
    for (const xmlNode* const parent : parents) {
        for (const xmlNode* node = parent->children; node != nullptr; node = node->next) {
            if (IsElement(node, name)) {
                found.push_back(node);
            }
        }
    }
    return found;
}

Nodes Anywhere(const xmlNode* root, std::string_view name) {
    Nodes found;
    FindAll(root, name, &found);
    return found;
}

// The text of the child of that name. Entities that the file declares itself are not followed.
bool ReadText(const xmlNode* parent, std::string_view name, std::string* text) {
    const Nodes found = Children({parent}, name);
    // The first element of that name counts, and of it just the first node: an empty element
    // fails, and text after an inner comment is not read. White space is kept.
    const xmlNode* const child = found.empty() ? nullptr : found.front()->children;
    if (child == nullptr ||
        (child->type != XML_TEXT_NODE && child->type != XML_CDATA_SECTION_NODE)) {
        return false;
    }
    *text = reinterpret_cast<const char*>(child->content);
    return true;
}

bool ReadNumber(const xmlNode* parent, std::string_view name, uint32_t* number) {
    std::string text;
    return ReadText(parent, name, &text) && StrUtil_ParseUint32(number, text);
}

bool ReadParameters(const xmlNode* root, ParallelsDiskDescriptor* descriptor) {
    const Nodes found = Anywhere(root, "Disk_Parameters");
    // The first Disk_Parameters supplies the values. Padding may be absent and then stays 0, but
    // one that is there must be a number.
    return !found.empty() && ReadNumber(found[0], "Disk_size", &descriptor->diskSize) &&
           ReadNumber(found[0], "Cylinders", &descriptor->cylinders) &&
           ReadNumber(found[0], "Heads", &descriptor->heads) &&
           ReadNumber(found[0], "Sectors", &descriptor->sectors) &&
           (Children(found, "Padding").empty() ||
            ReadNumber(found[0], "Padding", &descriptor->padding));
}

bool ReadSnapshots(const xmlNode* root, ParallelsDiskDescriptor* descriptor) {
    for (const xmlNode* const shot : Children(Anywhere(root, "Snapshots"), "Shot")) {
        std::string guid;
        std::string parent;
        // A GUID listed twice fails through emplace, since the map holds one parent for a
        // snapshot.
        if (!ReadText(shot, "GUID", &guid) || !ReadText(shot, "ParentGUID", &parent) ||
            !descriptor->parents.emplace(guid, parent).second) {
            return false;
        }
    }
    return !descriptor->parents.empty();
}

bool ReadStorages(const xmlNode* root, ParallelsDiskDescriptor* descriptor) {
    for (const xmlNode* const node : Children(Anywhere(root, "StorageData"), "Storage")) {
        ParallelsStorage& storage = descriptor->storages.emplace_back();
        for (const xmlNode* const child : Children({node}, "Image")) {
            ParallelsImage& image = storage.images.emplace_back();
            if (!ReadText(child, "GUID", &image.guid) || !ReadText(child, "Type", &image.type) ||
                !ReadText(child, "File", &image.file)) {
                return false;
            }
        }
        if (!ReadNumber(node, "Start", &storage.start) || !ReadNumber(node, "End", &storage.end) ||
            !ReadNumber(node, "Blocksize", &storage.blockSize) || storage.images.empty()) {
            return false;
        }
    }
    return !descriptor->storages.empty();
}

std::optional<std::string> ReadFile(const std::string& path) {
    FileIODescriptor file;
    // A failed open becomes -1, so the range test below covers it together with empty and
    // oversized files.
    const int64_t size =
        FileIO_Open(&file, path, FIO_READ, FIO_ACT_OPEN) == FIO_SUCCESS ? FileIO_GetSize(file) : -1;
    if (size <= 0 || size > kMaxFileBytes) {
        return std::nullopt;
    }
    std::string text(size, '\0');
    return FileIO_Read(file, text.data(), text.size()) == FIO_SUCCESS ? std::optional(text)
                                                                      : std::nullopt;
}

const ParallelsImage* FindImage(const ParallelsStorage& storage, std::string ParallelsImage::*field,
                                const std::string& value) {
    // The member pointer is the projection, so one search serves both guid and file. The result
    // points into the storage's own vector.
    const auto found = std::ranges::find(storage.images, value, field);
    return found != storage.images.end() ? &*found : nullptr;
}

const ParallelsImage* FindImage(const ParallelsDiskDescriptor& descriptor,
                                std::string ParallelsImage::*field, const std::string& value) {
    for (const ParallelsStorage& storage : descriptor.storages) {
        if (const ParallelsImage* const image = FindImage(storage, field, value)) {
            return image;
        }
    }
    return nullptr;
}

}  // namespace

std::optional<ParallelsDiskDescriptor> ParallelsParserParse(const std::string& path) {
    const LibXml* const xml = LibXml_Load();
    const std::optional<std::string> text = ReadFile(path);
    if (xml == nullptr || !text) {
        return std::nullopt;
    }
    // Entity references stay nodes of their own as XML_PARSE_NOENT is not set, and ReadText
    // refuses them. The deleter comes from the loaded library and is not called for a null
    // document.
    const std::unique_ptr<xmlDoc, decltype(xml->xmlFreeDoc)> document(
        xml->xmlReadMemory(text->data(), text->size(), nullptr, nullptr,
                           XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING),
        xml->xmlFreeDoc);
    const xmlNode* const root =
        document != nullptr ? xml->xmlDocGetRootElement(document.get()) : nullptr;
    ParallelsDiskDescriptor descriptor;
    if (!ReadParameters(root, &descriptor) || !ReadSnapshots(root, &descriptor) ||
        !ReadStorages(root, &descriptor)) {
        return std::nullopt;
    }
    return descriptor;
}

std::vector<ParallelsLinkInfo> ParallelsParserGetLinkInfo(const ParallelsDiskDescriptor& descriptor,
                                                          const std::string& file) {
    const ParallelsImage* const named = FindImage(descriptor, &ParallelsImage::file, file);
    std::vector<ParallelsLinkInfo> extents;
    // Goes on from where the last extent ended, whatever the order of the storages. With diskSize
    // 100 and storages 60-100 and 0-60, it finds the one that starts at 0, then the one at 60, and
    // stops at 100. An unknown file leaves named null and the result empty.
    for (uint32_t sector = 0; named != nullptr && sector < descriptor.diskSize;
         sector = extents.back().end) {
        const auto storage =
            std::ranges::find(descriptor.storages, sector, &ParallelsStorage::start);
        // A gap shows as no storage starting here. An end beyond sector guarantees progress, or
        // the loop could run forever; an end within diskSize makes the last extent stop exactly
        // there.
        if (storage == descriptor.storages.end() || storage->end <= sector ||
            storage->end > descriptor.diskSize) {
            return {};
        }
        const ParallelsImage* const image = FindImage(*storage, &ParallelsImage::guid, named->guid);
        if (image == nullptr) {
            return {};
        }
        extents.push_back({*image, sector, storage->end});
    }
    return extents;
}

std::optional<std::string> ParallelsParserGetParent(const ParallelsDiskDescriptor& descriptor,
                                                    const std::string& guid) {
    const auto parent = descriptor.parents.find(guid);
    if (parent == descriptor.parents.end()) {
        return std::nullopt;
    }
    if (parent->second == kNoParent) {
        return "";
    }
    // This is the parent's image in the first storage that has one. Given to
    // ParallelsParserGetLinkInfo, the name leads to the parent's GUID and so to its other files.
    const ParallelsImage* const image =
        FindImage(descriptor, &ParallelsImage::guid, parent->second);
    return image != nullptr ? std::optional(image->file) : std::nullopt;
}
