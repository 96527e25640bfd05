// The machine's NVRAM: the entries that its platform devices keep (qev/main/nvram/nvramManager.h).
//
// It is there from the power-on row "Nvman" to power-off; without it calls fail. One thread at a
// time. The user is told when a write fails; from then on the machine runs on without changing the
// file.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "qev/main/nvram/nvramManager.h"

struct CheckpointState;

inline constexpr std::string_view kNvramTPMEntry = "VTPM NVM";

enum class NvmanOnFailure { Fail, ResetToDefaults };
// Of a shorter entry the rest of the buffer is zeros. With ResetToDefaults a failure writes the
// default entries and reads again.
[[nodiscard]] bool Nvman_ReadEntry(std::string_view name, std::span<uint8_t> buffer,
                                   NvmanOnFailure onFailure);
[[nodiscard]] bool Nvman_WriteEntry(std::string_view name, std::span<const uint8_t> data);
bool Nvman_DeleteEntry(std::string_view name);
[[nodiscard]] bool Nvman_GetEntrySize(std::string_view name, uint32_t* size);
// Refused during a checkpoint.
[[nodiscard]] bool Nvman_ResetToDefaults();

// For a migration, which holds the VM lock: it makes the NVRAM non-persistent, and gives it its old
// mode back when the machine stays here.
NvramMode Nvman_GetMode();
void Nvman_SetMode(NvramMode mode);
void Nvman_CloseForMigration();

// For the checkpoint functions of devices with an entry: the second machine of a fault-tolerant
// pair, which takes over, writes what it has received to its file. True for any other checkpoint.
[[nodiscard]] bool Nvman_FlushAfterFTFailover(const CheckpointState* state, std::string_view name,
                                              std::span<const uint8_t> data);
