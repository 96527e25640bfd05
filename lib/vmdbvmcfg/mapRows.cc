#include "lib/vmdbvmcfg/mapRows.h"

#include <algorithm>
#include <cstdlib>

#include "lib/log/log.h"
#include "lib/string/strUtil.h"
#include "lib/vmdb/vmdbPath.h"

namespace {

using enum VmdbVmCfgType;

CfgSection SectionOf(VmdbVmCfgType type) {
    return type == Plain       ? CfgSection::Plain
           : type == Encrypted ? CfgSection::Encrypted
                               : CfgSection::Current;
}

int64_t DefaultNumber(const VmdbVmCfgRow& row) {
    return row.defaultValue == nullptr ? 0 : strtoll(row.defaultValue, nullptr, 10);
}

// ---- From the configuration into the tree ----------------------------------------------------

VmdbError ReadWord(VmdbVmCfgTransfer* transfer, const std::string& path, const std::string& key,
                   const VmdbVmCfgRow& row) {
    const std::optional<std::string> word = transfer->view->GetString(row.defaultValue, key);
    const VmdbVmCfgEnumRow* found = VmdbVmCfgFindWord(row.words, word);
    if (word && !word->empty() && (found == nullptr || found->word == nullptr)) {
        Warning("Value `%s' for variable `%s' is not valid.\n", word->c_str(), key.c_str());
    }
    if (found == nullptr && row.defaultValue != nullptr) {
        found = VmdbVmCfgFindWord(row.words, row.defaultValue);
    }
    return found == nullptr ? VMDB_SUCCESS
                            : VmdbVmCfgSetString(transfer, path, VmdbVmCfgValueOf(*found));
}

VmdbError ReadRow(VmdbVmCfgTransfer* transfer, const std::string& path, const std::string& key,
                  const VmdbVmCfgRow& row) {
    CfgView* const view = transfer->view;
    switch (row.type) {
        case Str:
        case Name:
        case Plain:
        case Encrypted:
            return VmdbVmCfgSetString(transfer, path,
                                      view->GetString(row.defaultValue, key, SectionOf(row.type)));
        case Bool:
            return VmdbVmCfgSetBool(transfer, path, view->GetBool(DefaultNumber(row) != 0, key));
        case Int:
            return VmdbVmCfgSetInt(transfer, path,
                                   view->GetInt32(static_cast<int32_t>(DefaultNumber(row)), key));
        case Int64:
            return VmdbVmCfgSetInt(transfer, path, view->GetInt64(DefaultNumber(row), key));
        case Word:
            return ReadWord(transfer, path, key, row);
    }
    return VMDB_BAD_TYPE;
}

// ---- From the tree into the configuration ----------------------------------------------------

// Whether a key that differs is to be set, or removed. Notes it instead in a rehearsal.
const std::string kRemoved(1, '\0');
bool MaySet(VmdbVmCfgTransfer* transfer, const std::string& key, const std::string& text) {
    if (transfer->rehearsed != nullptr) {
        transfer->rehearsed->insert_or_assign(key, text);
        return false;
    }
    if (transfer->unchanged != nullptr) {
        const auto found = transfer->unchanged->find(key);
        if (found != transfer->unchanged->end() && found->second == text) {
            return false;
        }
    }
    transfer->changed = true;
    return true;
}

void WriteText(VmdbVmCfgTransfer* transfer, const std::string& key, const char* defaultValue,
               const std::string& value, CfgSection section) {
    // The program's own default of a key may be another one. That it isn't in the tree is no
    // change.
    const bool isLeftOut =
        value == (defaultValue == nullptr ? "" : defaultValue) && transfer->view->NotSet(key);
    if (!isLeftOut && transfer->view->GetString(defaultValue, key, section).value_or("") != value &&
        MaySet(transfer, key, value)) {
        transfer->view->SetString(value.c_str(), key, section);
    }
}

VmdbError WriteWord(VmdbVmCfgTransfer* transfer, const std::string& path, const std::string& key,
                    const VmdbVmCfgRow& row) {
    std::string value;
    VMDB_TRY(Vmdb_Get(transfer->vmdb, path, &value));
    if (value.empty()) {
        return VMDB_ERROR;
    }
    const auto found = std::ranges::find_if(
        row.words, [&](const VmdbVmCfgEnumRow& word) { return value == VmdbVmCfgValueOf(word); });
    if (found == row.words.end()) {
        return VMDB_NO_SCHEMA;
    }
    if (found->word != nullptr) {
        VmdbVmCfgWriteStringValue(transfer, key, row.defaultValue, found->word);
    }
    return VMDB_SUCCESS;
}

VmdbError WriteRow(VmdbVmCfgTransfer* transfer, const std::string& path, const std::string& key,
                   const VmdbVmCfgRow& row) {
    switch (row.type) {
        case Str:
        case Name:
        case Plain:
        case Encrypted: {
            std::optional<std::string> value;
            const VmdbError read = Vmdb_AllocGet(transfer->vmdb, path, &value);
            VMDB_TRY(read);
            if (value || (read == VMDB_SUCCESS && row.type != Name)) {
                WriteText(transfer, key, row.defaultValue, value.value_or(""), SectionOf(row.type));
            }
            return VMDB_SUCCESS;
        }
        case Bool: {
            bool value;
            VMDB_TRY(Vmdb_GetBool(transfer->vmdb, path, &value));
            VmdbVmCfgWriteBoolValue(transfer, key, DefaultNumber(row) != 0, value);
            return VMDB_SUCCESS;
        }
        case Int: {
            int32_t value;
            VMDB_TRY(Vmdb_GetInt(transfer->vmdb, path, &value));
            VmdbVmCfgWriteIntValue(transfer, key, static_cast<int32_t>(DefaultNumber(row)), value);
            return VMDB_SUCCESS;
        }
        case Int64: {
            int64_t value;
            VMDB_TRY(Vmdb_GetLong(transfer->vmdb, path, &value));
            if (transfer->view->GetInt64(DefaultNumber(row), key) != value &&
                MaySet(transfer, key, std::to_string(value))) {
                transfer->view->SetInt64(value, key);
            }
            return VMDB_SUCCESS;
        }
        case Word:
            return WriteWord(transfer, path, key, row);
    }
    return VMDB_BAD_TYPE;
}

}  // namespace

VmdbError VmdbVmCfgMapRows(VmdbVmCfgTransfer* transfer, const std::string& node,
                           std::span<const VmdbVmCfgRow> rows, const std::string& device) {
    std::string path;
    std::string key;
    for (const VmdbVmCfgRow& row : rows) {
        if (row.way == (transfer->writes ? VmdbVmCfgWay::ReadOnly : VmdbVmCfgWay::WriteOnly)) {
            continue;
        }
        path.assign(node).append(row.path);
        const std::string_view format = row.key;
        const size_t at = device.empty() ? std::string_view::npos : format.find('%');
        key = format.substr(0, at);
        if (at != std::string_view::npos) {
            key.append(device).append(format.substr(at + 2));
        }
        VMDB_TRY(transfer->writes ? WriteRow(transfer, path, key, row)
                                  : ReadRow(transfer, path, key, row));
    }
    return VMDB_SUCCESS;
}

// ---- Single values ---------------------------------------------------------------------------

const VmdbVmCfgEnumRow* VmdbVmCfgFindWord(std::span<const VmdbVmCfgEnumRow> words,
                                          const std::optional<std::string>& word) {
    const auto found = std::ranges::find_if(words, [&](const VmdbVmCfgEnumRow& row) {
        return row.word == nullptr || (word && StrUtil_EqualsNoCase(*word, row.word));
    });
    return found == words.end() ? nullptr : &*found;
}

const char* VmdbVmCfgValueOf(const VmdbVmCfgEnumRow& row) {
    return row.value != nullptr ? row.value : row.word;
}

VmdbError VmdbVmCfgSetString(VmdbVmCfgTransfer* transfer, const std::string& path,
                             VmdbValue value) {
    bool changed;
    const VmdbError result = Vmdb_SetIfModified(transfer->vmdb, path, value, &changed);
    transfer->devicesChanged |= changed && path.starts_with("dev/");
    return result;
}
VmdbError VmdbVmCfgSetInt(VmdbVmCfgTransfer* transfer, const std::string& path, int64_t value) {
    return VmdbVmCfgSetString(transfer, path, std::to_string(value));
}
VmdbError VmdbVmCfgSetBool(VmdbVmCfgTransfer* transfer, const std::string& path, bool value) {
    return VmdbVmCfgSetString(transfer, path, value ? "1" : "0");
}

void VmdbVmCfgWriteStringValue(VmdbVmCfgTransfer* transfer, const std::string& key,
                               const char* defaultValue, const std::string& value) {
    WriteText(transfer, key, defaultValue, value, CfgSection::Current);
}

void VmdbVmCfgWriteBoolValue(VmdbVmCfgTransfer* transfer, const std::string& key, bool defaultValue,
                             bool value) {
    if (transfer->view->GetBool(defaultValue, key) != value &&
        MaySet(transfer, key, value ? "TRUE" : "FALSE")) {
        transfer->view->SetBool(value, key);
    }
}

void VmdbVmCfgWriteIntValue(VmdbVmCfgTransfer* transfer, const std::string& key,
                            int32_t defaultValue, int32_t value) {
    if (transfer->view->GetInt32(defaultValue, key) != value &&
        MaySet(transfer, key, std::to_string(value))) {
        transfer->view->SetInt32(value, key);
    }
}

void VmdbVmCfgUnset(VmdbVmCfgTransfer* transfer, const std::string& key) {
    if (!transfer->view->NotSet(key) && MaySet(transfer, key, kRemoved)) {
        transfer->view->Unset(key);
    }
}

// ---- Arrays ----------------------------------------------------------------------------------

VmdbError VmdbVmCfgListPaths(VmdbCtx* context, const std::string& array,
                             std::vector<std::string>* paths) {
    paths->clear();
    std::string element = array + "#/";
    VmdbError next;
    while ((next = Vmdb_GetNextSibling(context, element, &element)) == VMDB_SUCCESS) {
        paths->push_back(element);
    }
    return next;
}

VmdbError VmdbVmCfgRemoveOthers(VmdbCtx* context, const std::vector<std::string>& paths,
                                const VmdbVmCfgSeenSet& seen) {
    for (const std::string& path : paths) {
        if (!seen.contains(path)) {
            VMDB_TRY(Vmdb_Unset(context, path));
        }
    }
    return VMDB_SUCCESS;
}

VmdbError VmdbVmCfgRemoveOthers(VmdbCtx* context, const std::string& array,
                                const VmdbVmCfgSeenSet& seen) {
    std::vector<std::string> paths;
    VMDB_TRY(VmdbVmCfgListPaths(context, array, &paths));
    return VmdbVmCfgRemoveOthers(context, paths, seen);
}

VmdbError VmdbVmCfgListElements(VmdbCtx* context, const std::string& array,
                                std::vector<VmdbVmCfgElement>* elements) {
    elements->clear();
    std::vector<std::string> paths;
    VMDB_TRY(VmdbVmCfgListPaths(context, array, &paths));
    for (const std::string& path : paths) {
        const std::optional<uint64_t> number =
            VmdbUtil_ParseIndex(VmdbUtil_GetLastComponent(path).substr(1));
        if (!number) {
            continue;
        }
        if (*number >= kVmdbVmCfgMaxElements) {
            return VMDB_BAD_ARGUMENT;
        }
        elements->push_back({path, static_cast<uint32_t>(*number)});
    }
    std::ranges::stable_sort(*elements, {}, &VmdbVmCfgElement::number);
    return VMDB_SUCCESS;
}

std::string VmdbVmCfgElementPath(const std::string& array, uint32_t number) {
    return array + "#" + VmdbUtil_FormatIndex(number) + "/";
}

uint32_t VmdbVmCfgGetCount(VmdbVmCfgTransfer* transfer, const std::string& key) {
    return static_cast<uint32_t>(
        std::clamp<int64_t>(transfer->view->GetInt32(0, key), 0, int64_t{kVmdbVmCfgMaxElements}));
}
