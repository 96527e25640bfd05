// The device "pvnvram", through which UEFI firmware reads and writes its variables, as secure boot
// sees it. With the default device lock; without the device nothing is found and nothing kept.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "devices/efi/secureBootVariables.h"

// The variables of secure boot are made anew whenever the machine starts.
void PvNvram_MarkSecureBootSupported();
// What the firmware goes by.
bool PvNvram_SecureBootIsOn();

// Both answer the signature, with its owner, that lists the hash or belongs to the image's signer.
// It stays valid until a variable changes.
using PvNvramMatch = std::optional<std::span<const uint8_t>>;
PvNvramMatch PvNvram_FindHashInDb(const EFIGuid& type, std::span<const uint8_t> hash,
                                  SecureBootVariableIndex database);
// `signature` is one of an image with that digest.
PvNvramMatch PvNvram_FindCertInDb(std::span<const uint8_t> signature,
                                  std::span<const uint8_t> digest,
                                  SecureBootVariableIndex database);

// Leaves to the firmware, which measures it, what the last decision about an image was based on.
// With SECURE_BOOT_STATE there was nothing. False when the store is full.
bool PvNvram_RecordAuthority(SecureBootVariableIndex database, std::span<const uint8_t> signature);
