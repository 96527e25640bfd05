/*
 * Picks the image of tools that fits a guest and gives its path. ToolsISO_Select has ChooseName
 * find the name, from the manifest in the directory of images if that can be read, otherwise from
 * the built-in table; a hint replaces the guest's own entry but must be known to the same source.
 * LoadMap checks the manifest's signature before it parses the text. Every failure ends as an
 * empty name, and so as no image. ToolsISO_GetGuestImageName uses the table alone.
 */
#include "lib/toolsversion/toolsImageSelect.h"

#include <algorithm>
#include <cctype>
#include <map>
#include <vector>

#include "lib/dict/dictionary.h"
#include "lib/iso9660/iso9660.h"
#include "lib/log/log.h"
#include "lib/string/strUtil.h"
#include "lib/toolsversion/toolsImage.h"
#include "lib/user/msgList.h"

namespace {

constexpr char kEnding[] = ".iso";

struct Row {
    // The file on the host; null for systems that are known but have no image.
    const char* image;
    // What ToolsISO_GetGuestImageName tells. It differs from `image` only for winPre2k.iso, which
    // goes by windows.iso.
    const char* guestName;
    std::vector<const char*> systems;  // by the names of "guestOS"
};
const std::vector<Row>& Table() {
    // Built on first use and never changed, so pointers to rows, as FindRow returns them, stay
    // good.
    static const std::vector<Row> rows = {
        {"winPre2k.iso", "windows.iso", {"win95", "win98", "winMe", "nt4"}},
        {"windows.iso",
         "windows.iso",
         {"win2000", "whistler", "winNetBusiness", "winVista", "longhorn", "windows7", "windows8",
          "windows9", "winXPPro-64", "winNetDatacenter-64", "winVista-64", "longhorn-64",
          "windows7-64", "windows7Server64Guest", "windows8-64", "windows8srv-64", "windows9-64",
          "windows9srv-64", "winHyperV"}},
        {nullptr, nullptr, {"zulkernel", "zulkernel5", "zulkernel6", "zulkernel65", "zulkernel7"}},
        {"linux.iso",
         "linux.iso",
         {"other24xlinux",    "asianux3",        "debian10",        "rhel6",
          "ubuntu",           "centos",          "oraclelinux",     "other3xlinux",
          "centos6",          "oraclelinux6",    "other4xlinux",    "linux",
          "other24xlinux-64", "asianux3-64",     "debian10-64",     "rhel6-64",
          "centos-64",        "oraclelinux-64",  "asianux5-64",     "centos6-64",
          "centos7-64",       "oraclelinux6-64", "oraclelinux7-64", "other4xlinux-64",
          "zorvan-glimra-64", "centos8-64",      "oraclelinux8-64", "amazonlinux2-64",
          "otherlinux-64"}},
        {"solaris.iso",
         "solaris.iso",
         {"solaris6", "solaris8", "solaris9", "solaris10", "solaris10-64", "solaris11-64"}},
        {"freebsd.iso",
         "freebsd.iso",
         {"freeBSD", "freeBSD-64", "freeBSD11", "freeBSD11-64", "freeBSD12", "freeBSD12-64"}},
        {"netware.iso", "netware.iso", {"netware4", "netware5", "netware6"}},
        {"darwin.iso",
         "darwin.iso",
         {"darwin", "darwin10", "darwin11", "darwin-64", "darwin10-64", "darwin11-64",
          "darwin12-64", "darwin13-64", "darwin14-64", "darwin15-64", "darwin16-64", "darwin17-64",
          "darwin18-64"}},
    };
    return rows;
}

const Row* FindRow(GuestOSId guest) {
    for (const Row& row : Table()) {
        for (const char* const system : row.systems) {
            // Compares IDs and not names, so another name for the same system finds its row too.
            // An unknown guest must match nothing, even if a name in the table comes back as
            // unknown itself.
            if (GuestOS_FromName(system) == guest && guest != GUEST_OS_UNKNOWN) {
                return &row;
            }
        }
    }
    return nullptr;
}

using ImageMap = std::map<std::string, std::string, ToolsNameLess>;  // images by system

// Empty for a list that can't be trusted or read.
ImageMap LoadMap(const std::string& path, const std::vector<uint8_t>& text, ToolsISOTrust need,
                 const ZlkSignTrust& trust) {
    std::vector<uint8_t> signature;
    std::string error;
    // A signature that is there must be good, whatever `need` says; `need` decides only what
    // happens when none can be read.
    if (ToolsISO_ReadFile(path + ".sig", &signature)) {
        if (!ZlkSign_VerifyData(signature, text, trust, &error)) {
            Log("ToolsISO: Error signature check failed for Tools image map '%s'.\n", path.c_str());
            return {};
        }
    } else if (need == ToolsISOTrust::Signed) {
        Log("ToolsISO: Unable to read signature file '%s.sig'.\n", path.c_str());
        return {};
    }
    const DictionaryPtr dict = Dictionary_Create();
    MsgList messages;
    // Parses the same bytes that were verified above. Reading the file again could bring in other
    // text.
    if (!Dictionary_LoadFromBufferMsgs(dict.get(), std::string(text.begin(), text.end()),
                                       DictionaryKeep::Nothing, &messages)) {
        Log("ToolsISO: Error loading dictionary from Tools image map '%s'.\n", path.c_str());
        return {};
    }
    ImageMap images;
    Dictionary_Iterate(
        dict.get(),
        [&](const std::string& name, const std::string& image, int) {
            // The map ignores case, so names that differ only in case share an entry and the last
            // one visited stays.
            images[name] = image;
            return true;
        },
        false);
    return images;
}

// Searches the images, not the systems, since a hint names an image; case doesn't matter here.
bool IsListed(const ImageMap& images, const std::string& name) {
    return std::ranges::any_of(
        images, [&](const auto& item) { return StrUtil_EqualsNoCase(item.second, name); });
}

std::string ChooseName(const std::string& directory, const std::string& guestOS,
                       const std::optional<std::string>& hint, ToolsISOTrust need,
                       const ZlkSignTrust& trust) {
    const std::string path = directory + "isoimages_manifest.txt";
    std::vector<uint8_t> text;
    // Stays true for a manifest that LoadMap rejects. The map is then empty, and every hint and
    // guest fails instead of falling back to the table.
    const bool hasMap = ToolsISO_ReadFile(path, &text);
    const ImageMap images = hasMap ? LoadMap(path, text, need, trust) : ImageMap();
    if (hint) {
        const bool isKnown =
            hasMap ? IsListed(images, *hint) : std::ranges::any_of(Table(), [&](const Row& row) {
                return row.image != nullptr && *hint == row.image;
            });
        // Being listed isn't enough, as the manifest's entries are free text. The second check
        // keeps slashes out, so the path can't lead out of the directory.
        if (!isKnown || !ToolsISO_IsValidImageName(*hint)) {
            Log("ToolsISO: Error invalid hint '%s' for Tools image.\n", hint->c_str());
            return {};
        }
        return *hint;
    }
    if (!hasMap) {
        // Here the name is turned into an ID, while the manifest is searched for the name itself.
        // An unknown guest and a system without an image both give an empty name.
        const Row* const row = FindRow(GuestOS_FromName(guestOS.c_str()));
        return row == nullptr || row->image == nullptr ? "" : row->image;
    }
    const auto image = images.find(guestOS);
    if (image == images.end()) {
        Log("ToolsISO: Guest '%s' not found in Tools image map file '%s'\n", guestOS.c_str(),
            path.c_str());
        return {};
    }
    if (!ToolsISO_IsValidImageName(image->second)) {
        Log("ToolsISO: Error Tools image map file '%s' contains invalid Tools image name: '%s'\n",
            path.c_str(), image->second.c_str());
        return {};
    }
    return image->second;
}

}  // namespace

std::optional<ToolsISOImage> ToolsISO_Select(const std::string& libDir, const std::string& guestOS,
                                             const std::optional<std::string>& hint,
                                             ToolsISOTrust need, const ZlkSignTrust& trust) {
    const std::string directory = libDir + "/isoimages/";
    const std::string name = ChooseName(directory, guestOS, hint, need, trust);
    if (name.empty()) {
        return {};
    }
    Log("ToolsISO: Selected Tools ISO '%s' for '%s' guest.\n", name.c_str(), guestOS.c_str());
    // For "linux.iso" the short name is "linux". Every name that gets here ends in ".iso", so
    // rfind finds a dot. The extensions follow the guest and not the image, even when a hint has
    // chosen it.
    return ToolsISOImage{directory + name, name.substr(0, name.rfind('.')),
                         static_cast<uint32_t>(GuestOS_IsWindows(GuestOS_FromName(guestOS.c_str()))
                                                   ? ISO9660_JOLIET
                                                   : ISO9660_ROCK_RIDGE)};
}

std::optional<std::string> ToolsISO_SelectImage(const std::string& libDir,
                                                const std::string& guestOS,
                                                const std::optional<std::string>& hint,
                                                bool validate) {
    // Without `validate` an unsigned manifest will do, but one with a bad signature still gives no
    // image.
    const std::optional<ToolsISOImage> image = ToolsISO_Select(
        libDir, guestOS, hint, validate ? ToolsISOTrust::Signed : ToolsISOTrust::SignedIfPossible);
    return image ? std::optional(image->path) : std::nullopt;
}

// For "nt4" this gives windows.iso, although the table's image for it is winPre2k.iso. Null for
// unknown guests and those without an image; the string is a literal and must not be freed.
const char* ToolsISO_GetGuestImageName(GuestOSId guest) {
    const Row* const row = FindRow(guest);
    return row == nullptr ? nullptr : row->guestName;
}

bool ToolsISO_IsValidImageName(const std::string& name) {
    // Five characters are ".iso" and at least one before it.
    constexpr size_t kMinLength = 5, kMaxLength = 255;
    return name.size() >= kMinLength && name.size() <= kMaxLength && name.ends_with(kEnding) &&
           std::ranges::all_of(name, [](unsigned char c) {
               // The type is unsigned because isalnum is undefined for negative values, and the
               // limit of 0x80 keeps out letters that a locale may add. The ending must be in
               // lower case: "linux.ISO" fails.
               return (c < 0x80 && isalnum(c) != 0) || c == '-' || c == '.' || c == '_';
           });
}
