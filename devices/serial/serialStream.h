// The bytes between a port and what is at its other end: a file, a terminal, or a program.
//
// A peer that reads slowly holds the guest back. One that reads nothing at all for a second or two
// doesn't, since a system that writes to its console waits with interrupts off: what the guest
// sends is lost until the peer reads again. For a printer the guest waits as long as it takes.
//
// Nothing here waits for the peer. All calls are made with the port's lock held, and so are the
// callbacks, on the main thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "lib/misc/descriptor.h"
#include "qev/main/restart.h"

struct MXUserRecLock;

// What a port has sent and its peer hasn't taken yet.
class SerialOutput {
  public:
    bool IsEmpty() const { return waiting_.empty(); }
    bool IsFull() const;  // a sender that goes on soon loses bytes
    bool IsPeerReading() const { return isPeerReading_; }

    void Add(uint8_t byte);
    void Clear();
    // Writes what the peer takes at once. False, with errno, when all is lost.
    bool Flush(const Descriptor& peer, bool isSocket);
    // Sees whether the peer has taken anything since the last call.
    void CheckPeer();

  private:
    std::vector<uint8_t> waiting_;
    bool hasMoved_ = false;
    bool isPeerReading_ = true;
};

class SerialStream : public RestartKept {
  public:
    struct Port {
        std::string name;
        MXUserRecLock* lock;
        // Called when bytes can be received while they are wanted, and when congestion has ended.
        void (*notify)(void* data);
        void* data;
        std::string settings = {};  // of a serial port, by which it has been opened
    };
    enum class Kind { File, Printer, Terminal, Socket };

    // A file, or a device that only takes bytes. Null, with errno.
    static std::unique_ptr<SerialStream> OpenFile(Port port, Kind kind, const std::string& path);
    ~SerialStream() override;

    // What the peer doesn't take at once waits for it. A sender that goes on in spite of congestion
    // soon loses bytes.
    void Send(uint8_t byte);
    bool IsCongested() const { return output_.IsFull() && output_.IsPeerReading(); }

    // Also begins the watch for peers and their input, when a port has opened or joined the stream.
    void WantInput(bool wanted);
    virtual size_t Receive(std::span<uint8_t> buffer);  // what there is, possibly nothing

    const Port& GetPort() const { return port_; }
    // While the machine restarts there is no port, and nothing happens.
    void LeavePort();
    void JoinPort(Port port);

  protected:
    // A registration with the poll loop.
    class Watch {
      public:
        Watch(SerialStream* stream, void (*callback)(void* stream), uint32_t direction)
            : stream_(*stream), callback_(callback), direction_(direction) {}
        ~Watch() { Set({}, false); }
        void Set(const Descriptor& fd, bool isOn);
        bool IsOn() const { return isOn_; }

      private:
        SerialStream& stream_;
        void (*const callback_)(void* stream);
        const uint32_t direction_;
        bool isOn_ = false;
    };

    SerialStream(Port port, Kind kind);

    const Descriptor& Peer() const { return peer_; }
    // In the place of the one that there may be, whose input comes first, unless it has ended.
    void SetPeer(Descriptor peer);
    bool HasEarlierInput() const { return bool{earlierPeer_}; }
    bool HasInput() const { return hasInput_; }  // the peer may still send, or has before it left
    void EndInput() { hasInput_ = false; }
    void Flush();
    void Notify() const { port_.notify(port_.data); }

    // Has the poll loop tell of all that can happen next. After each change.
    virtual void Update();
    // Whether OnSecond is to be called in a second.
    virtual bool IsWaiting() const;
    virtual void OnSecond();

  private:
    const Descriptor& InputPeer() const { return earlierPeer_ ? earlierPeer_ : peer_; }
    void SetTimer(bool isOn);
    static void OnReadable(void* stream);
    static void OnWritable(void* stream);
    static void OnTimer(void* stream);

    Port port_;
    const Kind kind_;
    Descriptor peer_;
    Descriptor earlierPeer_;
    bool hasInput_ = false;
    bool wantsInput_ = false;
    SerialOutput output_;
    uint32_t failures_ = 0;
    Watch readWatch_;
    Watch writeWatch_;
    bool isTimerOn_ = false;
};
