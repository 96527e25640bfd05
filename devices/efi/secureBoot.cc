// Secure boot: UEFI firmware asks the process about each image that it is about to run, through
// backdoor command 89.
//
// In:   EDI:ESI   the image's address
//       EBX       its length
//       ECX       bit 16: leave behind what the answer is based on, for the event log of a TPM
// Out:  EAX       1 approved, 2 denied
//       ECX       bit 17: that was done
//
// An image may run when "db" lists its hash or the certificate of a signer, and "dbx" neither.
#include "devices/efi/secureBoot.h"

#include <algorithm>
#include <memory>

#include "devices/efi/efiGuids.h"
#include "devices/efi/pvnvram.h"
#include "devices/firmware/backdoor.h"
#include "lib/authenticode/authVerify.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/ssl/ssl.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/calls/chipset.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

enum Answer : uint32_t { APPROVED = 1, DENIED = 2 };
constexpr uint32_t kRecordWanted = 1 << 16;
constexpr uint32_t kRecordWritten = 1 << 17;
constexpr uint32_t kKeptOfECX = 0x1FFFF;

// The check blocks the machine, so that an image can't have it verify signatures for minutes: each
// is read again for every certificate of the databases. Those of real images have some 20 KiB.
constexpr unsigned kMostSignatures = 64;
constexpr size_t kMostSignatureBytes = 256 * 1024;

using Digest = std::optional<std::vector<uint8_t>>;

class ImageCheck {
  public:
    ImageCheck(uint64_t address, uint32_t size) : address_(address) {
        SSL_Init(nullptr, nullptr, nullptr);
        image_.reset(Authenticode_Open(Read, size, this));
        if (image_ == nullptr) {
            Fail("SECUREBOOT: Failed to prepare PE/COFF image for verification.\n");
            return;
        }
        if (!HashWith(&SHA256HashParameters)) {
            Fail("SECUREBOOT: Failed to hash the image.\n");
            return;
        }
        LookUpHash(&SHA256HashParameters);
        isSigned_ = Authenticode_HasSignatures(image_.get());
        if (isSigned_ && !Authenticode_ForEachSignature(image_.get(), CheckSignature, this)) {
            Fail("SECUREBOOT: Failed to walk image certificate list.\n");
        }
    }

    // The database that decides; SECURE_BOOT_STATE: none, and the image is denied.
    SecureBootVariableIndex Authority() const {
        return failed_                       ? SECURE_BOOT_STATE
               : revoked_.match.has_value()  ? SECURE_BOOT_DBX
               : approved_.match.has_value() ? SECURE_BOOT_DB
                                             : SECURE_BOOT_STATE;
    }
    std::span<const uint8_t> Signature() const {
        const PvNvramMatch& match =
            Authority() == SECURE_BOOT_DBX ? revoked_.match : approved_.match;
        return match.value_or(std::span<const uint8_t>());
    }

    void LogDenial() const {
        const std::string signature =
            isSigned_ ? Str_AsprintfOrPanic(
                            "Signature: %u in db, %u in dbx, %u unrecognized, %u unsupported alg.",
                            approved_.signatures, revoked_.signatures, unrecognized_, unsupported_)
                      : "Unsigned.";
        Log("SECUREBOOT: %s Hash: %u in db, %u in dbx.\n", signature.c_str(), approved_.hashes,
            revoked_.hashes);
        if (failed_) {
            Log("SECUREBOOT: Analysis failed.\n");
        }
    }

  private:
    // What a database says about the image.
    struct Findings {
        unsigned hashes = 0;
        unsigned signatures = 0;
        PvNvramMatch match;  // the first one
    };

    static bool Read(void* self, uint64_t offset, void* buffer, size_t size) {
        PhysMem_Read(static_cast<ImageCheck*>(self)->address_ + offset, buffer, size, 0,
                     PHYSMEM_REQUESTER_CPU);
        return true;
    }

    void Fail(const char* text) {
        Log("%s", text);
        failed_ = true;
    }

    static bool Count(const PvNvramMatch& match, unsigned* count, Findings* findings) {
        if (match) {
            ++*count;
            if (!findings->match) {
                findings->match = match;
            }
        }
        return match.has_value();
    }

    // Each kind of hash is computed once: the guest could change the image between two times, and
    // make them take long.
    const Digest& HashWith(const AuthenticodeHashParams* algorithm) {
        Digest& digest = algorithm == &SHA256HashParameters ? sha256_ : sha1_;
        if (!digest) {
            digest = Authenticode_HashImage(image_.get(), algorithm);
        }
        return digest;
    }

    void LookUpHash(const AuthenticodeHashParams* algorithm) {
        const EFIGuid& type = *Authenticode_HashParamsGuid(algorithm);
        const std::vector<uint8_t>& hash = *HashWith(algorithm);
        Count(PvNvram_FindHashInDb(type, hash, SECURE_BOOT_DBX), &revoked_.hashes, &revoked_);
        Count(PvNvram_FindHashInDb(type, hash, SECURE_BOOT_DB), &approved_.hashes, &approved_);
    }

    static bool CheckSignature(const AuthenticodeImage*, std::span<const uint8_t> signature,
                               void* data) {
        auto* const self = static_cast<ImageCheck*>(data);
        const AuthenticodeHashParams* const algorithm =
            Authenticode_HashParamsForSignature(signature);
        if (algorithm == nullptr) {
            self->unsupported_++;
            return true;
        }
        self->bytesChecked_ += signature.size();
        if (++self->numChecked_ > kMostSignatures || self->bytesChecked_ > kMostSignatureBytes) {
            return false;
        }
        const Digest& digest = self->HashWith(algorithm);
        if (!digest) {
            self->Fail("SECUREBOOT: Failed to hash the image by type.\n");
            return false;
        }
        const auto look = [&](SecureBootVariableIndex database, Findings* findings) {
            return Count(PvNvram_FindCertInDb(signature, *digest, database), &findings->signatures,
                         findings);
        };
        const bool isRevoked = look(SECURE_BOOT_DBX, &self->revoked_);
        const bool isApproved = look(SECURE_BOOT_DB, &self->approved_);
        self->unrecognized_ += !isRevoked && !isApproved;
        if (algorithm != &SHA256HashParameters) {  // that hash has been looked up
            self->LookUpHash(algorithm);
        }
        return true;
    }

    const uint64_t address_;
    std::unique_ptr<AuthenticodeImage> image_;
    Digest sha256_;
    Digest sha1_;
    bool failed_ = false;
    bool isSigned_ = false;
    unsigned numChecked_ = 0;
    size_t bytesChecked_ = 0;
    unsigned unrecognized_ = 0;
    unsigned unsupported_ = 0;
    Findings approved_;
    Findings revoked_;
};

uint32_t ServeCommand(void*) {
    if (!PvNvram_SecureBootIsOn()) {
        return kBackdoorUnavailable;
    }
    const uint64_t address = uint64_t{VC_GetReg32(VCPU_RDI)} << 32 | VC_GetReg32(VCPU_RSI);
    const uint32_t size = VC_GetReg32(VCPU_RBX);
    const uint32_t wanted = VC_GetReg32(VCPU_RCX) & kKeptOfECX;
    VC_SetReg32(VCPU_RCX, wanted);
    if (size == 0) {
        return DENIED;
    }
    const ImageCheck check(address, size);
    const SecureBootVariableIndex authority = check.Authority();
    if (authority != SECURE_BOOT_DB) {
        check.LogDenial();
    }
    Log("SECUREBOOT: Image %s.\n", authority == SECURE_BOOT_DB ? "APPROVED" : "DENIED");
    if ((wanted & kRecordWanted) != 0 && PvNvram_RecordAuthority(authority, check.Signature())) {
        VC_SetReg32(VCPU_RCX, wanted | kRecordWritten);
    }
    return authority == SECURE_BOOT_DB ? APPROVED : DENIED;
}

bool PowerOn() {
    const bool available = HWVersionQEV_ConfigGetBool("uefi.secureBoot.available");
    const bool enabled = ConfigDB_GetBool(false, "uefi.secureBoot.enabled");
    if (enabled && Firmware_IsBIOS()) {
        Msg_AppendAndPost(
            MsgSeverity::Error,
            "@&!*@*@(msg.uefi.secureboot.requiresEFIPowerOff)UEFI Secure Boot is enabled for this "
            "virtual machine but UEFI firmware is not in use.\nThe virtual machine will now power "
            "off.");
        return false;
    }
    if (enabled && !available) {
        Msg_AppendAndPost(
            MsgSeverity::Error,
            "@&!*@*@(msg.uefi.secureboot.incorrectHWVersionPowerOff)UEFI Secure Boot is enabled "
            "but is not available with this hardware version.\nThe virtual machine will now power "
            "off.");
        return false;
    }
    if (Firmware_IsBIOS() || !available) {
        return true;
    }
    if (Device_Lookup("pvnvram") == nullptr) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.uefi.secureboot.needsPvnvram)UEFI Secure Boot support "
                          "requires at least Hardware Version 8.\nThe virtual machine will now "
                          "power off.");
        return false;
    }
    PvNvram_MarkSecureBootSupported();
    Backdoor_RegisterCommand(BACKDOOR_CMD_SECURE_BOOT, "SecureBoot", ServeCommand, nullptr,
                             Device_GetDefaultLock(), BACKDOOR_VM_LOCK);
    return true;
}

}  // namespace

bool SecureBoot_IsEnabled() { return PvNvram_SecureBootIsOn(); }

POWERON_ROW(127, "SecureBoot", PowerOn, nullptr);
