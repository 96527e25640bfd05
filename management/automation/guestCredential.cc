// What a client shows to log in to the guest. The guest's tools check it; here it is only brought
// into the form that they read.
//
// The client sends it in Base64, encrypted with the key of its connection. In the clear there are
// one or two texts, with a length of 4 bytes each in front of them all and a NUL behind each: a
// name and a password, a ticket, or a token and perhaps a name.
#include "lib/crypto/cryptoKeyedHash.h"
#include "lib/log/log.h"
#include "lib/mirraneMsg/jolCredential.h"
#include "lib/mirraneMsg/jolTranslate.h"
#include "lib/misc/encoding/base64.h"
#include "lib/misc/encoding/littleEndian.h"
#include "management/automation/automationInt.h"
#include "qev/main/config/configLayers.h"

namespace {

enum CredentialType : uint32_t {
    CREDENTIAL_ANONYMOUS = 0,
    CREDENTIAL_NAME_PASSWORD = 1,
    CREDENTIAL_ANONYMOUS_ALSO = 2,
    CREDENTIAL_HOST_SECRET = 6,
    CREDENTIAL_NAME_PASSWORD_OBSOLETE = 7,
    CREDENTIAL_TICKET = 9,
    CREDENTIAL_SSPI_TOKEN = 10,
    CREDENTIAL_SAML_TOKEN = 11,
};

bool HasOneText(uint32_t type) {
    return type == CREDENTIAL_TICKET || type == CREDENTIAL_SSPI_TOKEN;
}

JolError Decrypt(const VMAutomationConnection& connection, std::span<const uint8_t> area,
                 SecretBytes* plain) {
    if (connection.sessionKey == nullptr) {
        Log("%s: No session key.\n", __func__);
        return JOL_E_UNRECOGNIZED_COMMAND;
    }
    if (area.empty() || area.back() != 0) {
        Log(area.empty() ? "%s: Invalid credentialLength.\n" : "%s: Invalid endCredential.\n",
            __func__);
        return JOL_E_INVALID_MESSAGE_HEADER;
    }
    const std::optional<std::vector<uint8_t>> sealed =
        Base64_EasyDecode(Secret_AsText(area.first(area.size() - 1)));
    if (!sealed) {
        Log("%s: Base64_EasyDecode fails.\n", __func__);
        return JOL_E_INVALID_MESSAGE_HEADER;
    }
    const CryptoError error = CryptoKey_DecryptWithMAC(connection.sessionKey.get(),
                                                       CryptoKeyedHash_HMAC_SHA_1, *sealed, plain);
    if (error != CryptoError::Success) {
        Log("%s: CryptoKey_DecryptWithMAC failed: %s.\n", __func__, CryptoError_ToString(error));
        return Jol_TranslateCryptoError(error);
    }
    return JOL_OK;
}

// The texts of the decrypted bytes; the second is empty where there is one.
JolError Split(std::span<const uint8_t> plain, bool one, std::string_view* first,
               std::string_view* second) {
    const size_t lengths = one ? 4 : 8;
    if (plain.size() < lengths) {
        return JOL_E_INVALID_MESSAGE_BODY;
    }
    const uint64_t firstLength = LoadLittleEndian<uint32_t>(plain.data());
    const uint64_t secondLength = one ? 0 : LoadLittleEndian<uint32_t>(plain.data() + 4);
    const std::string_view texts = Secret_AsText(plain.subspan(lengths));
    if (texts.size() < firstLength + 1 + (one ? 0 : secondLength + 1)) {
        return JOL_E_INVALID_MESSAGE_BODY;
    }
    if (texts[firstLength] != '\0' || (!one && texts[firstLength + 1 + secondLength] != '\0')) {
        return JOL_E_INVALID_ARG;
    }
    *first = texts.substr(0, firstLength);
    *second = one ? std::string_view() : texts.substr(firstLength + 1, secondLength);
    return JOL_OK;
}

void Append(SecretBytes* area, uint32_t number) {
    const auto* const bytes = reinterpret_cast<const uint8_t*>(&number);
    area->insert(area->end(), bytes, bytes + sizeof number);
}

}  // namespace

JolError VMAutomationGetUserCredentialForGuest(VMAutomationCommand* command) {
    if (!ConfigDB_GetBool(true, "guest.commands.enabled")) {
        Log("%s: All guest commands are disabled.\n", __func__);
        return JOL_E_GUEST_OPERATIONS_PROHIBITED;
    }
    const uint32_t type = command->request.credentialType;
    const bool one = HasOneText(type);
    switch (type) {
        case CREDENTIAL_ANONYMOUS:
        case CREDENTIAL_ANONYMOUS_ALSO:
            Jol_Debug("Requested anonymous credentials.\n");
            return JOL_E_ANON_GUEST_OPERATIONS_PROHIBITED;
        case CREDENTIAL_NAME_PASSWORD:
        case CREDENTIAL_HOST_SECRET:
        case CREDENTIAL_NAME_PASSWORD_OBSOLETE:
        case CREDENTIAL_TICKET:
        case CREDENTIAL_SSPI_TOKEN:
        case CREDENTIAL_SAML_TOKEN:
            break;
        default:
            Warning("VMAutomation: Invalid type of credential requested.\n");
            return JOL_E_LOGIN_TYPE_NOT_SUPPORTED;
    }
    const JolHeader& header = command->request.common;
    SecretBytes plain;
    std::string_view first;
    std::string_view second;
    JolError error = Decrypt(
        *command->connection,
        std::span(command->message)
            .subspan(size_t{header.headerLength} + header.bodyLength, header.credentialLength),
        &plain);
    if (error == JOL_OK) {
        error = Split(plain, one, &first, &second);
    }
    if (error != JOL_OK) {
        return error;
    }
    if (type == CREDENTIAL_HOST_SECRET || type == CREDENTIAL_NAME_PASSWORD_OBSOLETE) {
        return JOL_E_LOGIN_TYPE_NOT_SUPPORTED;
    }
    if (type == CREDENTIAL_NAME_PASSWORD && first.empty()) {
        return JOL_E_GUEST_USER_PERMISSIONS;
    }
    SecretBytes area;
    Append(&area, static_cast<uint32_t>(first.size()));
    if (!one) {
        Append(&area, static_cast<uint32_t>(second.size()));
    }
    const SecretText text = one ? SecretText(first) : JolMsg_EncodeNamePassword(first, second);
    area.insert(area.end(), text.c_str(), text.c_str() + text.size() + 1);
    command->guestCredential = std::move(area);
    return JOL_OK;
}
