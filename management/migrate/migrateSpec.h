// What a client says about a migration, the same text to both sides:
//
//     migrationId = "7201554180421"            not 0
//     secret = "4d0f...c2"                     drawn at random, 16 characters or more: the two
//                                              sides prove to each other that they know it
//     sourceAddress = "192.0.2.1"
//     destinationAddress = "192.0.2.2"
//     maxSwitchoverSeconds = "30"              0: as configured
//     priority = "high"                        or "low"; for the log
//     invalidateSourceConfig = "TRUE"          the source's file can't be powered on afterwards
//     destinationName = "b.example:/vm/b.qev"  where its user is then told to look for the machine;
//                                              the destination's address by default
//     machine.memsize = "2048"                 the settings of the source's file, with full paths:
//                                              the destination's gets what it lacks, and loses the
//                                              devices that aren't among them, unless none is.
//                                              "qev.onpoweron..." among them takes the place of its
//                                              own
//
// It is written like a machine's file. Kinds of migration that this host has no means for are known
// by their keys, and refused.
#pragma once

#include <netinet/in.h>

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

struct MsgList;

struct MigrateSetting {
    std::string name;
    std::string value;
};

struct MigrateSpec {
    uint64_t migrationId = 0;
    in_addr source = {};
    in_addr destination = {};
    std::string secret;
    uint32_t maxSwitchoverSeconds = 0;
    bool highPriority = true;
    bool invalidateSourceConfig = false;
    std::string destinationName;
    std::vector<MigrateSetting> machine;
};

// Empty, with the reason in `messages`, for what can't be used. `isSource`: this process is the one
// that the machine leaves.
std::optional<MigrateSpec> MigrateSpec_Parse(std::span<const uint8_t> text, bool isSource,
                                             MsgList* messages);

std::string MigrateSpec_AddressText(in_addr address);
