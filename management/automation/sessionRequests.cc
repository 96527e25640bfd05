// A client gets a key for its secrets and a number that proves its requests fresh, and another
// process of the machine hands its clients over.
#include <utility>

#include "lib/crypto/cryptoCipher.h"
#include "lib/log/log.h"
#include "lib/mirraneMsg/jolTranslate.h"
#include "lib/misc/random.h"
#include "lib/string/str.h"
#include "management/automation/automationInt.h"
#include "management/automation/connectionTransfer.h"

#define REPORT(error, ...) Jol_ReportError(error, __func__, __LINE__, __FILE__, __VA_ARGS__)

namespace {

JolError VMAutomation_MakeSessionKey(VMAutomationCommand* command, JolCursor* body) {
    constexpr int32_t kSymmetric = 1;
    JolMsg_ReadBytes(body, 16);
    if (JolMsg_Read<int32_t>(body) != kSymmetric) {
        return JOL_E_NOT_SUPPORTED;
    }
    const CryptoCipher* cipher = nullptr;
    std::unique_ptr<CryptoKey> key;
    SecretText text;
    CryptoError error = CryptoCipher_FromString(CRYPTO_DEFAULT_CIPHER, &cipher);
    if (error == CryptoError::Success) {
        error = CryptoKey_Generate(cipher, &key);
    }
    if (error == CryptoError::Success) {
        error = CryptoKey_Export(key.get(), nullptr, &text);
    }
    if (error != CryptoError::Success) {
        return Jol_TranslateCryptoError(error);
    }
    command->connection->sessionKey = std::move(key);
    JolMsg_Append<int32_t>(&command->reply, 0);
    JolMsg_Append<int32_t>(&command->reply, 0);
    JolMsg_Append<uint32_t>(&command->reply, static_cast<uint32_t>(text.size()));
    JolMsg_Append<int32_t>(&command->reply, kSymmetric);
    const std::span<const uint8_t> bytes = Secret_AsBytes(text);
    command->reply.insert(command->reply.end(), bytes.begin(), bytes.end());
    return JOL_OK;
}

JolError VMAutomation_GenerateNonce(VMAutomationCommand* command, JolCursor*) {
    uint64_t& nonce = command->connection->nonce;
    while (nonce == 0) {
        if (!Random_Crypto(sizeof nonce, &nonce)) {
            nonce = 0;
            return REPORT(JOL_E_FAIL, "Failed to Generate Nonce");
        }
    }
    JolMsg_Append<uint64_t>(&command->reply, nonce);
    return JOL_OK;
}

// ---- Connections of another process ----------------------------------------------------------

// Each of these requests has room for a second block, which isn't used.
JolError CheckSecondBlock(JolCursor* body, uint32_t size) {
    JolMsg_ReadBytes(body, size);
    if (body->error != JOL_OK) {
        return body->error;
    }
    return size == 0 ? JOL_OK
                     : REPORT(JOL_E_NOT_SUPPORTED,
                              "On POSIX SCM_RIGHTS must be used for FD "
                              "passing.");
}

JolError VMAutomation_TransferConnection(VMAutomationCommand* command, JolCursor* body) {
    const bool privileged = JolMsg_Read<uint8_t>(body) != 0;
    const auto keySize = JolMsg_Read<uint32_t>(body);
    const auto secondSize = JolMsg_Read<uint32_t>(body);
    const std::span<const uint8_t> keyText = JolMsg_ReadBytes(body, keySize);
    if (const JolError error = CheckSecondBlock(body, secondSize); error != JOL_OK) {
        return error;
    }
    if (!command->passedFd) {
        return REPORT(JOL_E_FILE_NOT_FOUND, "No FD received.");
    }
    std::unique_ptr<CryptoKey> key;
    if (!keyText.empty()) {
        const CryptoError error = CryptoKey_Import(Secret_AsText(keyText), nullptr, &key);
        if (error != CryptoError::Success) {
            return REPORT(Jol_TranslateCryptoError(error), "Failed to import the session key.");
        }
    }
    VMAutomationConnectionPtr& pending = command->connection->pendingTransfer;
    if (pending != nullptr) {
        return REPORT(JOL_E_ALREADY_EXISTS, "Another transfer already in progress.");
    }
    pending = VMAutomationNewConnection(command->passedFd.Take(), privileged, false);
    if (pending == nullptr) {
        return JOL_E_FAIL;
    }
    pending->sessionKey = std::move(key);
    return JOL_OK;
}

// The embedded message of the other two requests. Fails without a transfer.
JolError ReadEmbedded(VMAutomationCommand* command, JolCursor* body,
                      std::span<const uint8_t>* bytes) {
    const auto size = JolMsg_Read<uint32_t>(body);
    const auto secondSize = JolMsg_Read<uint32_t>(body);
    *bytes = JolMsg_ReadBytes(body, size);
    if (const JolError error = CheckSecondBlock(body, secondSize); error != JOL_OK) {
        return error;
    }
    return command->connection->pendingTransfer != nullptr
               ? JOL_OK
               : REPORT(JOL_E_FILE_NOT_FOUND, "Not doing transfer.");
}

JolError VMAutomation_TransferRequest(VMAutomationCommand* command, JolCursor* body) {
    std::span<const uint8_t> message;
    if (const JolError error = ReadEmbedded(command, body, &message); error != JOL_OK) {
        return error;
    }
    JolRequestHeader request;
    if (JolMsg_CheckRequest(message, &request) != JOL_OK ||
        request.common.totalLength != message.size()) {
        return REPORT(JOL_E_INVALID_MESSAGE_HEADER, "Invalid embedded message.");
    }
    const VMAutomationConnectionPtr& pending = command->connection->pendingTransfer;
    constexpr size_t kMaxTransferred = 256;
    if (pending->transferredRequests.size() >= kMaxTransferred) {
        return JOL_E_OUT_OF_MEMORY;
    }
    pending->transferredRequests.push_back(
        {nullptr, {message.begin(), message.end()}, std::move(command->passedFd)});
    return JOL_OK;
}

JolError VMAutomation_TransferFinalData(VMAutomationCommand* command, JolCursor* body) {
    std::span<const uint8_t> received;
    if (const JolError error = ReadEmbedded(command, body, &received); error != JOL_OK) {
        return error;
    }
    VMAutomation_StartTransferredConnection(
        std::exchange(command->connection->pendingTransfer, nullptr), received,
        std::move(command->passedFd));
    return JOL_OK;
}

constexpr auto kAtOnce = VMAutomationAnswer::ByDispatcher;
constexpr auto kAlways = VMAutomationNeeds::Nothing;
constexpr VMAutomationHandler kHandlers[] = {
    {JOL_CREATE_SESSION_KEY_COMMAND, 71, VMAutomation_MakeSessionKey, kAtOnce, kAlways},
    {JOL_COMMAND_GENERATE_NONCE, kJolHeaderSize, VMAutomation_GenerateNonce, kAtOnce, kAlways},
    {JOL_COMMAND_TRANSFER_CONNECTION, 60, VMAutomation_TransferConnection, kAtOnce, kAlways},
    {JOL_COMMAND_TRANSFER_REQUEST, 59, VMAutomation_TransferRequest, kAtOnce, kAlways},
    {JOL_COMMAND_TRANSFER_FINAL_DATA, 59, VMAutomation_TransferFinalData, kAtOnce, kAlways},
};

}  // namespace

const VMAutomationHandlers vmAutomationSessionHandlers = kHandlers;
