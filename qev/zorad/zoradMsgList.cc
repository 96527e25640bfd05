#include "qev/zorad/zoradMsgList.h"

#include <algorithm>
#include <new>

#include "lib/log/log.h"

namespace {

using Message = ZoradTransportStatus__MsgList;
using Argument = ZoradTransportStatus__MsgList__MsgFmtArg;

// protobuf-c takes texts that may be changed, and leaves them alone.
char* Text(const std::string& text) { return const_cast<char*>(text.c_str()); }

// `count` new records and the array that points to them.
template <typename T>
std::span<T*> Allocate(size_t count, void (*init)(T*), std::pmr::memory_resource* memory) {
    auto** const pointers = static_cast<T**>(memory->allocate(count * sizeof(T*), alignof(T*)));
    auto* const records = static_cast<T*>(memory->allocate(count * sizeof(T), alignof(T)));
    for (size_t i = 0; i < count; ++i) {
        pointers[i] = records + i;
        init(pointers[i]);
    }
    return {pointers, count};
}

void SetArgument(const MsgFmt_Arg& from, Argument* to) {
    to->type = static_cast<int32_t>(from.type);
    switch (from.type) {
        case MsgFmt_ArgType::Int32:
            to->has_signed32 = 1;
            to->signed32 = static_cast<int32_t>(from.word);
            break;
        case MsgFmt_ArgType::Int64:
            to->has_signed64 = 1;
            to->signed64 = from.word;
            break;
        case MsgFmt_ArgType::Ptr32:
            to->has_unsigned32 = 1;
            to->unsigned32 = static_cast<uint32_t>(from.word);
            break;
        case MsgFmt_ArgType::Ptr64:
            to->has_unsigned64 = 1;
            to->unsigned64 = static_cast<uint64_t>(from.word);
            break;
        case MsgFmt_ArgType::Float64:
            to->has_float64 = 1;
            to->float64 = from.Float();
            break;
        case MsgFmt_ArgType::Errno:
            to->has_platform = 1;
            to->platform = static_cast<uint32_t>(from.errorKind);
            to->has_number = 1;
            to->number = static_cast<int32_t>(from.errorNumber);
            [[fallthrough]];
        case MsgFmt_ArgType::String8:
            to->string8 = from.text ? Text(*from.text) : nullptr;
            break;
        default:
            Log("%s: Unsupported MSG FMT ARG TYPE (%d)\n", "VTServerProtobufSetMsgList", to->type);
    }
}

}  // namespace

std::span<ZoradTransportStatus__MsgList*> VTServerProtobufSetMsgList(
    const MsgList& list, std::pmr::memory_resource* memory) {
    const std::span<Message*> all =
        Allocate<Message>(list.messages.size(), zorad_transport_status__msg_list__init, memory);
    auto slot = all.rbegin();  // the newest message is the first of the list
    for (const MsgList_Message& message : list.messages) {
        Message* const record = *slot++;
        record->id = message.id.empty() ? nullptr : Text(message.id);
        record->format = Text(message.format);
        const std::span<Argument*> arguments = Allocate<Argument>(
            message.args.size(), zorad_transport_status__msg_list__msg_fmt_arg__init, memory);
        for (size_t i = 0; i < arguments.size(); ++i) {
            SetArgument(message.args[i], arguments[i]);
        }
        record->n_args = arguments.size();
        record->args = arguments.data();
    }
    return all;
}
