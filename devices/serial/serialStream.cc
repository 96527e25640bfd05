#include "devices/serial/serialStream.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <cerrno>
#include <utility>

#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/errnoGuard.h"
#include "lib/poll/poll.h"

namespace {

constexpr size_t kCongestion = 4096;
constexpr size_t kMostWaiting = kCongestion + 64;  // a driver fills the FIFO without looking again
constexpr int64_t kSecondUs = 1'000'000;
constexpr PollClassMask kPollClasses = PollMaskMain | PollMaskGuest;
constexpr mode_t kPrivate = 0600;  // the port may be a console

bool IsTransient(int error) { return error == EAGAIN || error == EINTR; }

}  // namespace

// ---- Output ------------------------------------------------------------------------------------

bool SerialOutput::IsFull() const { return waiting_.size() >= kCongestion; }

void SerialOutput::Add(uint8_t byte) {
    if (waiting_.size() < kMostWaiting) {
        waiting_.push_back(byte);
    }
}

void SerialOutput::Clear() {
    waiting_.clear();
    isPeerReading_ = true;
}

bool SerialOutput::Flush(const Descriptor& peer, bool isSocket) {
    if (waiting_.empty()) {
        return true;
    }
    const ssize_t written = isSocket
                                ? send(peer.Get(), waiting_.data(), waiting_.size(), MSG_NOSIGNAL)
                                : write(peer.Get(), waiting_.data(), waiting_.size());
    if (written < 0 && IsTransient(errno)) {
        return true;
    }
    if (written < 0) {
        waiting_.clear();
        return false;
    }
    waiting_.erase(waiting_.begin(), waiting_.begin() + written);
    hasMoved_ = isPeerReading_ = true;
    return true;
}

void SerialOutput::CheckPeer() { isPeerReading_ = std::exchange(hasMoved_, false) || !IsFull(); }

// ---- Opening -----------------------------------------------------------------------------------

SerialStream::SerialStream(Port port, Kind kind)
    : port_(std::move(port)),
      kind_(kind),
      readWatch_(this, OnReadable, PollFlagRead),
      writeWatch_(this, OnWritable, PollFlagWrite) {}

SerialStream::~SerialStream() {
    const ErrnoGuard keepErrno;
    Flush();
    SetTimer(false);
}

std::unique_ptr<SerialStream> SerialStream::OpenFile(Port port, Kind kind,
                                                     const std::string& path) {
    // Opened anew, a redirected standard output would have a second position, and what others write
    // there later would replace the guest's output.
    struct stat status;
    const bool isOutput =
        path == "/dev/stdout" && fstat(STDOUT_FILENO, &status) == 0 && S_ISREG(status.st_mode);
    Descriptor file(isOutput
                        ? fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 0)
                        : open(path.c_str(),
                               O_WRONLY | O_CREAT | O_APPEND | O_NONBLOCK | O_NOCTTY | O_CLOEXEC,
                               kPrivate));
    if (!file) {
        return nullptr;
    }
    std::unique_ptr<SerialStream> stream(new SerialStream(std::move(port), kind));
    stream->SetPeer(std::move(file));
    return stream;
}

void SerialStream::LeavePort() {
    wantsInput_ = false;
    port_.notify = nullptr;
    Update();
}

void SerialStream::JoinPort(Port port) { port_ = std::move(port); }

void SerialStream::SetPeer(Descriptor peer) {
    readWatch_.Set({}, false);
    writeWatch_.Set({}, false);
    if (hasInput_ && !earlierPeer_) {
        earlierPeer_ = std::move(peer_);
    }
    peer_ = std::move(peer);
    hasInput_ = peer_ && (kind_ == Kind::Terminal || kind_ == Kind::Socket);
    output_.Clear();
}

// ---- Bytes -------------------------------------------------------------------------------------

void SerialStream::Send(uint8_t byte) {
    if (!peer_) {
        return;
    }
    output_.Add(byte);
    if (!writeWatch_.IsOn()) {
        Flush();
    }
    Update();
}

void SerialStream::Flush() {
    if (!output_.Flush(peer_, kind_ == Kind::Socket) && kind_ != Kind::Socket) {
        LogThrottled(&failures_, "SERIAL: %s: output is lost: %s\n", port_.name.c_str(),
                     Err_LastErrnoString());
    }
}

void SerialStream::WantInput(bool wanted) {
    wantsInput_ = wanted;
    Update();
}

size_t SerialStream::Receive(std::span<uint8_t> buffer) {
    if ((!hasInput_ && !earlierPeer_) || buffer.empty()) {
        return 0;
    }
    const ssize_t length = read(InputPeer().Get(), buffer.data(), buffer.size());
    if (length > 0) {
        return static_cast<size_t>(length);
    }
    if (length == 0 || !IsTransient(errno)) {
        if (length < 0) {
            LogThrottled(&failures_, "SERIAL: %s: no input: %s\n", port_.name.c_str(),
                         Err_LastErrnoString());
        }
        readWatch_.Set({}, false);
        if (earlierPeer_) {
            earlierPeer_.Reset();
        } else {
            hasInput_ = false;  // it may still take output
        }
        Update();
    }
    return 0;
}

// ---- The poll loop -----------------------------------------------------------------------------

void SerialStream::Watch::Set(const Descriptor& fd, bool isOn) {
    isOn = isOn && stream_.port_.notify != nullptr;
    if (isOn_ == isOn) {
        return;
    }
    const uint32_t flags = direction_ | PollFlagPeriodic;
    if (!isOn) {
        Poll_CallbackRemove(kPollClasses, flags, callback_, &stream_, PollDevice);
    } else if (Poll_Callback(kPollClasses, flags, callback_, &stream_, PollDevice, fd.Get(),
                             stream_.port_.lock) != PollSuccess) {
        return;  // tried again at the next change
    }
    isOn_ = isOn;
}

void SerialStream::SetTimer(bool isOn) {
    if (isTimerOn_ == isOn) {
        return;
    }
    if (isOn) {
        Poll_CallbackRTime(OnTimer, this, kSecondUs, false, port_.lock);
    } else {
        Poll_CallbackRemoveRTime(OnTimer, this, false);
    }
    isTimerOn_ = isOn;
}

void SerialStream::Update() {
    readWatch_.Set(InputPeer(), (hasInput_ || earlierPeer_) && wantsInput_);
    writeWatch_.Set(peer_, !output_.IsEmpty());
    SetTimer(port_.notify != nullptr && IsWaiting());
}

void SerialStream::OnReadable(void* stream) { static_cast<SerialStream*>(stream)->Notify(); }

void SerialStream::OnWritable(void* stream) {
    auto* const self = static_cast<SerialStream*>(stream);
    self->Flush();
    self->Update();
    self->Notify();
}

void SerialStream::OnTimer(void* stream) {
    auto* const self = static_cast<SerialStream*>(stream);
    self->isTimerOn_ = false;
    self->OnSecond();
    self->Update();
    self->Notify();
}

bool SerialStream::IsWaiting() const { return IsCongested() && kind_ != Kind::Printer; }

void SerialStream::OnSecond() { output_.CheckPeer(); }
