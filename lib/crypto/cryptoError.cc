// The messages of CryptoError.
#include "lib/crypto/cryptoError.h"

#include <cstddef>
#include <cstring>
#include <iterator>

const char* CryptoError_ToMsgString(CryptoError error) {
    // Indexed by the value of the error, so the order has to follow the enum: NameNotFound is 10
    // and takes the eleventh message.
    static constexpr const char* kMessages[] = {
        "@&!*@*@(msg.crypto.success)The operation completed successfully",
        "@&!*@*@(msg.crypto.failed)Cryptographic operation failed",
        "@&!*@*@(msg.crypto.algorithm)The specified algorithm is unknown",
        "@&!*@*@(msg.crypto.buffer)Input or output buffer invalid size",
        "@&!*@*@(msg.crypto.invalid)Invalid operation",
        "@&!*@*@(msg.crypto.mem)Memory exhausted",
        "@&!*@*@(msg.crypto.password)Password required for operation",
        "@&!*@*@(msg.crypto.badPass)Incorrect password supplied",
        "@&!*@*@(msg.crypto.io)I/O error",
        "@&!*@*@(msg.crypto.unknown)Unknown error",
        "@&!*@*@(msg.crypto.name)Name not found in dictionary",
        "@&!*@*@(msg.crypto.noCrypto)Cryptography not supported",
        "@&!*@*@(msg.crypto.lockFailure)Locking failure",
    };
    // A negative value becomes a huge one here, so the single comparison below catches values off
    // either end of the table.
    const auto code = static_cast<size_t>(error);
    return code < std::size(kMessages)
               ? kMessages[code]
               : "@&!*@*@(msg.crypto.crypto.unknown)Unknown cryptographic error";
}

const char* CryptoError_ToString(CryptoError error) {
    // The English text starts after the first ")". Each message, the fallback included, needs one,
    // and none may stand inside the identifier.
    return strchr(CryptoError_ToMsgString(error), ')') + 1;
}
