// What a client must show before its requests are carried out.
#include <cstring>

#include "lib/crypto/cryptoKeyedHash.h"
#include "lib/log/log.h"
#include "lib/mirraneMsg/jolTranslate.h"
#include "lib/misc/encoding/littleEndian.h"
#include "management/automation/automationInt.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"

namespace {

// Ignores the result of the check, so it may only be given messages that have passed it; the
// trailer's place is worked out from the lengths read here.
JolRequestHeader HeaderOf(std::span<const uint8_t> message) {
    JolRequestHeader request;
    (void)JolMsg_CheckRequest(message, &request);  // which the caller has done
    return request;
}

std::span<const uint8_t> TrailerOf(const JolRequestHeader& request,
                                   std::span<const uint8_t> message) {
    const JolHeader& common = request.common;
    // The trailer follows header, body and credential: with lengths of 60, 8 and 12 it starts at
    // byte 80. The sum is made in size_t, so large lengths aren't added in a narrower type. The
    // message must really have a trailer, which callers learn from JOL_REQUEST_HAS_TRAILER.
    return message.subspan(
        size_t{common.headerLength} + common.bodyLength + common.credentialLength, kJolTrailerSize);
}

// Writing a variable of the guest changes nothing of the machine.
bool WritesGuestVariable(const JolRequestHeader& request, std::span<const uint8_t> message) {
    JolCursor body;
    // A body too short to hold the type counts as no guest variable, and so the request needs
    // privilege.
    if (JolMsg_ParseRequest(message, kWriteVariableSize, &body) != JOL_OK) {
        return false;
    }
    const auto type = JolMsg_Read<int32_t>(&body);
    return request.command == JOL_COMMAND_WRITE_VARIABLE &&
           (type == JOL_VARIABLE_GUEST || type == JOL_VARIABLE_GUEST_ENVIRONMENT);
}

// A macro, so that function and line are those of the place that reports. It yields the error,
// which lets callers return it directly.
#define REPORT(error, ...) Jol_ReportError(error, __func__, __LINE__, __FILE__, __VA_ARGS__)

JolError CheckTrailer(const VMAutomationConnection& connection, const JolRequestHeader& request,
                      std::span<const uint8_t> message, const CryptoKey* key) {
    if ((request.flags & JOL_REQUEST_HAS_TRAILER) == 0) {
        return REPORT(JOL_E_INVALID_MESSAGE_HEADER,
                      "Authentication data missing in Command "
                      "Request.");
    }
    JolTrailer trailer;
    const std::span<const uint8_t> end = TrailerOf(request, message);
    memcpy(&trailer, end.data(), sizeof trailer);
    // A nonce of 0 means that none has been given out, so a trailer with 0 can't match a new
    // connection. The request for a nonce is let past this test, as its client has none yet, but
    // not past the hash.
    if (request.command != JOL_COMMAND_GENERATE_NONCE &&
        (connection.nonce == 0 || trailer.nonce != connection.nonce)) {
        return REPORT(JOL_E_AUTHENTICATION_FAIL, "Invalid Nonce specified in request message.");
    }
    const std::span<const uint8_t> keyData = CryptoKey_GetKeyData(key);
    if (keyData.empty()) {
        return REPORT(JOL_E_CRYPTO_ERROR, "Failed to get Key data.");
    }
    const CryptoKeyedHash* hash = nullptr;
    uint8_t mac[sizeof trailer.mac];
    CryptoError error = CryptoKeyedHash_FromString("HMAC-SHA-256", &hash);
    if (error == CryptoError::Success) {
        // The hash covers everything before its own field: header, body, credential and the first
        // fields of the trailer. With a trailer at byte 80 and the field 8 bytes into it, that is
        // the first 88 bytes.
        const auto macStart =
            static_cast<size_t>(end.data() - message.data()) + offsetof(JolTrailer, mac);
        error = CryptoKeyedHash_Compute(hash, keyData, message.first(macStart), mac);
    }
    if (error != CryptoError::Success) {
        return REPORT(Jol_TranslateCryptoError(error), "CryptoKeyedHash_Compute failed, err=%d",
                      static_cast<int>(error));
    }
    // Takes the last bytes of the trailer, so the hash must remain its last field.
    if (!CryptoKeyedHash_Equal(mac, end.last(sizeof mac))) {
        return REPORT(JOL_E_AUTHENTICATION_FAIL, "Authentication Failure for Encrypted VM.");
    }
    return JOL_OK;
}

}  // namespace

// Decides by privilege alone; the key of an encrypted machine is checked by
// VMAutomation_AuthenticateRequest. A category that breaks out of the switch is refused unless the
// configuration names the command as an exception.
bool VMAutomationIsCommandAllowedForConnection(const VMAutomationConnection& connection,
                                               std::span<const uint8_t> message) {
    const JolRequestHeader request = HeaderOf(message);
    if (connection.privileged) {
        return true;
    }
    const char* const name = JolMsg_GetCommandName(request.command);
    switch (JolMsg_GetCommandSecurityCategory(request.command)) {
        case JolSecurity::Everybody:
            return true;
        case JolSecurity::Unknown:  // the dispatcher answers it
            Jol_Debug("%s: Received unknown command with op code %d.\n", __func__, request.command);
            return true;
        case JolSecurity::GuestVariables:
            if (WritesGuestVariable(request, message)) {
                return true;
            }
            break;
        case JolSecurity::Privileged:
            break;
    }
    if (ConfigDB_GetBool(false, "jol.commandSecurityOverride.%s", name)) {
        Log("%s: Overriding the security category of a command (%s).\n",
            "VMAutomationCheckCommandOverride", name);
        return true;
    }
    Warning("%s: Received privileged command (%s) on an unprivileged connection (id is %u).\n",
            __func__, name, connection.id);
    return false;
}

// The first request with a trailer sets the start, and each later one must be one higher. After 7
// comes 8; a second 8 is then refused, and 9 stays expected because a mismatch changes nothing.
// Requests without a trailer pass and don't count.
JolError VMAutomation_AuthenticateSequenceNumber(VMAutomationConnection* connection,
                                                 std::span<const uint8_t> message) {
    const JolRequestHeader request = HeaderOf(message);
    if ((request.flags & JOL_REQUEST_HAS_TRAILER) == 0) {
        return JOL_OK;
    }
    const auto sequence = LoadLittleEndian<uint32_t>(TrailerOf(request, message).data() +
                                                     offsetof(JolTrailer, sequence));
    if (connection->sequenceInitialized && sequence != connection->expectedSequence) {
        return REPORT(JOL_E_AUTHENTICATION_FAIL,
                      "Mismatch in expected and received sequence number for command with opcode "
                      "%d, Expected= %u, Received= %u\n",
                      request.command, connection->expectedSequence, sequence);
    }
    connection->sequenceInitialized = true;
    // Unsigned, so 4294967295 is followed by 0.
    connection->expectedSequence = sequence + 1;
    return JOL_OK;
}

JolError VMAutomation_AuthenticateRequest(VMAutomationConnection* connection,
                                          std::span<const uint8_t> message) {
    // Holds a share of the key, so it stays alive during the check even if the configuration lets
    // go of it. Without a key every request passes, and the connection isn't marked.
    const std::shared_ptr<const CryptoKey> key = ConfigDB_GetDataFileKey();
    if (key == nullptr) {
        return JOL_OK;
    }
    const JolRequestHeader request = HeaderOf(message);
    const JolError error = CheckTrailer(*connection, request, message, key.get());
    // A recorded request for a nonce could have come from anybody.
    if (error == JOL_OK && request.command != JOL_COMMAND_GENERATE_NONCE) {
        // Stays set when a later request fails. It is what opens the events of an encrypted
        // machine to this connection.
        connection->authenticated = true;
    }
    return error;
}

// Asks about encryption at each call, so a connection that has shown no key stops hearing events
// once the machine is encrypted.
bool VMAutomation_MayHearEvents(const VMAutomationConnection& connection) {
    return connection.authenticated || !ConfigDB_IsEncrypted();
}
