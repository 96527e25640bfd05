// Between the sources of the migration module.
//
// A machine moves in these steps; each side has a process of its own:
//
//     client asks                   source                     destination
//     Migrate.PrepareSource         checks, SourcePrepared
//     Bootstrap.Migrate                                        powers on, and waits for the data
//     Migrate.MigrateSource         connects, stops the guest,
//                                   sends all, hands over      restores, takes over, runs
//                                   powers off
//
// A failure at any point before the last step leaves the guest running at its source.
//
// Main thread.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "lib/user/msgList.h"
#include "management/migrate/migrateSpec.h"
#include "qev/zorad/zoradRequest.h"

struct Dumper;

// The numbers are in logs and in messages to the user.
enum class MigrateState : uint32_t {
    None = 0,
    SourcePrepared = 1,
    SourceStarted = 2,   // connects
    SourceStunning = 4,  // the guest stops, and the machine is sent
    SourceStunned = 5,   // the destination decides
    SourceFinished = 6,
    DestPrepared = 8,
    DestWaiting = 9,
    DestReceiving = 10,
    DestRestoring = 11,
    DestFinished = 12,
};

// The requests of clients. False with pending messages.
[[nodiscard]] bool Migrate_PrepareSource(const std::string& hostUUID,
                                         const std::vector<uint8_t>& spec);
// Answers the request when the migration has ended.
void Migrate_Start(const ZoradRequest& request, uint64_t migrationId, uint32_t worldId);
// The request is answered in the place of the one that has waited.
void Migrate_AttachPending(const ZoradRequest& request, uint64_t migrationId);
void Migrate_Cancel();

// Declares the migration failed, for these reasons and the thread's pending messages. A source goes
// on running its guest.
void Migrate_SetFailureMsgList(MsgList reasons);

// The percentage that users and the waiting client see.
void Migrate_ShowProgress(int percent);

// What the module's fields show of the last migration.
struct MigrateOutcome {
    uint64_t migrationId = 0;
    bool isSource = false;
    int32_t hostlogState = 0;  // HostlogState
    MsgList error;
};
const MigrateOutcome& Migrate_GetOutcome();

// The module's device, while a machine exists.
void MigrateModule_Register();
void MigrateModule_Publish();
void Migrate_PowerOff();  // the machine goes
