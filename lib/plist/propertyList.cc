/*
 * Turns an XML property list into a tree of CFType values. CFPropertyListCreateFromXMLData has
 * libxml2 parse the text, turns away documents that declare entities, and hands the first element
 * inside "plist" to Converter. Converter descends through dictionaries and arrays, and one invalid
 * value anywhere makes the whole result empty. The strings are copied out, so nothing in the tree
 * depends on the libxml2 document, which is freed on return.
 */
#include "lib/plist/propertyList.h"

#include <strings.h>

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <memory>

#include "lib/log/log.h"
#include "lib/misc/encoding/base64.h"
#include "lib/string/strUtil.h"
#include "lib/xml/libXml.h"

namespace {

constexpr time_t kAbsoluteTimeOrigin = 978307200;  // 2001-01-01T00:00:00Z as Unix time

// --- Elements ---

bool IsNamed(const xmlNode* node, const char* name) {
    // Ignores case, so <FALSE/> is as good as <false/>.
    return strcasecmp(reinterpret_cast<const char*>(node->name), name) == 0;
}

// The first element of a list of siblings.
const xmlNode* FirstElement(const xmlNode* node) {
    // Steps over the white space, other text and comments between elements.
    while (node != nullptr && node->type != XML_ELEMENT_NODE) {
        node = node->next;
    }
    return node;
}

// Starts from 2001-01-01T00:00:00 and overwrites as many fields as the text supplies. "2002"
// becomes 2002-01-01, 365 * 86400 = 31536000 seconds after the origin, and an empty text becomes
// 0.
std::optional<CFType> ParseDate(const std::string& text) {
    int year = 2001;
    tm time = {.tm_mday = 1};
    int month = 1;
    // Fields that aren't there keep their value.
    sscanf(text.c_str(), "%d-%d-%dT%d:%d:%dZ", &year, &month, &time.tm_mday, &time.tm_hour,
           &time.tm_min, &time.tm_sec);
    // The minus sign is also the separator, but a leading one is read as part of the number:
    // "-1-1-1" gives the year -1.
    if (year < 0 || month < 0) {
        return {};
    }
    time.tm_year = year - 1900;
    time.tm_mon = month - 1;
    errno = 0;
    const time_t seconds = timegm(&time);
    // -1 is also the proper result for 1969-12-31T23:59:59Z, so errno, cleared before the call,
    // tells an error from that date.
    if (seconds == -1 && errno != 0) {
        return {};
    }
    return CFType{CFDate{static_cast<double>(seconds - kAbsoluteTimeOrigin)}};
}

// Converts one element and, through Dictionary and Array, all that lies below it. It keeps only a
// reference to the library's functions, which must outlive it.
class Converter {
  public:
    explicit Converter(const LibXml& xml) : xml_(xml) {}

    std::optional<CFType> parsePlistElementNode(const xmlNode* node) const {
        // Containers and booleans come first because they don't need their text collected.
        if (IsNamed(node, "dict")) {
            return Dictionary(node);
        }
        if (IsNamed(node, "array")) {
            return Array(node);
        }
        if (IsNamed(node, "true") || IsNamed(node, "false")) {
            return CFType{IsNamed(node, "true")};
        }
        std::optional<std::string> text = Text(node);
        if (!text) {
            return {};
        }
        if (IsNamed(node, "data")) {
            std::optional<CFData> bytes = Base64_EasyDecode(*text);
            return bytes ? std::optional(CFType{std::move(*bytes)}) : std::nullopt;
        }
        if (IsNamed(node, "string")) {
            return CFType{std::move(*text)};
        }
        if (IsNamed(node, "date")) {
            return ParseDate(*text);
        }
        if (IsNamed(node, "real")) {
            return CFType{strtod(text->c_str(), nullptr)};
        }
        if (IsNamed(node, "integer")) {
            int64_t number;
            // The whole text has to be a number: "0x10" gives 16, "12abc" is refused.
            return StrUtil_ParseInt64(&number, *text) ? std::optional(CFType{number})
                                                      : std::nullopt;
        }
        Log("%s: Unknown element %s\n", __func__, reinterpret_cast<const char*>(node->name));
        return {};
    }

  private:
    std::optional<std::string> Text(const xmlNode* node) const {
        // The buffer is released on every way out, through the function pointer that the library
        // supplied.
        const std::unique_ptr<xmlBuffer, decltype(xml_.xmlBufferFree)> buffer(
            xml_.xmlBufferCreate(), xml_.xmlBufferFree);
        if (buffer == nullptr || xml_.xmlNodeBufGetContent(buffer.get(), node) != 0) {
            return {};
        }
        const xmlChar* text = xml_.xmlBufferContent(buffer.get());
        // The characters belong to the buffer, so they are copied into the result before it is
        // freed.
        return text == nullptr ? "" : reinterpret_cast<const char*>(text);
    }

    // Elements alternate between a key and its value. A last key without a value doesn't count.
    std::optional<CFType> Dictionary(const xmlNode* node) const {
        CFDictionary dictionary;
        std::optional<std::string> key;
        for (const xmlNode* child = FirstElement(node->children); child != nullptr;
             child = FirstElement(child->next)) {
            // Refuses both kinds of wrong order: a key where a value is due (true == true) and a
            // value where a key is due (false == false).
            if (IsNamed(child, "key") == key.has_value()) {
                return {};
            }
            if (!key) {
                key = Text(child);
                if (!key) {
                    return {};
                }
                continue;
            }
            std::optional<CFType> value = parsePlistElementNode(child);
            if (!value) {
                return {};
            }
            // When a key occurs twice, the later value wins. The reset is needed because an
            // optional that was moved from still counts as filled.
            dictionary.insert_or_assign(std::move(*key), std::move(*value));
            key.reset();
        }
        return CFType{std::move(dictionary)};
    }

    std::optional<CFType> Array(const xmlNode* node) const {
        CFArray array;
        for (const xmlNode* child = FirstElement(node->children); child != nullptr;
             child = FirstElement(child->next)) {
            // One bad member refuses the array, rather than being left out and shifting those
            // after it.
            std::optional<CFType> value = parsePlistElementNode(child);
            if (!value) {
                return {};
            }
            array.push_back(std::move(*value));
        }
        return CFType{std::move(array)};
    }

    const LibXml& xml_;
};

}  // namespace

const CFType* CFDictionaryGetValue(const CFType* type, std::string_view key) {
    const CFDictionary* dictionary = CFType_Get<CFDictionary>(type);
    if (dictionary == nullptr) {
        return nullptr;
    }
    // The map's comparator is transparent, so the lookup needs no temporary string.
    const auto entry = dictionary->find(key);
    return entry == dictionary->end() ? nullptr : &entry->second;
}

std::optional<CFType> CFPropertyListCreateFromXMLData(std::string_view xml, const char** error) {
    const char* ignored;
    // From here on, errors can be stored without asking whether the caller wants them.
    error = error == nullptr ? &ignored : error;
    const LibXml* library = LibXml_Load();
    if (library == nullptr) {
        *error = "Could not load libxml2.";
        return {};
    }
    // The length is passed as an int, so longer input is treated as unparsable. The flags keep
    // libxml2 off the network and from printing messages. Entity references are not replaced while
    // parsing, which leaves room to refuse them before Text would expand them.
    const std::unique_ptr<xmlDoc, decltype(library->xmlFreeDoc)> document(
        xml.size() > INT_MAX
            ? nullptr
            : library->xmlReadMemory(xml.data(), static_cast<int>(xml.size()), nullptr, nullptr,
                                     XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING),
        library->xmlFreeDoc);
    if (document == nullptr) {
        *error = "Could not parse XML data.";
        return {};
    }
    // Property lists have no entities of their own, and a few would expand to gigabytes.
    if (document->intSubset != nullptr && document->intSubset->entities != nullptr) {
        *error = "Could not parse XML data.";
        return {};
    }
    const xmlNode* root = library->xmlDocGetRootElement(document.get());
    if (root == nullptr) {
        *error = "Parse resulted in empty tree.";
        return {};
    }
    *error = nullptr;
    // Only the first element counts: <true/><false/> gives true. A different root or an empty
    // "plist" gives nothing, with `error` left null.
    const xmlNode* value = IsNamed(root, "plist") ? FirstElement(root->children) : nullptr;
    return value == nullptr ? std::nullopt : Converter(*library).parsePlistElementNode(value);
}
