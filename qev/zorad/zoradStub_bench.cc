// Publishing fields through the type tables, beside doing the same by hand.
#include <benchmark/benchmark.h>

#include "qev/main/device/device.h"
#include "qev/main/testing/ownTree.h"
#include "qev/main/vm.h"
#include "qev/zorad/zoradMessage.h"
#include "qev/zorad/zoradStub.h"
#include "zorad/modules/Serial.h"
#include "zorad/modules/Serial.pb-c.h"

namespace {

// The benchmarks share this size: with 13 names for each port, ReadFromTree reads 32 * 13 = 416
// values in a round.
constexpr size_t kPorts = 32;

// Labels run from "serial0" to "serial31". Members not named here keep their defaults, so vspcPath
// is unset and PackByHand passes a null pointer for it.
SerialFields MakeFields() {
    SerialFields fields;
    for (size_t i = 0; i < kPorts; ++i) {
        fields.perDevice.push_back({.label = "serial" + std::to_string(i),
                                    .startConnected = true,
                                    .backingType = SerialFields::SERIAL_BACKING_FILE,
                                    .backingPathName = "/machines/mail/serial.log"});
    }
    return fields;
}

void PackByTable(benchmark::State& state) {
    const SerialFields fields = MakeFields();
    const ZoradModule& module = *static_cast<const ZoradStub&>(*Serial_GetZoradClass()).module;
    for (auto _ : state) {
        benchmark::DoNotOptimize(ZoradMessage_PackFields(module, &fields));
    }
}
BENCHMARK(PackByTable);

void PackByHand(benchmark::State& state) {
    const SerialFields fields = MakeFields();
    for (auto _ : state) {
        // Both vectors are made inside the loop, so their allocation counts towards the time. They
        // get their full size at once, which keeps the pointers taken below valid.
        std::vector<Serial__SerialInfo> infos(kPorts);
        std::vector<Serial__SerialInfo*> pointers(kPorts);
        for (size_t i = 0; i < kPorts; ++i) {
            const SerialFields::SerialInfo& from = fields.perDevice[i];
            Serial__SerialInfo& to = infos[i];
            serial__serial_info__init(&to);
            // The message only borrows the text: `fields` owns it and outlives the packing, so the
            // message must not be freed with its strings.
            to.label = from.label ? const_cast<char*>(from.label->c_str()) : nullptr;
            to.readonly = from.readOnly;
            to.autodetect = from.autoDetect;
            to.startconnected = from.startConnected;
            to.allowguestcontrol = from.allowGuestControl;
            to.yieldonmsrread = from.yieldOnMsrRead;
            to.backingtype = from.backingType;
            to.backingpathname =
                from.backingPathName ? const_cast<char*>(from.backingPathName->c_str()) : nullptr;
            to.trynorxloss = from.tryNoRxLoss;
            to.pipeendpoint = from.pipeEndPoint;
            to.netendpoint = from.netEndPoint;
            to.vspcpath = from.vspcPath ? const_cast<char*>(from.vspcPath->c_str()) : nullptr;
            to.connectionstatus = from.connectionStatus;
            pointers[i] = &to;
        }
        ::Serial message;
        serial__init(&message);
        message.n_perdevice = kPorts;
        message.perdevice = pointers.data();
        // Packing takes no buffer size, so the buffer must first get exactly the size computed for
        // this message.
        std::vector<uint8_t> packed(serial__get_packed_size(&message));
        serial__pack(&message, packed.data());
        benchmark::DoNotOptimize(packed);
    }
}
BENCHMARK(PackByHand);

// The first Put, outside the timed loop, writes the values. The timed ones find the same values in
// the tree.
void PutUnchanged(benchmark::State& state) {
    VM vm;
    theCurrentVM = &vm;
    auto* const device = new Device("Serial", &Device_DefaultOps);
    device->zoradClass = Serial_GetZoradClass();
    Device_Register(device);
    *Serial_GetFields(device) = MakeFields();
    Serial_Put(device);
    for (auto _ : state) {
        VERIFY(Serial_Put(device));
    }
    // The device is powered off while theCurrentVM still points at the local machine; only then is
    // the pointer cleared.
    DevicesPowerOffAll();
    theCurrentVM = nullptr;
}
BENCHMARK(PutUnchanged);

// Each field that the Put before has published.
void ReadFromTree(benchmark::State& state) {
    // Relies on PutUnchanged, registered above, having filled the tree.
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    VERIFY(Vmdb_SetCurrentPath(context.get(), "qev/zorad/fields/Serial") >= 0);
    std::vector<std::string> paths;
    // The paths, such as "perDevice/#0/val/label", are built ahead of the loop so that only the
    // reading is timed.
    for (size_t i = 0; i < kPorts; ++i) {
        for (const char* const name :
             {"label", "readOnly", "autoDetect", "startConnected", "allowGuestControl",
              "yieldOnMsrRead", "backingType", "backingPathName", "tryNoRxLoss", "pipeEndPoint",
              "netEndPoint", "vspcPath", "connectionStatus"}) {
            paths.push_back("perDevice/#" + std::to_string(i) + "/val/" + name);
        }
    }
    std::string value;
    for (auto _ : state) {
        for (const std::string& path : paths) {
            VERIFY(Vmdb_Get(context.get(), path, &value) >= 0);
        }
    }
}
BENCHMARK(ReadFromTree);

}  // namespace
