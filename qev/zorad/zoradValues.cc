/*
 * Moves values between the tree database and C++ structures, guided by tables of members.
 * Arguments are read one by one by the member's type, and enumerations and texts are checked on
 * the way; a refused one leaves its message on the thread's pending list. In the other direction a
 * Writer finds the members of a record by their offsets. It goes down into records, unions and
 * lists with one shared path, which is extended for each step and cut back after it. The two
 * checks at the end need no database, so other code can apply them to its own input.
 */
#include "qev/zorad/zoradValues.h"

#include <bit>

#include "lib/misc/encoding/base64.h"
#include "lib/panic/panic.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdbUtil.h"
#include "qev/zorad/zoradStub.h"

namespace {

// The number starts at -1, so an unset value can't pass as the valid choice 0. With three values,
// -1 and 3 both end in VMDB_TYPE_MISMATCH, and `*value` is then left alone.
VmdbError GetEnum(VmdbCtx* context, const std::string& path, const ZoradMember& member,
                  int64_t* value) {
    int32_t number = -1;
    // The schema's default, -1, stands for an unset one.
    VMDB_TRY(Vmdb_GetInt(context, path, &number));
    MsgList messages;
    if (!Zorad_CheckEnumInput(&messages, member.name, member.numValues, number)) {
        Msg_AppendMsgList(messages);
        return VMDB_TYPE_MISMATCH;
    }
    *value = number;
    return VMDB_SUCCESS;
}

// Tells an unset text from an empty one: VMDB_FALSE leaves none, while a path that is set without
// a text yields an empty string. Negative results are errors and end the read before the check.
VmdbError GetString(VmdbCtx* context, const std::string& path, const ZoradMember& member,
                    std::optional<std::string>* text) {
    const VmdbError error = Vmdb_AllocGet(context, path, text);
    if (error < 0) {
        return error;
    }
    if (error == VMDB_FALSE) {
        text->reset();
    } else if (!*text) {
        text->emplace();
    }
    MsgList messages;
    if (!Zorad_CheckStringInput(&messages, member.name, *text)) {
        Msg_AppendMsgList(messages);
        return VMDB_BAD_PATH;
    }
    return VMDB_SUCCESS;
}

// Each type fills one slot of the argument: text, bytes, number or real. Bool, Int32, Int64 and
// Enum share the 64-bit number, so a reader of the argument has to go by the member's type.
VmdbError GetArgument(VmdbCtx* context, const std::string& path, const ZoradMember& member,
                      ZoradArgument* argument) {
    switch (member.type) {
        case ZoradType::String:
            return GetString(context, path, member, &argument->text);
        case ZoradType::Bytes:
            return Vmdb_GetBinary(context, path, &argument->bytes);
        case ZoradType::Enum:
            return GetEnum(context, path, member, &argument->number);
        case ZoradType::Bool: {
            bool value = false;
            VMDB_TRY(Vmdb_GetBool(context, path, &value));
            argument->number = value ? 1 : 0;
            return VMDB_SUCCESS;
        }
        case ZoradType::Int32: {
            int32_t value = 0;
            VMDB_TRY(Vmdb_GetInt(context, path, &value));
            argument->number = value;
            return VMDB_SUCCESS;
        }
        case ZoradType::Int64:
            return Vmdb_GetLong(context, path, &argument->number);
        case ZoradType::Double: {
            int64_t bits = 0;
            VMDB_TRY(Vmdb_GetLong(context, path, &bits));
            // Restores the double from its bit pattern; converting the number instead would turn
            // 1.5 into about 4.6e18.
            argument->real = std::bit_cast<double>(bits);
            return VMDB_SUCCESS;
        }
        default:
            NOT_REACHED();  // zoradGen refuses such an argument
    }
}

// Writes one record after the other. `path_` is that of the record, and empty or ends with "/".
class Writer {
  public:
    explicit Writer(VmdbCtx* context) : context_(context) {}

    VmdbError WriteMembers(std::span<const ZoradMember> members, const void* record) {
        for (const ZoradMember& member : members) {
            VMDB_TRY(WriteMember(member, static_cast<const char*>(record) + member.offset));
        }
        return VMDB_SUCCESS;
    }

  private:
    // Runs `write` with the path extended by `name` and cuts it back afterwards, also when `write`
    // fails. The members that follow rely on finding the parent's path again.
    template <typename Write>
    VmdbError Below(std::string_view name, Write write) {
        const size_t length = path_.size();
        path_.append(name);
        const VmdbError error = write();
        path_.resize(length);
        return error;
    }

    VmdbError WriteMember(const ZoradMember& member, const void* value) {
        // Handled before the path is extended: messages go directly below the record, not below
        // the member's name.
        if (member.type == ZoradType::Messages) {
            return WriteMessages(*static_cast<const MsgList*>(value));
        }
        return Below(member.name, [&] {
            if (member.list) {
                return WriteList(member, value);
            }
            if (member.type == ZoradType::String) {
                const auto& text = *static_cast<const std::optional<std::string>*>(value);
                return WriteText(text && !member.hidden ? std::string_view(*text) : "");
            }
            static const std::vector<uint8_t> noBytes;
            return WriteValue(member, member.hidden ? &noBytes : value);
        });
    }

    VmdbError WriteText(std::string_view text) {
        return Vmdb_SetIfModified(context_, path_, text, nullptr);
    }

    VmdbError WriteMessages(const MsgList& messages) {
        // The helper writes relative to the context's current path, so that moves to the record
        // for the call. The old path is put back before the helper's error is returned, since the
        // caller's context would otherwise stay at the record.
        const std::string root = Vmdb_GetCurrentPath(context_);
        VMDB_TRY(Vmdb_SetCurrentPath(context_, path_));
        const VmdbError error = VmdbUtil_SetMsgList(context_, messages);
        VMDB_TRY(Vmdb_SetCurrentPath(context_, root));
        return error;
    }

    // Any value but a text, which a list holds in another form than a record does.
    VmdbError WriteValue(const ZoradMember& member, const void* value) {
        switch (member.type) {
            case ZoradType::Bool:
                return Vmdb_SetBoolIfModified(context_, path_, *static_cast<const bool*>(value),
                                              nullptr);
            case ZoradType::Int32:
            case ZoradType::Enum:
                return Vmdb_SetIntIfModified(context_, path_, *static_cast<const int32_t*>(value),
                                             nullptr);
            case ZoradType::Int64:
            case ZoradType::Double:
                return Vmdb_SetLongIfModified(context_, path_, *static_cast<const int64_t*>(value),
                                              nullptr);
            case ZoradType::Bytes: {
                const auto& bytes = *static_cast<const std::vector<uint8_t>*>(value);
                return WriteText(Base64_EasyEncode(bytes.data(), bytes.size()));
            }
            case ZoradType::Record:
                return Below("/", [&] { return WriteMembers(member.members, value); });
            case ZoradType::Union:
                return WriteUnion(member, value);
            default:
                NOT_REACHED();
        }
    }

    // A union starts with a 32-bit place that counts from 1; 0 means that none is in use. With
    // place 2, members[1] is written: its name becomes the value of the path itself, and its
    // content goes below that path under the same name. Its offset counts from the start of the
    // union.
    VmdbError WriteUnion(const ZoradMember& member, const void* value) {
        const int32_t place = *static_cast<const int32_t*>(value);
        if (place == 0) {
            return VMDB_SUCCESS;
        }
        VERIFY(place > 0 && static_cast<size_t>(place) <= member.members.size());
        const ZoradMember& used = member.members[place - 1];
        VMDB_TRY(Vmdb_SetIfModified(context_, path_, used.name, nullptr));
        return Below(
            "/", [&] { return WriteMember(used, static_cast<const char*>(value) + used.offset); });
    }

    // Elements go to "/#0/val", "/#1/val" and so on. A text is a plain string here, not an
    // optional one as in a record. A hidden list counts as empty, so no element is written and the
    // old ones are unset.
    VmdbError WriteList(const ZoradMember& member, const void* list) {
        const size_t count = member.hidden ? 0 : member.listOps->size(list);
        const auto* element = static_cast<const char*>(member.listOps->data(list));
        for (size_t i = 0; i < count; ++i, element += member.listOps->elementSize) {
            VMDB_TRY(Below("/#" + std::to_string(i) + "/val", [&] {
                return member.type == ZoradType::String
                           ? WriteText(*reinterpret_cast<const std::string*>(element))
                           : WriteValue(member, element);
            }));
        }
        // Unsets what a longer list left behind and stops at the first index that isn't set, which
        // relies on indices without gaps. If five elements shrink to three, #3 and #4 go and #5
        // ends the loop.
        for (size_t i = count;; ++i) {
            const std::string surplus = path_ + "/#" + std::to_string(i);
            if (Vmdb_IsSet(context_, surplus) != VMDB_SUCCESS) {
                return VMDB_SUCCESS;
            }
            VMDB_TRY(Vmdb_Unset(context_, surplus));
        }
    }

    VmdbCtx* context_;
    std::string path_;
};

}  // namespace

VmdbError Zorad_VmdbGetArguments(VmdbCtx* context, std::string_view path,
                                 std::span<const ZoradMember> members,
                                 std::vector<ZoradArgument>* arguments) {
    for (const ZoradMember& member : members) {
        // The name is appended to `path` without a separator, so `path` has to end with one.
        // Arguments line up with members by index; after a failure the last in the vector is the
        // one that couldn't be read.
        VMDB_TRY(GetArgument(context, std::string(path) + member.name, member,
                             &arguments->emplace_back()));
    }
    return VMDB_SUCCESS;
}

VmdbError Zorad_VmdbSetFields(VmdbCtx* context, std::span<const ZoradMember> members,
                              const void* record) {
    return Writer(context).WriteMembers(members, record);
}

bool Zorad_CheckStringInput(MsgList* messages, const char* name,
                            const std::optional<std::string>& text) {
    if (!text || Unicode_IsValidUTF8String(*text)) {
        return true;
    }
    MsgList_Append(messages,
                   "@&!*@*@(msg.zorad.input.string.encoding)String input '%s' is not encoded in "
                   "UTF-8 ('%s').",
                   name,
                   Unicode_EscapeBuffer(text->data(), static_cast<ptrdiff_t>(text->size()),
                                        UnicodeEncoding::Utf8)
                       .c_str());
    return false;
}

bool Zorad_CheckEnumInput(MsgList* messages, const char* name, int32_t numValues, int32_t value) {
    if (value >= 0 && value < numValues) {
        return true;
    }
    MsgList_Append(messages,
                   "@&!*@*@(msg.zorad.input.enum.range)Enumerated input '%s' (%d) is not within "
                   "range 0-%d.",
                   name, value, numValues - 1);
    return false;
}
