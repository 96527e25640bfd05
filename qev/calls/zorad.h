// Calls into the control server and the management classes, for the layers below, which can't
// include the owner's own headers. Main thread, unless said otherwise.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

enum class VUIDialogType : int;
enum class MsgSeverity : int;
struct MiscOptsFields;
struct MsgList;
struct UpgradeFields;
struct UUIDQEVFields;
struct ZoradClass;

// Forgets what the adapter was to do after a migration. Any thread.
void QEVZoradClassEthernet_SetMigrateConnect(int adapter, int value);

// Publishes the fields of the OverheadMem module. Any thread.
struct OverheadMemFields {
    struct Pages {
        uint32_t paged;
        uint32_t nonpaged;  // and anonymous
        uint32_t excluded;
    };
    Pages atPowerOn;
    Pages current;
    uint32_t value;
    std::vector<std::pair<std::string, std::string>> configEntries;  // devices' settings
};
bool OverheadMem_Put(const OverheadMemFields& fields);

void CrashDetector_Put(bool crashed);  // publishes the crashed flag. Any thread.

// The management interfaces of the two modules' devices; null: none.
const ZoradClass* OverheadMem_GetZoradClass();
const ZoradClass* CrashDetector_GetZoradClass();

void ZoradControl_AppStateChanged(int variable, int oldCode, int newCode);
// The process ends because it couldn't start the machine. Waits for a client that asks for the
// power-on, where one may come, and tells it.
void Zorad_ReportExitError(int status);

// Step `done` of `total` of the power-on. True when the user cancelled it.
bool Zorad_SetPowerOnProgress(uint64_t done, uint64_t total);
void Zorad_FailHotPlugRequest();           // the power-on that completes a hot-plug request failed
void Zorad_StopListen();                   // the machine has stopped
void ZoradTransport_ServerResumeListen();  // the machine runs
// False with a message when no hot-plug batch is open.
bool ZoradHotPlugManager_IsBatchActive(MsgList* messages);

struct ConfigParamsFields {
    using Entries = std::vector<std::pair<std::string, std::string>>;  // name, value
    Entries values;                                                    // the machine's file
    Entries volatileValues;  // the configuration in effect
};
// Publishes the fields of the ConfigParams module.
bool ConfigParams_Put(const ConfigParamsFields& fields);

// Publishes the fields of the MiscOpts module (qev/main/config/miscOpts.h).
bool MiscOpts_Put(const MiscOptsFields& fields);

unsigned ZoradTransport_ServerNumClients();  // connected clients of the control server
void Zorad_MessageQueue(VUIDialogType type, int detail, const MsgList& messages,
                        const char* const* buttons, int id);
void Zorad_MessageDismiss(int id, int answer);
// Every message that is posted, shown or not.
void Zorad_MsgPostHook(MsgSeverity severity, const MsgList& messages);
// Publishes the fields of the UUIDQEV module (qev/main/config/uuidQEV.h).
bool UUIDQEV_Put(const UUIDQEVFields& fields);

// Publishes the fields of the Upgrade module (qev/main/config/upgrade.h).
bool Upgrade_Put(const UpgradeFields& fields);
const ZoradClass* Upgrade_GetZoradClass();  // its management interface; null: none

// Publishes the fields of the Bios module (devices/misc/firmware/biosConfig.h). Any thread.
struct BiosFields;
bool Bios_Put(const BiosFields& fields);

// The management interfaces of the platform's modules; null: none.
const ZoradClass* Bios_GetZoradClass();
const ZoradClass* GuestIsolation_GetZoradClass();
const ZoradClass* Serial_GetZoradClass();
const ZoradClass* Parallel_GetZoradClass();

// Publish the fields of the modules Chipset and HotButton. Any thread.
struct ChipsetZoradFields;
struct HotButtonFields;
bool Chipset_Put(const ChipsetZoradFields& fields);
bool HotButton_Put(const HotButtonFields& fields);

// Publish the fields of the modules Serial and Parallel (devices/misc/legacy/sioZorad.h). Any
// thread.
struct ParallelFields;
struct SerialFields;
bool Serial_Put(const std::vector<SerialFields>& ports);
bool Parallel_Put(const std::vector<ParallelFields>& ports);

// Publish the fields of the modules FeatureCompat (vmcore/qev/main/cpu/featureCompat.h) and GuestOS
// (qev/tools/guestOS.h).
struct FeatureCompatFields;
struct GuestOSFields;
bool FeatureCompat_Put(const FeatureCompatFields& fields);
bool GuestOS_Put(const GuestOSFields& fields);
const ZoradClass* FeatureCompat_GetZoradClass();
const ZoradClass* GuestOS_GetZoradClass();
