// A message in memory is a C record of protobuf-c's. Its descriptor has a row for each member, in
// the order of the module's type table, so the two are walked side by side.
#include "qev/zorad/zoradMessage.h"

#include <protobuf-c/protobuf-c.h>

#include <algorithm>
#include <cstdlib>
#include <memory_resource>

#include "lib/panic/panic.h"
#include "qev/zorad/zoradMsgList.h"
#include "qev/zorad/zoradStub.h"
#include "qev/zorad/zoradValues.h"

namespace {

template <typename T>
T& At(void* message, size_t offset) {
    return *reinterpret_cast<T*>(static_cast<char*>(message) + offset);
}

// Builds a module's message. It refers to the texts and numbers of the fields, and the rest lives
// as long as the builder.
class Builder {
  public:
    void* Build(const ProtobufCMessageDescriptor& descriptor, std::span<const ZoradMember> members,
                const void* record) {
        void* const message = New(descriptor);
        for (size_t i = 0; i < members.size(); ++i) {
            SetMember(message, descriptor.fields[i], members[i],
                      static_cast<const char*>(record) + members[i].offset);
        }
        return message;
    }

  private:
    template <typename T>
    T* Allocate(size_t count) {
        return static_cast<T*>(memory_.allocate(count * sizeof(T), alignof(T)));
    }

    void* New(const ProtobufCMessageDescriptor& descriptor) {
        void* const message = memory_.allocate(descriptor.sizeof_message);
        descriptor.message_init(static_cast<ProtobufCMessage*>(message));
        return message;
    }

    void SetMember(void* message, const ProtobufCFieldDescriptor& field, const ZoradMember& member,
                   const void* value) {
        if (member.type == ZoradType::Messages) {
            SetMessages(message, field, *static_cast<const MsgList*>(value));
        } else if (member.list) {
            SetList(message, field, member, value);
        } else if (member.type == ZoradType::String) {
            const auto& text = *static_cast<const std::optional<std::string>*>(value);
            if (text && !member.hidden) {
                At<const char*>(message, field.offset) = text->c_str();
            }
        } else if (!member.hidden) {
            SetValue(message, field, member, value);
        }
    }

    void SetValue(void* message, const ProtobufCFieldDescriptor& field, const ZoradMember& member,
                  const void* value) {
        switch (member.type) {
            case ZoradType::Bool:
                At<protobuf_c_boolean>(message, field.offset) = *static_cast<const bool*>(value);
                break;
            case ZoradType::Int32:
            case ZoradType::Enum:
                At<int32_t>(message, field.offset) = *static_cast<const int32_t*>(value);
                break;
            case ZoradType::Int64:
                At<int64_t>(message, field.offset) = *static_cast<const int64_t*>(value);
                break;
            case ZoradType::Double:
                At<double>(message, field.offset) = *static_cast<const double*>(value);
                break;
            case ZoradType::Bytes: {
                const auto& bytes = *static_cast<const std::vector<uint8_t>*>(value);
                At<ProtobufCBinaryData>(message, field.offset) = {
                    bytes.size(), const_cast<uint8_t*>(bytes.data())};
                break;
            }
            case ZoradType::Record:
            case ZoradType::Union:
                At<void*>(message, field.offset) = BuildPart(field, member, value);
                break;
            default:
                NOT_REACHED();
        }
    }

    void* BuildPart(const ProtobufCFieldDescriptor& field, const ZoradMember& member,
                    const void* value) {
        const auto& descriptor = *static_cast<const ProtobufCMessageDescriptor*>(field.descriptor);
        return member.type == ZoradType::Record ? Build(descriptor, member.members, value)
                                                : BuildUnion(descriptor, member.members, value);
    }

    // The member in use is there, or "unionUnset" behind the last is true.
    void* BuildUnion(const ProtobufCMessageDescriptor& descriptor,
                     std::span<const ZoradMember> members, const void* value) {
        void* const message = New(descriptor);
        const int32_t place = *static_cast<const int32_t*>(value);
        VERIFY(place >= 0 && static_cast<size_t>(place) <= members.size());
        const ProtobufCFieldDescriptor& field =
            descriptor.fields[place == 0 ? members.size() : place - 1];
        if (field.quantifier_offset != 0) {  // texts and records are there unless they are null
            At<protobuf_c_boolean>(message, field.quantifier_offset) = 1;
        }
        if (place == 0) {
            At<protobuf_c_boolean>(message, field.offset) = 1;
        } else {
            const ZoradMember& member = members[place - 1];
            SetMember(message, field, member, static_cast<const char*>(value) + member.offset);
        }
        return message;
    }

    void SetList(void* message, const ProtobufCFieldDescriptor& field, const ZoradMember& member,
                 const void* list) {
        const size_t count = member.hidden ? 0 : member.listOps->size(list);
        const auto* element = static_cast<const char*>(member.listOps->data(list));
        At<size_t>(message, field.quantifier_offset) = count;
        if (count == 0) {
            return;
        }
        switch (member.type) {
            case ZoradType::Int32:
            case ZoradType::Enum:
            case ZoradType::Int64:
            case ZoradType::Double:
                At<const void*>(message, field.offset) = element;
                return;
            case ZoradType::Bool: {
                auto* const flags = Allocate<protobuf_c_boolean>(count);
                std::copy_n(element, count, flags);
                At<void*>(message, field.offset) = flags;
                return;
            }
            case ZoradType::Bytes: {
                auto* const all = Allocate<ProtobufCBinaryData>(count);
                for (size_t i = 0; i < count; ++i) {
                    const auto& bytes = reinterpret_cast<const std::vector<uint8_t>*>(element)[i];
                    all[i] = {bytes.size(), const_cast<uint8_t*>(bytes.data())};
                }
                At<void*>(message, field.offset) = all;
                return;
            }
            default:
                break;
        }
        auto* const pointers = Allocate<const void*>(count);
        for (size_t i = 0; i < count; ++i, element += member.listOps->elementSize) {
            if (member.type == ZoradType::String) {
                pointers[i] = reinterpret_cast<const std::string*>(element)->c_str();
            } else {
                pointers[i] = BuildPart(field, member, element);
            }
        }
        At<void*>(message, field.offset) = pointers;
    }

    void SetMessages(void* message, const ProtobufCFieldDescriptor& field, const MsgList& list) {
        const std::span<ZoradTransportStatus__MsgList*> records =
            VTServerProtobufSetMsgList(list, &memory_);
        At<size_t>(message, field.quantifier_offset) = records.size();
        At<void*>(message, field.offset) = records.data();
    }

    alignas(std::max_align_t) char first_[4096];
    std::pmr::monotonic_buffer_resource memory_{first_, sizeof first_};
};

ZoradArgument GetArgument(const ProtobufCMessage* message, const ProtobufCFieldDescriptor& field,
                          ZoradType type) {
    const char* const value = reinterpret_cast<const char*>(message) + field.offset;
    ZoradArgument argument;
    switch (type) {
        case ZoradType::String:
            if (const char* const text = *reinterpret_cast<char* const*>(value); text != nullptr) {
                argument.text = text;
            }
            break;
        case ZoradType::Bytes: {
            const auto& bytes = *reinterpret_cast<const ProtobufCBinaryData*>(value);
            argument.bytes.assign(bytes.data, bytes.data + bytes.len);
            break;
        }
        case ZoradType::Bool:
            argument.number = *reinterpret_cast<const protobuf_c_boolean*>(value) != 0 ? 1 : 0;
            break;
        case ZoradType::Int32:
        case ZoradType::Enum:
            argument.number = *reinterpret_cast<const int32_t*>(value);
            break;
        case ZoradType::Int64:
            argument.number = *reinterpret_cast<const int64_t*>(value);
            break;
        case ZoradType::Double:
            argument.real = *reinterpret_cast<const double*>(value);
            break;
        default:
            NOT_REACHED();
    }
    return argument;
}

// The memory that unpacking may take: the texts, which are as long as in the payload, and a record
// for each member. Fields that the operation doesn't know would take 24 bytes for every 2.
constexpr size_t kMostOverhead = 1 << 20;
struct UnpackingSpace {
    size_t left;

    ProtobufCAllocator MakeAllocator() {
        return {.alloc =
                    [](void* data, size_t size) {
                        auto* const space = static_cast<UnpackingSpace*>(data);
                        if (size > space->left) {
                            return static_cast<void*>(nullptr);
                        }
                        space->left -= size;
                        return malloc(size);
                    },
                .free = [](void*, void* memory) { free(memory); },
                .allocator_data = this};
    }
};

}  // namespace

std::optional<std::vector<ZoradArgument>> ZoradMessage_UnpackArguments(
    const ZoradOperation& operation, std::span<const uint8_t> payload, MsgList* messages) {
    std::vector<ZoradArgument> arguments(operation.arguments.size());
    if (payload.empty() || arguments.empty()) {
        return arguments;
    }
    UnpackingSpace space = {.left = payload.size() + kMostOverhead};
    ProtobufCAllocator allocator = space.MakeAllocator();
    ProtobufCMessage* const message =
        protobuf_c_message_unpack(operation.message, &allocator, payload.size(), payload.data());
    if (message == nullptr) {
        return {};
    }
    for (size_t i = 0; i < arguments.size(); ++i) {
        const ZoradMember& member = operation.arguments[i];
        arguments[i] = GetArgument(message, operation.message->fields[i], member.type);
        if (member.type == ZoradType::String) {
            Zorad_CheckStringInput(messages, member.name, arguments[i].text);
        } else if (member.type == ZoradType::Enum) {
            Zorad_CheckEnumInput(messages, member.name, member.numValues,
                                 static_cast<int32_t>(arguments[i].number));
        }
    }
    protobuf_c_message_free_unpacked(message, &allocator);
    return arguments;
}

std::vector<uint8_t> ZoradMessage_PackFields(const ZoradModule& module, const void* fields) {
    Builder builder;
    const auto* const message =
        static_cast<const ProtobufCMessage*>(builder.Build(*module.message, module.fields, fields));
    std::vector<uint8_t> packed(protobuf_c_message_get_packed_size(message));
    protobuf_c_message_pack(message, packed.data());
    return packed;
}
