// Messages in XDR, whose records and codecs the build makes of guestMessages.x.
//
//     XdrMessage<GHITrayIcon> icon;
//     if (!icon.Read(arguments, xdr_GHITrayIcon) || icon->GHITrayIcon_u.v1 == nullptr) {
//         ...
//     }
//     std::string command = "unity.set.options ";
//     UnityOptionsV1 options = {.features = mask};
//     UnityOptions message = {.ver = GUEST_MESSAGE_V1, .UnityOptions_u = {.v1 = &options}};
//     if (Xdr_Append(&command, xdr_UnityOptions, &message)) ...
//
// Whatever a codec reads has lengths within the limits of guestMessages.x, and texts end with a
// NUL.
#pragma once

#include <cstring>
#include <string>
#include <string_view>

#include "management/tools/guestMessages.h"

// Appends the encoded record. False, with nothing appended, when it breaks a limit.
template <typename T>
[[nodiscard]] bool Xdr_Append(std::string* message, bool_t (*codec)(XDR*, T*), T* record) {
    const size_t start = message->size();
    message->resize(start + xdr_sizeof(reinterpret_cast<xdrproc_t>(codec), record));
    XDR stream;
    xdrmem_create(&stream, message->data() + start, static_cast<u_int>(message->size() - start),
                  XDR_ENCODE);
    const bool ok = message->size() > start && codec(&stream, record) != 0;
    if (!ok) {
        message->resize(start);
    }
    return ok;
}

// A record that has been read, with all that it points to.
template <typename T>
class XdrMessage {
  public:
    using Codec = bool_t (*)(XDR*, T*);

    XdrMessage() = default;
    ~XdrMessage() { Clear(); }
    XdrMessage(const XdrMessage&) = delete;
    XdrMessage& operator=(const XdrMessage&) = delete;

    // Bytes behind the record are left alone. The record is empty when this fails.
    [[nodiscard]] bool Read(std::string_view bytes, Codec codec) {
        Clear();
        codec_ = codec;
        XDR stream;
        xdrmem_create(&stream, const_cast<char*>(bytes.data()), static_cast<u_int>(bytes.size()),
                      XDR_DECODE);
        const bool ok = codec(&stream, &record_) != 0;
        if (!ok) {
            Clear();
        }
        return ok;
    }

    const T* operator->() const { return &record_; }

  private:
    void Clear() {
        if (codec_ != nullptr) {
            xdr_free(reinterpret_cast<xdrproc_t>(codec_), reinterpret_cast<char*>(&record_));
            memset(&record_, 0, sizeof record_);
            codec_ = nullptr;
        }
    }

    T record_ = {};
    Codec codec_ = nullptr;
};
