// The target that presents one of the machine's disks as a direct-access device.
#pragma once

#include <array>
#include <memory>
#include <string>

#include "devices/scsi/scsiDevice.h"

// Null when there is no disk of that name, or, with a pending message, when it is to be shared in a
// way that we don't support.
std::unique_ptr<SCSIDevice> SCSIDisk_CreateDisk(const std::string& name, SCSIBus* bus,
                                                uint32_t target);

// For targets that derive from the disk: the disk to construct them with, or null as above.
DiskHandle* SCSIDisk_FindDisk(const std::string& name, const SCSIBus* bus);

class SCSIDisk : public SCSIDevice {
  public:
    SCSIDisk(DiskHandle* disk, SCSIBus* bus, uint32_t target, SCSIDeviceType type);
    ~SCSIDisk() override;

    bool CheckCdb(const SCSICommand& command, uint16_t* invalidField) const override;
    void CommandScheduled(const SCSICommand& command) override;
    void Execute(SCSICommand* command) override;
    bool CanSplitEntries(uint8_t opcode) const override;
    SCSIDirection TransferDirection(uint8_t opcode) const override;
    const char* OpcodeName(uint8_t opcode) const override;
    void Flush(SCSIReset reset) override;
    bool Quiesce(CheckpointMode mode) override;

    bool IsDisk() const override { return true; }
    uint32_t PnPDeviceType() const override;
    const char* ProductName() const override;
    SCSIGeometry Geometry() const override;

  protected:
    void Answer(SCSICommand* command) override;
    void Drain() override;
    void Identify(SCSIInquiryData* data) const override;
    std::span<const uint8_t> ModePage(uint8_t page) const override;

  private:
    void BuildModePages();
    void AnswerReadCapacity(SCSICommand* command) const;
    void AnswerReadCapacity16(SCSICommand* command) const;
    void AnswerVitalProductData(SCSICommand* command) const;

    std::array<uint8_t, 24> formatPage_ = {};
    std::array<uint8_t, 24> geometryPage_ = {};
};
