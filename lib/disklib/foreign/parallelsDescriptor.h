// The XML file that describes a Parallels disk with snapshots. The disk's sectors are divided into
// storages, and each storage has one image file for each snapshot.
//
// Any thread. Parsing blocks, and needs the host's XML parser (lib/xml/libXml.h).
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

inline constexpr char PARALLELS_DESCRIPTOR_NAME[] = "DiskDescriptor.xml";

struct ParallelsImage {
    std::string guid;  // of its snapshot
    std::string type;  // "Compressed" for a sparse image
    std::string file;
};

// In sectors.
struct ParallelsStorage {
    uint32_t start = 0;
    uint32_t end = 0;
    uint32_t blockSize = 0;
    std::vector<ParallelsImage> images;
};

struct ParallelsDiskDescriptor {
    uint32_t diskSize = 0;
    uint32_t cylinders = 0;
    uint32_t heads = 0;
    uint32_t sectors = 0;
    uint32_t padding = 0;                        // the sectors of the first image before the disk's
    std::map<std::string, std::string> parents;  // by the GUID of a snapshot, that of its parent
    std::vector<ParallelsStorage> storages;
};

// One extent of a snapshot.
struct ParallelsLinkInfo {
    ParallelsImage image;
    uint32_t start;
    uint32_t end;
};

// Empty when anything that is needed is missing or malformed.
std::optional<ParallelsDiskDescriptor> ParallelsParserParse(const std::string& path);
// The extents of the snapshot that has an image of that name, in order. Empty unless they cover the
// disk exactly.
std::vector<ParallelsLinkInfo> ParallelsParserGetLinkInfo(const ParallelsDiskDescriptor& descriptor,
                                                          const std::string& file);
// A file of the snapshot's parent, or "" when it has none. Empty when the descriptor doesn't tell.
std::optional<std::string> ParallelsParserGetParent(const ParallelsDiskDescriptor& descriptor,
                                                    const std::string& guid);
