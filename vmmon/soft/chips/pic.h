// The two 8259s of a PC, the second one on input 2 of the first. Guarded by the chips' lock.
#pragma once

#include <cstdint>

#include "vmmon/kvm.h"

namespace soft {

class PICs {
  public:
    PICs();

    static bool HasPort(uint16_t port);
    uint8_t In(uint16_t port);
    void Out(uint16_t port, uint8_t value);

    void SetInput(unsigned chip, unsigned input, bool on);
    bool HasRequest() const;
    uint8_t Acknowledge();  // returns the vector; that of input 7 when nothing is requested

    kvm_pic_state Save(unsigned chip) const { return chips_[chip]; }
    void Load(unsigned chip, const kvm_pic_state& state);

  private:
    void UpdateCascade();

    kvm_pic_state chips_[2] = {};
};

}  // namespace soft
