// tpm2emu: plays the TPM 2.0 of one virtual machine, by means of libtpms.
//
//     tpm2emu -r3 -w4
//
// It reads requests from one descriptor and writes answers to the other. The messages and their
// numbers are described in devices/vtpm/tpm2Emu.h. What the TPM must not forget is kept by the
// machine, which stores it encrypted with its other files; this program opens no files.
//
// The machine's memory, big-endian:
//
//     offset  length
//     0       4       "ZTPM"
//     4       1       1: the certificate still has to be written into the TPM
//     5       256     modulus of the endorsement key, RSA 2048
//     261     4       length of its certificate
//     265             certificate, DER
//                     state of libtpms
//
// A saved state is the length of that memory (4), the memory, and the volatile state of libtpms.
#include <libtpms/tpm_error.h>
#include <libtpms/tpm_library.h>
#include <libtpms/tpm_memory.h>
#include <libtpms/tpm_nvfilename.h>
#include <libtpms/tpm_tis.h>
#define OPENSSL_SUPPRESS_DEPRECATED  // for a key of a modulus
#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "devices/vtpm/tpm2Emu.h"
#include "lib/misc/encoding/bigEndian.h"

namespace {

using Bytes = std::vector<uint8_t>;
using View = std::span<const uint8_t>;

constexpr int32_t kFailed = -4;

int readEnd = -1;
int writeEnd = -1;

// ---- Messages ----------------------------------------------------------------------------------

struct Message {
    uint16_t type;
    uint16_t sequence;
    int32_t status;  // below 0: there is no payload
    Bytes payload;
};

// The machine has gone: so has its TPM.
[[noreturn]] void Leave() { _exit(0); }

void ReadAll(void* buffer, size_t size) {
    for (auto* at = static_cast<uint8_t*>(buffer); size != 0;) {
        const ssize_t got = read(readEnd, at, size);
        if (got <= 0) {
            if (got < 0 && errno == EINTR) {
                continue;
            }
            Leave();
        }
        at += got;
        size -= static_cast<size_t>(got);
    }
}

void WriteAll(View bytes) {
    while (!bytes.empty()) {
        const ssize_t put = write(writeEnd, bytes.data(), bytes.size());
        if (put < 0) {
            if (errno == EINTR) {
                continue;
            }
            Leave();
        }
        bytes = bytes.subspan(static_cast<size_t>(put));
    }
}

void Send(uint16_t type, uint16_t sequence, int32_t status, View payload = {}) {
    uint8_t header[8];
    StoreBigEndian(header, type);
    StoreBigEndian(header + 2, sequence);
    StoreBigEndian(header + 4, status < 0 ? static_cast<uint32_t>(status)
                                          : static_cast<uint32_t>(payload.size()));
    WriteAll(header);
    if (status >= 0) {
        WriteAll(payload);
    }
}

Message Receive() {
    uint8_t header[8];
    ReadAll(header, sizeof header);
    Message message = {LoadBigEndian<uint16_t>(header),
                       LoadBigEndian<uint16_t>(header + 2),
                       static_cast<int32_t>(LoadBigEndian<uint32_t>(header + 4)),
                       {}};
    if (message.status > static_cast<int32_t>(kTPM2EmuLargestPayload)) {
        Leave();  // not a machine
    }
    message.payload.resize(std::max(message.status, 0));
    ReadAll(message.payload.data(), message.payload.size());
    return message;
}

// Asks the machine, which waits for the answer to its own request meanwhile.
Message AskMachine(uint16_t type, View payload = {}) {
    static uint16_t sequence = 0;
    if (payload.size() > kTPM2EmuLargestPayload) {
        return {type, sequence, kFailed, {}};
    }
    Send(type, ++sequence, 0, payload);
    return Receive();
}

void LogLine(const std::string& text) {
    const std::string line = text + "\n";
    AskMachine(TPM2EMU_LOG, {reinterpret_cast<const uint8_t*>(line.c_str()), line.size() + 1});
}

// When a command makes libtpms fail, it writes a line that says where, and then the whole command,
// which may hold passwords. Only the line goes into the machine's log.
int libraryOutput = -1;

void LogLibraryFailure() {
    char text[200];
    const ssize_t size = pread(libraryOutput, text, sizeof text, 0);
    if (size > 0) {
        LogLine(std::string(text, std::find(text, text + size, '\n')));
        (void)!ftruncate(libraryOutput, 0);
        lseek(libraryOutput, 0, SEEK_SET);
    }
}

// ---- Memory ------------------------------------------------------------------------------------

constexpr uint8_t kMagic[] = {'Z', 'T', 'P', 'M'};
constexpr size_t kModulusSize = 256;
constexpr size_t kMemoryHeader = sizeof kMagic + 1 + kModulusSize + 4;

struct Memory {
    bool certificatePending = false;
    Bytes modulus = Bytes(kModulusSize);
    Bytes certificate;
    Bytes state;  // empty: there is none yet
};
Memory memory;
Bytes volatileState;  // what libtpms wants kept until the machine powers off

void Append(Bytes* bytes, View added) { bytes->insert(bytes->end(), added.begin(), added.end()); }
template <typename Value>
void AppendNumber(Bytes* bytes, Value value) {
    uint8_t encoded[sizeof value];
    StoreBigEndian(encoded, value);
    Append(bytes, encoded);
}

Bytes EncodeMemory() {
    Bytes encoded;
    Append(&encoded, kMagic);
    encoded.push_back(memory.certificatePending);
    Append(&encoded, memory.modulus);
    AppendNumber(&encoded, static_cast<uint32_t>(memory.certificate.size()));
    Append(&encoded, memory.certificate);
    Append(&encoded, memory.state);
    return encoded;
}

bool DecodeMemory(View encoded) {
    if (encoded.size() < kMemoryHeader || !std::equal(kMagic, std::end(kMagic), encoded.begin())) {
        return false;
    }
    const auto length = LoadBigEndian<uint32_t>(&encoded[kMemoryHeader - 4]);
    if (length > encoded.size() - kMemoryHeader) {
        return false;
    }
    const auto modulus = encoded.begin() + sizeof kMagic + 1;
    const auto certificate = encoded.begin() + kMemoryHeader;
    memory = {encoded[sizeof kMagic] != 0,
              {modulus, modulus + kModulusSize},
              {certificate, certificate + length},
              {certificate + length, encoded.end()}};
    return true;
}

// A saved state has to fit into one message. The volatile state behind the memory has 13 KiB when
// all slots for objects and sessions are taken, and longer keys need a little more.
constexpr size_t kLargestMemory = kTPM2EmuLargestPayload - 20 * 1024;
// More than one command can add.
constexpr size_t kLargestAddition = 4096;

bool IsMemoryFull() { return EncodeMemory().size() > kLargestMemory - kLargestAddition; }

Bytes storedMemory;  // as the machine has it; empty: unknown

// The machine's state has been restored, and it hasn't run since. If it is moving here, it still
// belongs to its source, and so does its NVRAM. What a TPM must not forget is there already, but
// the TPM's clock has gone on.
bool isArriving = false;

bool StoreMemory() {
    if (isArriving) {
        return true;
    }
    Bytes encoded = EncodeMemory();
    if (encoded != storedMemory) {
        storedMemory.clear();
        if (AskMachine(TPM2EMU_WRITE_MEMORY, encoded).status < 0) {
            return false;
        }
        storedMemory = std::move(encoded);
    }
    return true;
}

// ---- What libtpms asks for ---------------------------------------------------------------------

uint8_t locality = 0;

Bytes* FindState(const char* name) {
    return strcmp(name, TPM_PERMANENT_ALL_NAME) == 0   ? &memory.state
           : strcmp(name, TPM_VOLATILESTATE_NAME) == 0 ? &volatileState
                                                       : nullptr;
}

TPM_RESULT LoadState(unsigned char** data, uint32_t* length, uint32_t, const char* name) {
    const Bytes* const state = FindState(name);
    if (state == nullptr || state->empty()) {
        return TPM_RETRY;  // there is none
    }
    if (TPM_Malloc(data, static_cast<uint32_t>(state->size())) != TPM_SUCCESS) {
        return TPM_FAIL;
    }
    std::ranges::copy(*state, *data);
    *length = static_cast<uint32_t>(state->size());
    return TPM_SUCCESS;
}

TPM_RESULT StoreState(const unsigned char* data, uint32_t length, uint32_t, const char* name) {
    Bytes* const state = FindState(name);
    if (state == nullptr) {
        return TPM_FAIL;
    }
    state->assign(data, data + length);
    return state != &memory.state || StoreMemory() ? TPM_SUCCESS : TPM_FAIL;
}

TPM_RESULT DeleteState(uint32_t, const char* name, TPM_BOOL) {
    if (Bytes* const state = FindState(name)) {
        state->clear();
    }
    return TPM_SUCCESS;
}

TPM_RESULT GetLocality(TPM_MODIFIER_INDICATOR* answer, uint32_t) {
    *answer = locality;
    return TPM_SUCCESS;
}

TPM_RESULT GetPhysicalPresence(TPM_BOOL* answer, uint32_t) {
    *answer = FALSE;
    return TPM_SUCCESS;
}

// ---- Commands of our own -----------------------------------------------------------------------

std::optional<Bytes> Process(View command) {
    static unsigned char* response = nullptr;  // reused, as the library wants it
    static uint32_t allocated = 0;
    uint32_t size = 0;
    Bytes copy(command.begin(), command.end());
    const TPM_RESULT result = TPMLIB_Process(&response, &size, &allocated, copy.data(),
                                             static_cast<uint32_t>(copy.size()));
    LogLibraryFailure();
    return result == TPM_SUCCESS ? std::optional(Bytes(response, response + size)) : std::nullopt;
}

enum TPMCommand : uint32_t {
    TPM2_EVICT_CONTROL = 0x120,
    TPM2_NV_UNDEFINE_SPACE = 0x122,
    TPM2_NV_DEFINE_SPACE = 0x12A,
    TPM2_CREATE_PRIMARY = 0x131,
    TPM2_NV_WRITE = 0x137,
    TPM2_NV_CHANGE_AUTH = 0x13B,
    TPM2_STARTUP = 0x144,
    TPM2_SHUTDOWN = 0x145,
    TPM2_FLUSH_CONTEXT = 0x165,
};

constexpr uint16_t kNoSessions = 0x8001;
constexpr uint16_t kSessions = 0x8002;
constexpr uint32_t kEndorsement = 0x4000000B;
constexpr uint32_t kPlatform = 0x4000000C;

// The empty password.
constexpr uint8_t kPassword[] = {0, 0, 0, 9, 0x40, 0, 0, 9, 0, 0, 0, 0, 0};

// The response, if it is one of success.
std::optional<Bytes> Run(uint16_t tag, uint32_t code, View body) {
    constexpr size_t kHeader = 10;
    Bytes command;
    AppendNumber(&command, tag);
    AppendNumber(&command, static_cast<uint32_t>(kHeader + body.size()));
    AppendNumber(&command, code);
    Append(&command, body);
    std::optional<Bytes> response = Process(command);
    return response && response->size() >= kHeader && LoadBigEndian<uint32_t>(&(*response)[6]) == 0
               ? std::move(response)
               : std::nullopt;
}

bool StartUp() { return Run(kNoSessions, TPM2_STARTUP, Bytes{0, 0}).has_value(); }
bool ShutDown() { return Run(kNoSessions, TPM2_SHUTDOWN, Bytes{0, 0}).has_value(); }

// The key that every system derives from the TPM's seed by the TCG's template.
bool FindEndorsementKey() {
    constexpr uint8_t kTemplate[] = {
        0x00, 0x01, 0x00, 0x0B, 0x00, 0x03, 0x00, 0xB2, 0x00, 0x20, 0x83, 0x71, 0x97, 0x67,
        0x44, 0x84, 0xB3, 0xF8, 0x1A, 0x90, 0xCC, 0x8D, 0x46, 0xA5, 0xD7, 0x24, 0xFD, 0x52,
        0xD7, 0x6E, 0x06, 0x52, 0x0B, 0x64, 0xF2, 0xA1, 0xDA, 0x1B, 0x33, 0x14, 0x69, 0xAA,
        0x00, 0x06, 0x00, 0x80, 0x00, 0x43, 0x00, 0x10, 0x08, 0x00, 0x00, 0x00, 0x00, 0x00};
    constexpr size_t kHandle = 10;
    constexpr size_t kPublic = 20;  // begins like the template
    constexpr size_t kModulus = kPublic + sizeof kTemplate + 2;
    Bytes body;
    AppendNumber(&body, kEndorsement);
    Append(&body, kPassword);
    AppendNumber(&body, uint16_t{4});
    AppendNumber(&body, uint32_t{0});  // neither a password nor data
    AppendNumber(&body, static_cast<uint16_t>(sizeof kTemplate + 2 + kModulusSize));
    Append(&body, kTemplate);
    AppendNumber(&body, static_cast<uint16_t>(kModulusSize));
    Append(&body, Bytes(kModulusSize));
    Append(&body, Bytes(2 + 4));  // no outside information, no PCRs
    const std::optional<Bytes> response = Run(kSessions, TPM2_CREATE_PRIMARY, body);
    if (!response || response->size() < kModulus + kModulusSize) {
        return false;
    }
    memory.modulus.assign(response->begin() + kModulus,
                          response->begin() + kModulus + kModulusSize);
    return Run(kNoSessions, TPM2_FLUSH_CONTEXT, View(*response).subspan(kHandle, 4)).has_value();
}

// A certificate that tells the key, signed by nobody in particular, until a client brings one of an
// authority. The key itself can't sign, so there is no request for one.
bool MakeCertificate() {
    constexpr long kThirtyYears = 30L * 365 * 24 * 3600;
    RSA* const rsa = RSA_new();
    BIGNUM* const exponent = BN_new();
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(EVP_PKEY_new(), EVP_PKEY_free);
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> issuer(EVP_RSA_gen(2048),
                                                                     EVP_PKEY_free);
    const std::unique_ptr<X509, decltype(&X509_free)> certificate(X509_new(), X509_free);
    if (BN_set_word(exponent, RSA_F4) != 1 ||
        RSA_set0_key(rsa, BN_bin2bn(memory.modulus.data(), kModulusSize, nullptr), exponent,
                     nullptr) != 1 ||
        EVP_PKEY_assign_RSA(key.get(), rsa) != 1 || issuer == nullptr) {
        return false;
    }
    X509_NAME* const name = X509_get_subject_name(certificate.get());
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC,
                               reinterpret_cast<const uint8_t*>("Virtual TPM"), -1, -1, 0);
    X509_set_version(certificate.get(), 2);
    X509_set_issuer_name(certificate.get(), name);
    ASN1_INTEGER_set(X509_get_serialNumber(certificate.get()), 1);
    X509_gmtime_adj(X509_getm_notBefore(certificate.get()), 0);
    X509_gmtime_adj(X509_getm_notAfter(certificate.get()), kThirtyYears);
    unsigned char* der = nullptr;
    if (X509_set_pubkey(certificate.get(), key.get()) != 1 ||
        X509_sign(certificate.get(), issuer.get(), EVP_sha256()) == 0) {
        return false;
    }
    const int length = i2d_X509(certificate.get(), &der);
    if (length <= 0) {
        return false;
    }
    memory.certificate.assign(der, der + length);
    OPENSSL_free(der);
    memory.certificatePending = true;
    return AskMachine(TPM2EMU_EK_CERTIFICATE, memory.certificate).status >= 0;
}

// Puts the certificate where systems look for it.
bool WriteCertificate() {
    constexpr uint32_t kIndex = 0x01C00002;
    constexpr uint32_t kAttributes = 0x42072001;  // the platform writes, everybody reads
    constexpr size_t kLargestWrite = 1024;
    Bytes where;
    AppendNumber(&where, kPlatform);
    AppendNumber(&where, kIndex);
    Append(&where, kPassword);
    Run(kSessions, TPM2_NV_UNDEFINE_SPACE, where);  // the old one, if any

    Bytes space;
    AppendNumber(&space, kPlatform);
    Append(&space, kPassword);
    AppendNumber(&space, uint16_t{0});
    AppendNumber(&space, uint16_t{14});
    AppendNumber(&space, kIndex);
    AppendNumber(&space, uint16_t{0x0B});
    AppendNumber(&space, kAttributes);
    AppendNumber(&space, uint16_t{0});
    AppendNumber(&space, static_cast<uint16_t>(memory.certificate.size()));
    if (!Run(kSessions, TPM2_NV_DEFINE_SPACE, space)) {
        return false;
    }
    for (size_t at = 0; at < memory.certificate.size(); at += kLargestWrite) {
        const View part = View(memory.certificate)
                              .subspan(at, std::min(kLargestWrite, memory.certificate.size() - at));
        Bytes body = where;
        AppendNumber(&body, static_cast<uint16_t>(part.size()));
        Append(&body, part);
        AppendNumber(&body, static_cast<uint16_t>(at));
        if (!Run(kSessions, TPM2_NV_WRITE, body)) {
            return false;
        }
    }
    return true;
}

// ---- The guest's commands ----------------------------------------------------------------------

// Whether the command takes more of the TPM's memory.
bool NeedsMemory(View command) {
    constexpr size_t kCode = 6;
    constexpr size_t kEvictedObject = 14;
    constexpr uint8_t kPersistent = 0x81;
    if (command.size() <= kEvictedObject) {
        return false;
    }
    switch (LoadBigEndian<uint32_t>(&command[kCode])) {
        case TPM2_NV_DEFINE_SPACE:
        case TPM2_NV_CHANGE_AUTH:
            return true;
        case TPM2_EVICT_CONTROL:  // which removes an object that is in the memory
            return command[kEvictedObject] != kPersistent;
        default:
            return false;
    }
}

// The library's own limit is above what the machine can keep, and a failed write would end the TPM.
std::optional<Bytes> RunForGuest(View command) {
    constexpr uint8_t kNoSpace[] = {0x80, 0x01, 0, 0, 0, 10, 0, 0, 0x01, 0x4B};
    return NeedsMemory(command) && IsMemoryFull() ? Bytes(kNoSpace, std::end(kNoSpace))
                                                  : Process(command);
}

// ---- The machine's requests --------------------------------------------------------------------

bool failed = false;  // until the next reset
bool hashing = false;

bool PowerOn() {
    failed = hashing = false;
    return TPMLIB_MainInit() == TPM_SUCCESS;
}

bool PowerCycle() {
    TPMLIB_Terminate();
    return PowerOn();
}

// Before firmware runs, the platform's password is empty.
bool SetUpCertificate(bool isNew) {
    if (!isNew && !memory.certificatePending) {
        return true;
    }
    if (!StartUp() || (isNew && !(FindEndorsementKey() && MakeCertificate()))) {
        return false;
    }
    if (memory.certificatePending) {
        if (!WriteCertificate()) {
            LogLine("The certificate of the endorsement key doesn't fit into the TPM.");
        }
        memory.certificatePending = false;
    }
    return ShutDown() && PowerCycle() && StoreMemory();
}

int32_t Start(bool isNew) {
    if (!isNew) {
        const Message stored = AskMachine(TPM2EMU_READ_MEMORY);
        if (stored.status < 0 || !DecodeMemory(stored.payload) || memory.state.empty()) {
            LogLine("The memory of the TPM is damaged.");
            return kFailed;
        }
        storedMemory = stored.payload;
    }
    libraryOutput = memfd_create("libtpms", MFD_CLOEXEC);
    TPMLIB_SetDebugFD(libraryOutput);
    libtpms_callbacks callbacks = {};
    callbacks.sizeOfStruct = sizeof callbacks;
    callbacks.tpm_nvram_init = [] { return TPM_RESULT{TPM_SUCCESS}; };
    callbacks.tpm_nvram_loaddata = LoadState;
    callbacks.tpm_nvram_storedata = StoreState;
    callbacks.tpm_nvram_deletename = DeleteState;
    callbacks.tpm_io_init = [] { return TPM_RESULT{TPM_SUCCESS}; };
    callbacks.tpm_io_getlocality = GetLocality;
    callbacks.tpm_io_getphysicalpresence = GetPhysicalPresence;
    return TPMLIB_ChooseTPMVersion(TPMLIB_TPM_VERSION_2) == TPM_SUCCESS &&
                   TPMLIB_RegisterCallbacks(&callbacks) == TPM_SUCCESS && PowerOn() &&
                   SetUpCertificate(isNew)
               ? 0
               : kFailed;
}

std::optional<Bytes> Save() {
    unsigned char* buffer = nullptr;
    uint32_t length = 0;
    if (failed || TPMLIB_GetState(TPMLIB_STATE_PERMANENT, &buffer, &length) != TPM_SUCCESS) {
        return std::nullopt;
    }
    memory.state.assign(buffer, buffer + length);
    TPM_Free(buffer);
    if (TPMLIB_GetState(TPMLIB_STATE_VOLATILE, &buffer, &length) != TPM_SUCCESS) {
        return std::nullopt;
    }
    const Bytes encoded = EncodeMemory();
    Bytes saved;
    AppendNumber(&saved, static_cast<uint32_t>(encoded.size()));
    Append(&saved, encoded);
    saved.insert(saved.end(), buffer, buffer + length);
    TPM_Free(buffer);
    return saved.size() <= kTPM2EmuLargestPayload ? std::optional(saved) : std::nullopt;
}

bool Restore(View saved) {
    isArriving = true;
    TPMLIB_Terminate();
    if (saved.size() == 1 && saved[0] == 'F') {  // it had failed when it was saved
        const bool running = PowerOn();
        failed = true;
        return running;
    }
    if (saved.size() < 4) {
        return false;
    }
    const auto length = LoadBigEndian<uint32_t>(saved.data());
    if (length > saved.size() - 4 || !DecodeMemory(saved.subspan(4, length))) {
        return false;
    }
    const View rest = saved.subspan(4 + length);
    return TPMLIB_SetState(TPMLIB_STATE_PERMANENT, memory.state.data(),
                           static_cast<uint32_t>(memory.state.size())) == TPM_SUCCESS &&
           TPMLIB_SetState(TPMLIB_STATE_VOLATILE, rest.data(),
                           static_cast<uint32_t>(rest.size())) == TPM_SUCCESS &&
           PowerOn() && StoreMemory();
}

bool Hash(bool isFirst, View data) {
    if (isFirst) {
        hashing = TPM_IO_Hash_Start() == TPM_SUCCESS;
    }
    return hashing &&
           TPM_IO_Hash_Data(data.data(), static_cast<uint32_t>(data.size())) == TPM_SUCCESS;
}

bool SetCertificate(View der) {
    constexpr size_t kLargestCertificate = 2048;  // that the TPM takes
    if (der.size() > kLargestCertificate) {
        LogLine("The certificate of the endorsement key is too long.");
        return false;
    }
    const unsigned char* at = der.data();
    const std::unique_ptr<X509, decltype(&X509_free)> certificate(
        d2i_X509(nullptr, &at, static_cast<long>(der.size())), X509_free);
    const EVP_PKEY* const key =
        certificate == nullptr ? nullptr : X509_get0_pubkey(certificate.get());
    BIGNUM* modulus = nullptr;
    if (key == nullptr || at != der.data() + der.size() ||
        EVP_PKEY_get_bn_param(key, "n", &modulus) != 1) {
        return false;
    }
    Bytes encoded(kModulusSize);
    const bool matches =
        BN_bn2binpad(modulus, encoded.data(), kModulusSize) == static_cast<int>(kModulusSize) &&
        encoded == memory.modulus;
    BN_free(modulus);
    if (matches) {  // the TPM gets it when the machine powers on next
        memory.certificate.assign(der.begin(), der.end());
        memory.certificatePending = true;
    }
    return matches && StoreMemory();
}

// Whether only a machine that runs, or is about to, asks for this.
bool IsOfRunningMachine(uint16_t type) {
    return type != TPM2EMU_SAVE && type != TPM2EMU_RESTORE && type != TPM2EMU_SHUT_DOWN;
}

// A status below 0, or 0 with the answer's payload.
int32_t Serve(uint16_t type, View payload, Bytes* answer) {
    constexpr size_t kCommandPrefix = 8;
    if (isArriving && IsOfRunningMachine(type)) {
        isArriving = false;
        StoreMemory();  // after a failure the next change is stored with it
    }
    const auto take = [&](std::optional<Bytes> result) {
        *answer = result.value_or(Bytes());
        return result ? 0 : kFailed;
    };
    const auto statusOf = [](bool done) { return done ? 0 : kFailed; };
    switch (type) {
        case TPM2EMU_START:
        case TPM2EMU_START_NEW:
            return Start(type == TPM2EMU_START_NEW);
        case TPM2EMU_COMMAND:
            if (payload.size() <= kCommandPrefix || failed) {
                return kFailed;
            }
            locality = payload[0];
            return take(RunForGuest(payload.subspan(kCommandPrefix)));
        case TPM2EMU_SAVE:
            return take(Save());
        case TPM2EMU_RESTORE:
            return statusOf(Restore(payload));
        case TPM2EMU_RESET:
            return statusOf(PowerCycle());
        case TPM2EMU_HASH_START:
        case TPM2EMU_HASH_DATA:
            return statusOf(Hash(type == TPM2EMU_HASH_START, payload));
        case TPM2EMU_HASH_END:
            return statusOf(std::exchange(hashing, false) && TPM_IO_Hash_End() == TPM_SUCCESS);
        case TPM2EMU_SET_EK_CERTIFICATE:
            return statusOf(SetCertificate(payload));
        case TPM2EMU_SHUT_DOWN:
            return 0;
        default:
            return TPM2EMU_UNKNOWN_REQUEST;
    }
}

}  // namespace

int main(int argc, char** argv) {
    for (int option; (option = getopt(argc, argv, "r:w:")) != -1;) {
        if (option == 'r') {
            readEnd = atoi(optarg);
        } else if (option == 'w') {
            writeEnd = atoi(optarg);
        }
    }
    if (readEnd < 0 || writeEnd < 0) {
        fprintf(stderr, "usage: tpm2emu -rDESCRIPTOR -wDESCRIPTOR\nA virtual machine starts it.\n");
        return 2;
    }
    bool started = false;
    for (;;) {
        const Message request = Receive();
        const bool starts = request.type == TPM2EMU_START || request.type == TPM2EMU_START_NEW;
        Bytes answer;
        const int32_t status = started != starts || request.type == TPM2EMU_SHUT_DOWN
                                   ? Serve(request.type, request.payload, &answer)
                                   : kFailed;
        started |= starts && status == 0;
        Send(request.type | 1, request.sequence, status, answer);
        if (request.type == TPM2EMU_SHUT_DOWN) {
            Leave();
        }
    }
}
