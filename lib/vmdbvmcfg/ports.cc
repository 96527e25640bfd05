#include "lib/vmdbvmcfg/ports.h"

#include "lib/vmdbvmcfg/deviceKind.h"

namespace {

using enum VmdbVmCfgType;

constexpr VmdbVmCfgRow kFile[] = {{"filePath", "%s.fileName", Str}};

// ---- Floppy drives ---------------------------------------------------------------------------

constexpr VmdbVmCfgRow kFloppyImage[] = {
    {"filePath", "%s.fileName", Str},
    {"readonly", "%s.readonly", Bool},
};

VmdbError MapFloppyBacking(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDevice& device) {
    const std::string hostDrive = "/dev/fd" + std::to_string(device.number);
    const VmdbVmCfgRow drive[] = {
        {"hostdev", "%s.fileName", Str, hostDrive.c_str()},
        {"autodetect", "%s.autodetect", Bool},
        {"clientDevice", "%s.clientDevice", Bool},
    };
    const VmdbVmCfgBacking backings[] = {
        {"device", "device", drive},
        {"file", "image", kFloppyImage},
    };
    VMDB_TRY(VmdbVmCfgMapBacking(transfer, device, backings, VmdbVmCfgUnknownType::HasNoBacking));
    if (transfer->writes &&
        Vmdb_TestEqual(transfer->vmdb, device.classNode + "hostif", "image") == VMDB_SUCCESS) {
        VmdbVmCfgWriteBoolValue(transfer, device.key + ".clientDevice", false, false);
    }
    return VMDB_SUCCESS;
}

// ---- Serial ports ----------------------------------------------------------------------------

constexpr VmdbVmCfgRow kSerial[] = {{"yieldCpuOnPoll", "%s.yieldOnMsrRead", Bool}};

constexpr VmdbVmCfgRow kSerialDevice[] = {
    {"autodetect", "%s.autodetect", Bool},
    {"hostdev", "%s.fileName", Str},
};
constexpr VmdbVmCfgEnumRow kPipeEnds[] = {{"server"}, {"client"}, {"named"}};
constexpr VmdbVmCfgRow kPipe[] = {
    {"filePath", "%s.fileName", Str},
    {"endPoint", "%s.pipe.endPoint", Word, "server", kPipeEnds},
    {"tryNoRxLoss", "%s.tryNoRxLoss", Bool},
};
constexpr VmdbVmCfgEnumRow kNetworkEnds[] = {{"server"}, {"client"}};
constexpr VmdbVmCfgRow kNetwork[] = {
    {"url", "%s.fileName", Str},
    {"endPoint", "%s.network.endPoint", Word, "server", kNetworkEnds},
    {"tryNoRxLoss", "%s.tryNoRxLoss", Bool},
    {"vspcPath", "%s.vspc", Str},
};
constexpr VmdbVmCfgBacking kSerialBackings[] = {
    {"device", "device", kSerialDevice}, {"file", "file", kFile},
    {"thinprint", "thinprint"},          {"pipe", "pipe", kPipe},
    {"network", "network", kNetwork},
};

VmdbError MapSerialBacking(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDevice& device) {
    return VmdbVmCfgMapBacking(transfer, device, kSerialBackings, VmdbVmCfgUnknownType::IsFirst);
}

// ---- Parallel ports --------------------------------------------------------------------------

constexpr VmdbVmCfgRow kParallelDevice[] = {
    {"autodetect", "%s.autodetect", Bool},
    {"hostdev", "%s.fileName", Str},
    {"bidirectional", "%s.bidirectional", Bool, "1"},
};
constexpr VmdbVmCfgBacking kParallelBackings[] = {
    {"device", "device", kParallelDevice},
    {"file", "file", kFile},
};

VmdbError MapParallelBacking(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDevice& device) {
    return VmdbVmCfgMapBacking(transfer, device, kParallelBackings, VmdbVmCfgUnknownType::IsFirst);
}

}  // namespace

VmdbError VmdbVmCfgMapFloppy(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapDevices(transfer, {.className = "floppy",
                                          .key = "floppy",
                                          .name = "Floppy",
                                          .order = 40001,
                                          .count = 2,
                                          .firstName = 1,
                                          .media = VmdbVmCfgMedia::Removable,
                                          .mapMore = MapFloppyBacking,
                                          .presentByDefault = 1});
}

VmdbError VmdbVmCfgMapSerial(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapDevices(transfer, {.className = "serial",
                                          .key = "serial",
                                          .name = "Serial",
                                          .order = 90001,
                                          .count = 32,
                                          .firstName = 1,
                                          .media = VmdbVmCfgMedia::Removable,
                                          .rows = kSerial,
                                          .mapMore = MapSerialBacking});
}

VmdbError VmdbVmCfgMapParallel(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapDevices(transfer, {.className = "parallel",
                                          .key = "parallel",
                                          .name = "Parallel",
                                          .order = 80001,
                                          .count = 3,
                                          .firstName = 1,
                                          .media = VmdbVmCfgMedia::Removable,
                                          .mapMore = MapParallelBacking});
}
