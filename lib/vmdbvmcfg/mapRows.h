// How the values of the configuration tree are moved, in either direction.
//
// Most of the mapping is data: a row names a node, its key, its type and its default, and one
// walker reads all of them from the configuration into the tree, or writes them back. Where a
// device has rules of its own, its module asks `transfer->writes` and uses the calls below the
// walker.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/config/cfgView.h"
#include "lib/vmdb/vmdb.h"
#include "lib/vmdbvmcfg/deviceIndex.h"

// One read of the configuration into the tree, or one write of the tree into the configuration.
struct VmdbVmCfgTransfer {
    VmdbCtx* vmdb;  // at the tree's root, which stays its current path
    CfgView* view;
    int32_t configVersion;
    int32_t hwVersion;
    bool writes = false;

    // Of a read:
    std::string configPath;
    VmdbVmCfgSeenSet seen;
    int32_t hardDisks = 0;  // those published so far, on all buses
    int32_t cdroms = 0;
    bool devicesChanged = false;  // since the last read

    // Of a write:
    VmdbVmCfgDevIndex devices;
    bool changed = false;  // the configuration
    // See VmdbVmCfg_CfgWrite and VmdbVmCfg_CfgRehearse.
    const std::map<std::string, std::string>* unchanged = nullptr;
    std::map<std::string, std::string>* rehearsed = nullptr;
};

enum class VmdbVmCfgType {
    Str,
    Name,       // a string that is never empty: an empty node leaves the key alone
    Plain,      // in the unencrypted section of the file
    Encrypted,  // in the encrypted section
    Bool,
    Int,
    Int64,
    Word,  // one of the row's words
};

// A word of the configuration and its node's value, which is the same unless it is given. A last
// row without a word stands for every word that isn't listed.
struct VmdbVmCfgEnumRow {
    const char* word;
    const char* value = nullptr;
};

enum class VmdbVmCfgWay { Both, ReadOnly, WriteOnly };

struct VmdbVmCfgRow {
    const char* path;  // below the rows' common node
    const char* key;   // "%s" stands for the device's own key, such as "ethernet0"
    VmdbVmCfgType type;
    const char* defaultValue = nullptr;  // of the key; numbers and booleans are 0 without one
    std::span<const VmdbVmCfgEnumRow> words = {};
    VmdbVmCfgWay way = VmdbVmCfgWay::Both;
};

// Moves the values of all rows. `node` is empty or ends with "/". The first failure ends it.
//
// Reading: a word that isn't listed counts as the default, with a warning. Writing: a key whose
// value, or default, equals the node's stays as it is, and no key is removed. A string that isn't
// set leaves its key alone. A word row fails with VMDB_ERROR without a value, and with
// VMDB_NO_SCHEMA for a value that no row has.
VmdbError VmdbVmCfgMapRows(VmdbVmCfgTransfer* transfer, const std::string& node,
                           std::span<const VmdbVmCfgRow> rows, const std::string& device = "");

// ---- Single values ---------------------------------------------------------------------------

// The row of that word, without regard to case; the last one if that stands for all others; else
// null.
const VmdbVmCfgEnumRow* VmdbVmCfgFindWord(std::span<const VmdbVmCfgEnumRow> words,
                                          const std::optional<std::string>& word);
const char* VmdbVmCfgValueOf(const VmdbVmCfgEnumRow& row);

// These write a node when it has another value.
VmdbError VmdbVmCfgSetString(VmdbVmCfgTransfer* transfer, const std::string& path, VmdbValue value);
VmdbError VmdbVmCfgSetInt(VmdbVmCfgTransfer* transfer, const std::string& path, int64_t value);
VmdbError VmdbVmCfgSetBool(VmdbVmCfgTransfer* transfer, const std::string& path, bool value);

// These set a key when the configuration answers something else. An absent string equals the empty
// one.
void VmdbVmCfgWriteStringValue(VmdbVmCfgTransfer* transfer, const std::string& key,
                               const char* defaultValue, const std::string& value);
void VmdbVmCfgWriteBoolValue(VmdbVmCfgTransfer* transfer, const std::string& key, bool defaultValue,
                             bool value);
void VmdbVmCfgWriteIntValue(VmdbVmCfgTransfer* transfer, const std::string& key,
                            int32_t defaultValue, int32_t value);
void VmdbVmCfgUnset(VmdbVmCfgTransfer* transfer, const std::string& key);

// ---- Arrays ----------------------------------------------------------------------------------

// The paths of all elements of `array` ("sharedFolder/").
VmdbError VmdbVmCfgListPaths(VmdbCtx* context, const std::string& array,
                             std::vector<std::string>* paths);
// Removes the elements that aren't in `seen`.
VmdbError VmdbVmCfgRemoveOthers(VmdbCtx* context, const std::vector<std::string>& paths,
                                const VmdbVmCfgSeenSet& seen);
VmdbError VmdbVmCfgRemoveOthers(VmdbCtx* context, const std::string& array,
                                const VmdbVmCfgSeenSet& seen);

struct VmdbVmCfgElement {
    std::string path;  // with its final "/"
    uint32_t number;   // "#1f" is 31
};
// The elements whose names are numbers, in the order of these.
VmdbError VmdbVmCfgListElements(VmdbCtx* context, const std::string& array,
                                std::vector<VmdbVmCfgElement>* elements);
// "sharedFolder/#1f/"
std::string VmdbVmCfgElementPath(const std::string& array, uint32_t number);

// The number of elements that a key tells, from 0 to kVmdbVmCfgMaxElements.
uint32_t VmdbVmCfgGetCount(VmdbVmCfgTransfer* transfer, const std::string& key);
// A count that a file or a client got wrong must not fill the tree, nor hold up the machine.
inline constexpr uint32_t kVmdbVmCfgMaxElements = 1024;
