// A terminal of the host: raw while the port is connected to it. A serial line is locked for other
// programs, too, and refused when one of them has locked it.
#pragma once

#include <memory>
#include <span>
#include <string>

#include "devices/serial/serialStream.h"

class RawTerminal;

class SerialTerminal : public SerialStream {
  public:
    // Null, with errno: 0 when there is a pending message already.
    static std::unique_ptr<SerialStream> Open(Port port, const std::string& path);
    ~SerialTerminal() override;

    size_t Receive(std::span<uint8_t> buffer) override;

  private:
    enum class Lock { None, Held, OfOthers };

    explicit SerialTerminal(Port port);
    bool LockLine(const std::string& path);
    void TryToLock();
    bool IsWaiting() const override;
    void OnSecond() override;

    std::unique_ptr<RawTerminal> raw_;  // null when the process runs in the background
    std::string lineName_;              // by which programs lock a serial line
    Lock lock_ = Lock::None;
};
