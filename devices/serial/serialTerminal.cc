#include "devices/serial/serialTerminal.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>
#include <optional>
#include <utility>

#include "devices/serial/rawTerminal.h"
#include "lib/file/file.h"
#include "lib/file/fileLock.h"
#include "lib/log/log.h"
#include "lib/misc/errnoGuard.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/migrate.h"

SerialTerminal::SerialTerminal(Port port) : SerialStream(std::move(port), Kind::Terminal) {}

SerialTerminal::~SerialTerminal() {
    const ErrnoGuard keepErrno;
    Flush();  // while it is raw
    // Whoever waits for the line finds it as it was.
    raw_.reset();
    EndInput();
    SetPeer({});
    if (lock_ == Lock::Held) {
        FileLock_ReleaseDeviceLock(lineName_);
    }
}

std::unique_ptr<SerialStream> SerialTerminal::Open(Port port, const std::string& path) {
    Descriptor terminal(open(path.c_str(), O_RDWR | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    if (!terminal || isatty(terminal.Get()) == 0) {
        return nullptr;
    }
    std::unique_ptr<SerialTerminal> self(new SerialTerminal(std::move(port)));
    self->SetPeer(std::move(terminal));
    if (!self->LockLine(path)) {
        errno = 0;
        return nullptr;
    }
    // A job in the background would be stopped for reading its terminal or changing its mode.
    if (const pid_t foreground = tcgetpgrp(self->Peer().Get());
        foreground > 0 && foreground != getpgrp()) {
        Log("SERIAL: %s: the process runs in the background and takes no input from %s.\n",
            self->GetPort().name.c_str(), path.c_str());
        self->EndInput();
        return self;
    }
    self->raw_ = RawTerminal::Create(self->Peer().Get());
    return self->raw_ != nullptr ? std::move(self) : nullptr;
}

// Terminals that aren't serial lines have no modem signals; each of their users has one of his own.
// So has the user of /dev/tty, which may be a line, but is another one for everybody.
bool SerialTerminal::LockLine(const std::string& path) {
    int signals;
    const std::optional<std::string> device = File_FullPath(path);
    if (ioctl(Peer().Get(), TIOCMGET, &signals) != 0 || !device || *device == "/dev/tty") {
        return true;
    }
    File_GetPathName(*device, nullptr, &lineName_);
    TryToLock();
    // The process that the machine leaves may have it.
    if (lock_ != Lock::OfOthers || Migrate_IsDestination()) {
        return true;
    }
    Msg_AppendFormatted(
        "@&!*@*@(msg.serial.lineLocked)Serial port %s: the file %s locks \"%s\" for another "
        "program.\n",
        GetPort().name.c_str(), FileLock_GetDeviceLockPath(lineName_).c_str(), path.c_str());
    return false;
}

void SerialTerminal::TryToLock() {
    const FileDeviceLock result = FileLock_AcquireDeviceLock(lineName_);
    lock_ = result == FileDeviceLock::Acquired ? Lock::Held
            : result == FileDeviceLock::InUse  ? Lock::OfOthers
                                               : Lock::None;
}

bool SerialTerminal::IsWaiting() const {
    return lock_ == Lock::OfOthers || SerialStream::IsWaiting();
}

void SerialTerminal::OnSecond() {
    SerialStream::OnSecond();
    if (lock_ == Lock::OfOthers) {
        TryToLock();
    }
}

size_t SerialTerminal::Receive(std::span<uint8_t> buffer) {
    return raw_ != nullptr && raw_->IsAsking() ? 0 : SerialStream::Receive(buffer);
}
