// Messages, answers and whole subtrees in the tree database.
#include "lib/vmdb/vmdbUtil.h"

#include <strings.h>

#include <algorithm>
#include <map>

#include "lib/log/log.h"
#include "lib/vmdb/vmdbPath.h"
#include "lib/vmdb/vmdbSchema.h"

namespace {

// By MsgFmt_ArgType.
constexpr const char* kArgTypes[] = {"invalid", "int32",   "int64",    "ptr32",    "ptr64",
                                     "float64", "string8", "string16", "string32", "errno"};

// The value of "input/choice" is the index into `buttons`. A row with one button has a null second
// entry, which readers must test for.
constexpr struct {
    const char* type;
    const char* buttons[2];
} kChoices[] = {
    {"ok", {"OK"}},
    {"yesNo", {"Yes", "No"}},
    {"okCancel", {"OK", "Cancel"}},
    {"retryCancel", {"Retry", "Cancel"}},
    {"retryAbort", {"Retry", "Abort"}},
};

// This depends on the order of the enum, in which the types from Int32 to String8 are adjacent.
// The invalid type and the wider strings are refused.
bool IsStorable(MsgFmt_ArgType type) {
    using enum MsgFmt_ArgType;
    return (type >= Int32 && type <= String8) || type == Errno;
}

// `at` ends with "/". Numbers get "integer", strings get "string", and an errno gets both.
// ReadArgument expects exactly this layout.
VmdbError WriteArgument(VmdbCtx* context, const std::string& at, const MsgFmt_Arg& arg) {
    if (!IsStorable(arg.type)) {
        return VMDB_NOT_IMPLEMENTED;
    }
    const bool isErrno = arg.type == MsgFmt_ArgType::Errno;
    if (arg.type != MsgFmt_ArgType::String8) {
        // An error's kind is in the low half, its number in the high one.
        const uint64_t error =
            uint64_t{arg.errorNumber} << 32 | static_cast<uint32_t>(arg.errorKind);
        // Kind 1 with number 2 is stored as 0x200000001. The cast of the kind to 32 unsigned bits
        // keeps a negative one from spilling into the number's half.
        VMDB_TRY(Vmdb_SetLong(context, at + "integer", isErrno ? error : arg.word));
    }
    if (isErrno || arg.type == MsgFmt_ArgType::String8) {
        VMDB_TRY(Vmdb_Set(context, at + "string", arg.text));
    }
    return Vmdb_Set(context, at + "argType", kArgTypes[static_cast<int>(arg.type)]);
}

VmdbError WriteMessages(VmdbCtx* context, const MsgList& list) {
    // The order of the list is stored as numbers from 0, so that ListInOrder can restore it
    // whatever order the elements are found in.
    int32_t position = 0;
    for (const MsgList_Message& message : list.messages) {
        std::string at;
        VMDB_TRY(Vmdb_NewArrayIndex(context, "msgList/#", &at));
        VMDB_TRY(Vmdb_SetInt(context, at + "position", position++));
        VMDB_TRY(Vmdb_Set(context, at + "msgid", message.id));
        VMDB_TRY(Vmdb_Set(context, at + "format", message.format));
        // The reader compares this count with the arguments it finds, and so notices when some are
        // lacking.
        VMDB_TRY(Vmdb_SetULong(context, at + "numArgs", message.args.size()));
        for (size_t index = 0; index < message.args.size(); index++) {
            std::string argument;
            VMDB_TRY(Vmdb_NewArrayIndex(context, at + "argList/#", &argument));
            VMDB_TRY(Vmdb_SetULong(context, argument + "index", index));
            VMDB_TRY(WriteArgument(context, argument, message.args[index]));
        }
    }
    return VMDB_SUCCESS;
}

// `path` starts as the wildcard, such as "msgList/#", and then holds the element last found. The
// walk ends at the first sibling that isn't an element; an empty path isn't one either.
VmdbError ListElements(VmdbCtx* context, std::string path, std::vector<std::string>* elements) {
    for (;;) {
        VMDB_TRY(Vmdb_GetNextSibling(context, path, &path));
        if (!VmdbUtil_IsElementPath(path)) {
            return VMDB_SUCCESS;
        }
        elements->push_back(path);
    }
}

// The elements of an array in the order of their child `field`, which must count up from 0.
VmdbError ListInOrder(VmdbCtx* context, const std::string& wildcard, const char* field,
                      const char* kind, std::vector<std::string>* ordered) {
    std::vector<std::string> elements;
    VMDB_TRY(ListElements(context, wildcard, &elements));
    // An empty string marks a free place. As there are as many places as elements, refusing places
    // out of range and places used twice is enough to prove that no number is left out: 2, 0, 1
    // passes, 0, 1, 3 is out of bounds, and 0, 1, 1 is a duplicate.
    ordered->assign(elements.size(), "");
    for (const std::string& element : elements) {
        int32_t place;
        VMDB_TRY(Vmdb_GetInt(context, element + field, &place));
        // Must come before `place` is used as an index, since the number is read from the
        // database.
        if (place < 0 || place >= std::ssize(elements)) {
            Log("%s: %s index out of bounds (%d vs %zu)!\n", "VmdbUtil_AllocGetMsgList", kind,
                place, elements.size());
            return VMDB_NO_SCHEMA;
        }
        if (!(*ordered)[place].empty()) {
            return VMDB_EXISTS;
        }
        (*ordered)[place] = element;
    }
    return VMDB_SUCCESS;
}

VmdbError ReadArgument(VmdbCtx* context, const std::string& at, MsgFmt_Arg* arg) {
    std::string name;
    VMDB_TRY(Vmdb_Get(context, at + "argType", &name));
    // The position in the table is the enum's value. A name that isn't found gives the table's
    // size, 10, which IsStorable refuses along with the types that can't be stored. Case doesn't
    // matter.
    const auto found = std::ranges::find_if(
        kArgTypes, [&](const char* type) { return strcasecmp(type, name.c_str()) == 0; });
    arg->type = static_cast<MsgFmt_ArgType>(found - kArgTypes);
    if (!IsStorable(arg->type)) {
        Log("Unrecognized MsgFmt type: %s\n", name.c_str());
        return VMDB_BAD_TYPE;
    }
    if (arg->type != MsgFmt_ArgType::String8) {
        VMDB_TRY(Vmdb_GetLong(context, at + "integer", &arg->word));
    }
    if (arg->type == MsgFmt_ArgType::Errno) {
        // Undoes the packing of WriteArgument: 0x200000001 gives kind 1 and number 2. The shift is
        // done unsigned so that a set top bit isn't copied downwards. The word is then cleared, as
        // it only carried the two halves.
        arg->errorKind = static_cast<MsgFmt_ErrorKind>(static_cast<uint32_t>(arg->word));
        arg->errorNumber = static_cast<uint64_t>(arg->word) >> 32;
        arg->word = 0;
    }
    if (arg->type == MsgFmt_ArgType::Errno || arg->type == MsgFmt_ArgType::String8) {
        // The text is created only for types that have one; for the others it stays without a
        // value.
        VMDB_TRY(Vmdb_Get(context, at + "string", &arg->text.emplace()));
    }
    return VMDB_SUCCESS;
}

// Calls `use` with the destination's path for each value of the source. The values are read first,
// so that the locks of two databases are never held together.
template <typename Use>
VmdbError ForEachValue(VmdbCtx* source, VmdbCtx* destination, std::string_view from,
                       std::string_view to, Use use) {
    std::string sourceRoot;
    std::string destinationRoot;
    // Absolute roots are needed because the walk's paths are cut by the length of the source's
    // root to build those of the destination.
    VMDB_TRY(Vmdb_GetAbsPath(source, from, &sourceRoot));
    VMDB_TRY(Vmdb_GetAbsPath(destination, to, &destinationRoot));
    // Keyed by the destination's path. A parent's path is a prefix of its children's and sorts
    // before them, so `use` sees a parent first, which matters where a parent's value selects the
    // branch that may be used.
    std::map<std::string, std::optional<std::string>> values;
    const auto read = [&](const std::string& path) {
        VmdbSchemaInfo node;
        VMDB_TRY(VmdbDb_GetSchemaInfo(Vmdb_GetDb(source), path, &node));
        // Groups hold no value and are left out. With roots "/a/" and "/b/c/", the value of
        // "/a/x/" is kept under "/b/c/x/".
        return node.type == VmdbType::None
                   ? VMDB_SUCCESS
                   : Vmdb_AllocGet(source, path,
                                   &values[destinationRoot + path.substr(sourceRoot.size())]);
    };
    VMDB_TRY(Vmdb_Walk(source, sourceRoot, read, VmdbOrder::ParentsFirst));
    for (const auto& [path, value] : values) {
        // The first failure ends the loop, and what earlier calls of `use` wrote isn't taken back
        // here.
        VMDB_TRY(use(path, value));
    }
    return VMDB_SUCCESS;
}

}  // namespace

VmdbError VmdbUtil_SetMsgList(VmdbCtx* context, const MsgList& list) {
    // Old messages have to go first, or their positions would collide with the new ones when the
    // list is read.
    VMDB_TRY(Vmdb_Unset(context, "msgList/"));
    const VmdbError result = WriteMessages(context, list);
    if (result < 0) {
        // Takes away a half-written list. The result of this call is dropped so that the caller
        // gets the error that came first.
        static_cast<void>(Vmdb_Unset(context, "msgList/"));
    }
    return result;
}

VmdbError VmdbUtil_AllocGetMsgList(VmdbCtx* context, MsgList* list) {
    *list = {};
    // Filled on the side and moved to `list` at the very end, so a failure half-way leaves the
    // caller with an empty list.
    MsgList read;
    std::vector<std::string> messages;
    VMDB_TRY(ListInOrder(context, "msgList/#", "position", "message", &messages));
    for (const std::string& at : messages) {
        MsgList_Message& message = read.messages.emplace_back();
        int64_t count;
        std::vector<std::string> arguments;
        VMDB_TRY(Vmdb_Get(context, at + "msgid", &message.id));
        VMDB_TRY(Vmdb_Get(context, at + "format", &message.format));
        VMDB_TRY(Vmdb_GetLong(context, at + "numArgs", &count));
        VMDB_TRY(ListInOrder(context, at + "argList/#", "index", "argument", &arguments));
        // ListInOrder has shown that the arguments found are numbered without gaps, but not that
        // the last ones are there. Three stored as the count and two found is an error.
        if (count != std::ssize(arguments)) {
            return VMDB_NO_SCHEMA;
        }
        for (const std::string& argument : arguments) {
            VMDB_TRY(ReadArgument(context, argument, &message.args.emplace_back()));
        }
    }
    *list = std::move(read);
    return VMDB_SUCCESS;
}

VmdbError VmdbUtil_AllocGetChoice(VmdbCtx* context, std::optional<std::string>* text) {
    text->reset();
    int32_t choice;
    std::string type;
    VMDB_TRY(Vmdb_GetInt(context, "input/choice", &choice));
    VMDB_TRY(Vmdb_Get(context, "choiceType", &type));
    // No button was chosen: the text stays empty, and that is a success.
    if (choice < 0) {
        return VMDB_SUCCESS;
    }
    if (strcasecmp(type.c_str(), "custom") != 0) {
        // The type "yesNo" with choice 1 gives "No". An unknown type, or a choice without a button
        // such as 1 for "ok", also succeeds with the text left empty.
        for (const auto& row : kChoices) {
            if (strcasecmp(type.c_str(), row.type) == 0 && choice < std::ssize(row.buttons) &&
                row.buttons[choice] != nullptr) {
                *text = row.buttons[choice];
            }
        }
        return VMDB_SUCCESS;
    }
    std::vector<std::string> buttons;
    // Custom buttons are found by their "id", not by their place in the array.
    VMDB_TRY(ListElements(context, "choiceType/custom/choice/#", &buttons));
    for (const std::string& button : buttons) {
        int32_t id;
        VMDB_TRY(Vmdb_GetInt(context, button + "id", &id));
        if (id == choice) {
            VMDB_TRY(Vmdb_AllocGet(context, button + "text", text));
            return VMDB_SUCCESS;
        }
    }
    *text = "Cancel";
    // Tells the caller that no custom button had the chosen id and that the text is a substitute.
    return VMDB_FALSE;
}

VmdbError VmdbUtil_CopyValues(VmdbCtx* source, VmdbCtx* destination, std::string_view from,
                              std::string_view to) {
    // Only paths that exist in the source are visited; what the destination has beyond them stays
    // as it is.
    return ForEachValue(source, destination, from, to, [&](std::string_view path, VmdbValue value) {
        return Vmdb_SetIfModified(destination, path, value, nullptr);
    });
}

VmdbError VmdbUtil_ForceCopyValues(VmdbCtx* source, VmdbCtx* destination, std::string_view from,
                                   std::string_view to) {
    return ForEachValue(source, destination, from, to, [&](std::string_view path, VmdbValue value) {
        return Vmdb_Set(destination, path, value);
    });
}

VmdbError VmdbUtil_CompareValues(VmdbCtx* source, VmdbCtx* destination, std::string_view from,
                                 std::string_view to) {
    bool differs = false;
    const auto compare = [&](std::string_view path, VmdbValue value) {
        // Below a ONEOF node that differs, the destination's nodes couldn't even be read.
        const VmdbError equal = differs ? VMDB_FALSE : Vmdb_TestEqual(destination, path, value);
        // Once set, this stays set: the later values are skipped and report VMDB_FALSE again. An
        // error leaves it unset and is returned as the result of the whole comparison.
        differs = equal == VMDB_FALSE;
        return equal;
    };
    VMDB_TRY(ForEachValue(source, destination, from, to, compare));
    // ForEachValue goes on after a VMDB_FALSE and ends with VMDB_SUCCESS, so the difference has to
    // be taken from the flag.
    return differs ? VMDB_FALSE : VMDB_SUCCESS;
}

bool VmdbUtil_MatchSchemaPath(const VmdbCtx* context, std::string_view path,
                              std::string_view schemaPath) {
    // Without a context the path is joined to nothing and has to be absolute to match an absolute
    // schema path. With the current path "/vm/", "cmd/##3/" becomes "/vm/cmd/##3/" and matches
    // "/vm/cmd/##/".
    const auto whole = VmdbUtil_JoinPath(context ? Vmdb_GetCurrentPath(context) : "", path);
    // JoinPath adds a missing final slash, so the form of `path` must be tested on the argument
    // itself. An empty path stands for the current one.
    return (path.empty() || path.ends_with('/')) && whole && schemaPath.ends_with('/') &&
           VmdbUtil_SchemaPath(*whole) == schemaPath;
}

bool VmdbUtil_IsUsablePath(VmdbCtx* context, std::string_view path) {
    const auto whole = VmdbUtil_JoinPath(Vmdb_GetCurrentPath(context), path);
    VmdbSchemaInfo node;
    // The order of the tests matters: `whole` is checked before it is used, and `node` is filled
    // before its type is read. A cross reference also has to be set, because its value chooses the
    // elements of the target.
    return (path.empty() || path.ends_with('/')) && whole &&
           VmdbDb_GetSchemaInfo(Vmdb_GetDb(context), *whole, &node) >= 0 &&
           (node.type != VmdbType::Xref || Vmdb_IsSet(context, *whole) == VMDB_SUCCESS);
}
