// For tests: one disk of the machine as an iSCSI target (RFC 7143), for the host's tools. It gives
// the commands of its sessions to an Initiator, one at a time.
//
//     Initiator disk("scsi0:0");
//     const std::string output = ISCSITarget(&disk).Serve("iscsi-inq");
//
// Sessions are those that RFC 7143 calls normal, with one connection, no authentication and no
// digests. Data to the disk is always asked for (R2T); task management and errors of the protocol
// end the connection.
#pragma once

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "devices/scsi/testing/initiator.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/encoding/bigEndian.h"

// Works in the caller's thread: connections are accepted and requests answered only while the
// public Serve is polling.
class ISCSITarget {
  public:
    explicit ISCSITarget(Initiator* disk) : disk_(disk) {
        // The port is left at 0, so the kernel picks a free one, and getsockname reads it back
        // after the bind. Only the loopback address listens.
        sockaddr_in address = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t length = sizeof address;
        auto* const any = reinterpret_cast<sockaddr*>(&address);
        EXPECT_EQ(bind(listener_.Get(), any, length), 0);
        EXPECT_EQ(listen(listener_.Get(), 4), 0);
        EXPECT_EQ(getsockname(listener_.Get(), any, &length), 0);
        port_ = ntohs(address.sin_port);
    }

    // Runs a command of the host's shell, which gets the disk's address as its last argument.
    // Returns what it prints.
    std::string Serve(const std::string& command) {
        // The redirection puts the tool's error messages into the returned text too.
        const std::string address =
            " iscsi://127.0.0.1:" + std::to_string(port_) + "/iqn.2000-01.test:disk/0 2>&1";
        const std::unique_ptr<FILE, int (*)(FILE*)> tool(popen((command + address).c_str(), "r"),
                                                         pclose);
        const int output = fileno(tool.get());
        std::string said;
        while (true) {
            // Built anew each round, as sessions come and go: the tool's output first, the
            // listener second, then session i at index i + 2.
            std::vector<pollfd> files = {{output, POLLIN, 0}, {listener_.Get(), POLLIN, 0}};
            for (const Session& session : sessions_) {
                files.push_back({session.connection.Get(), POLLIN, 0});
            }
            // There is no timeout, so a failed poll is an interruption to retry. Only the end of
            // the tool's output leaves the loop.
            if (poll(files.data(), files.size(), -1) < 0) {
                continue;
            }
            if (files[0].revents != 0) {
                char text[4096];
                const ssize_t length = read(output, text, sizeof text);
                // Also reached when the tool has closed its end without further output. Returning
                // runs pclose, which waits for the tool to exit.
                if (length <= 0) {
                    return said;
                }
                said.append(text, static_cast<size_t>(length));
            }
            // Goes backwards, so that erasing a session moves only those already visited. New
            // connections are accepted after this loop and first polled in the next round.
            for (size_t i = files.size(); i-- > 2;) {
                if (files[i].revents != 0 && !Serve(&sessions_[i - 2])) {
                    sessions_.erase(sessions_.begin() + static_cast<ptrdiff_t>(i - 2));
                }
            }
            if (files[1].revents != 0) {
                const int file = accept4(listener_.Get(), nullptr, nullptr, SOCK_CLOEXEC);
                const int on = 1;  // else each answer waits for the one before it
                setsockopt(file, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
                sessions_.emplace_back().connection.Reset(file);
            }
        }
    }

  private:
    using Bytes = std::vector<uint8_t>;

    // The opcodes come in pairs: 0x01 for a SCSI command is answered with 0x21.
    enum Opcode : uint8_t {
        NOP_OUT = 0x00,
        SCSI_COMMAND = 0x01,
        LOGIN = 0x03,
        DATA_OUT = 0x05,
        LOGOUT = 0x06,
        ANSWER = 0x20,  // added to the opcode of a request
        DATA_IN = 0x25,
        READY_TO_TRANSFER = 0x31,
    };
    static constexpr uint8_t kOpcodeMask = 0x3F, kImmediate = 0x40;  // of byte 0
    static constexpr uint8_t kFinal = 0x80;                          // of byte 1, with most opcodes
    static constexpr uint8_t kRead = 0x40, kWrite = 0x20;            // of a SCSI command
    static constexpr uint8_t kUnderflow = 0x02;                      // of its answer
    static constexpr uint8_t kTargetFailure = 0x01;                  // of byte 2 there
    // Keeps the transit bit, the current stage and the next stage of a login's flags.
    static constexpr uint8_t kLoginStages = 0x8F;
    static constexpr uint8_t kFullFeaturePhase = 0x83;  // entered after this login
    // Keeps the transit bit and the next stage. 0x87 and 0x83 both reduce to 0x83, so a login may
    // enter the full feature phase from either stage.
    static constexpr uint8_t kStageMask = 0x83;
    static constexpr uint32_t kNoTag = UINT32_MAX;
    static constexpr uint32_t kWindow = 128;          // commands that may be under way
    // Also announced as MaxBurstLength in LogIn, so the limit promised and the one used stay the
    // same.
    static constexpr uint32_t kMaxBurst = 64 << 10;   // bytes of one READY_TO_TRANSFER
    static constexpr uint32_t kMaxSegment = 8 << 10;  // what every initiator takes

    // The fixed header of a PDU, by the offsets of its fields, and its data.
    struct PDU {
        std::array<uint8_t, 48> header = {};
        Bytes data;

        uint8_t Kind() const { return header[0] & kOpcodeMask; }
        // Fields are big-endian and four bytes wide, so the last usable offset is 44.
        uint32_t Get(size_t offset) const { return LoadBigEndian<uint32_t>(&header[offset]); }
        void Set(size_t offset, uint32_t value) { StoreBigEndian(&header[offset], value); }
    };
    // Some offsets have two names, because a field's meaning depends on the kind of PDU and its
    // direction.
    enum Field : size_t {
        DATA_LENGTH = 4,  // below the length of additional headers
        LUN = 8,
        TASK = 16,
        EXPECTED_LENGTH = 20,
        TRANSFER_TAG = 20,
        COMMAND_NUMBER = 24,  // of requests
        STATUS_NUMBER = 24,   // of answers
        NEXT_COMMAND = 28,
        LAST_COMMAND = 32,
        CDB = 32,
        DATA_NUMBER = 36,
        DATA_OFFSET = 40,
        RESIDUAL = 44,
    };

    // A command and its buffer. received never passes wanted, and wanted never passes the size of
    // data; when the first two are equal, the current burst is complete.
    struct Task {
        PDU command;
        Bytes data;
        uint32_t received = 0;
        uint32_t wanted = 0;  // up to there the initiator has been asked
        uint32_t numBursts = 0;
    };
    // One connection's state. Waiting writes are keyed by the initiator's task tag, which is how
    // later data finds its command.
    struct Session {
        Descriptor connection;
        uint32_t nextCommand = 0;
        uint32_t nextStatus = 1;
        std::map<uint32_t, Task> writes;  // that wait for data
    };

    // Blocks until all the bytes are there. A closed connection or an error gives a short count
    // and so false.
    static bool Receive(const Session& session, void* data, size_t size) {
        return size == 0 || recv(session.connection.Get(), data, size, MSG_WAITALL) ==
                                static_cast<ssize_t>(size);
    }
    // PDUs are padded to four bytes: 5 becomes 8, while 0 and 8 stay.
    static size_t Padded(size_t size) { return (size + 3) / 4 * 4; }

    // Answers carry a status number of their own when the initiator is to acknowledge them.
    static bool Send(Session* session, PDU pdu, bool hasStatus = true) {
        // The length goes out without the padding. The header's 48 bytes are a multiple of four
        // already, so padding the whole pads just the data.
        pdu.Set(DATA_LENGTH, static_cast<uint32_t>(pdu.data.size()));
        pdu.Set(STATUS_NUMBER, session->nextStatus);
        // An answer without status shows the next number but doesn't use it up, so the following
        // answer carries the same one.
        session->nextStatus += hasStatus;
        pdu.Set(NEXT_COMMAND, session->nextCommand);
        // The window includes both ends: with 10 as the next command, the last is 137, which makes
        // 128.
        pdu.Set(LAST_COMMAND, session->nextCommand + kWindow - 1);
        Bytes bytes(pdu.header.begin(), pdu.header.end());
        bytes.insert(bytes.end(), pdu.data.begin(), pdu.data.end());
        bytes.resize(Padded(bytes.size()));
        return send(session->connection.Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL) ==
               static_cast<ssize_t>(bytes.size());
    }

    // False ends the session.
    bool Serve(Session* session) {
        PDU pdu;
        if (!Receive(*session, pdu.header.data(), pdu.header.size())) {
            return false;
        }
        // The field shares its four bytes with the length of additional headers, which is in the
        // top one and is masked off.
        const size_t size = pdu.Get(DATA_LENGTH) & 0xFFFFFF;
        // The padding has to be read too, or the next header would start in the wrong place. Of 5
        // bytes of data, 8 are read and 5 kept.
        pdu.data.resize(Padded(size));
        if (!Receive(*session, pdu.data.data(), pdu.data.size())) {
            return false;
        }
        pdu.data.resize(size);
        // A login doesn't use up its number: after one with number 1, the first command has number
        // 1 as well and moves the count to 2. Immediate requests don't advance it either, and
        // DATA_OUT carries no command number.
        if (pdu.Kind() == LOGIN) {
            session->nextCommand = pdu.Get(COMMAND_NUMBER);
        } else if (pdu.Kind() != DATA_OUT && (pdu.header[0] & kImmediate) == 0) {
            session->nextCommand = pdu.Get(COMMAND_NUMBER) + 1;
        }
        // The start of an answer for login, NOP and logout; the task tag lets the initiator match
        // it to its request. Commands and their data build their own answers.
        PDU answer;
        answer.header[0] = pdu.Kind() + ANSWER;
        answer.header[1] = kFinal;
        answer.Set(TASK, pdu.Get(TASK));
        switch (pdu.Kind()) {
            case LOGIN:
                return LogIn(session, pdu, std::move(answer));
            case SCSI_COMMAND:
                return Begin(session, std::move(pdu));
            case DATA_OUT:
                return TakeData(session, pdu);
            case NOP_OUT:
                answer.Set(TRANSFER_TAG, kNoTag);
                answer.data = pdu.data;
                // A NOP without a task tag wants no answer; any other gets its data echoed.
                return pdu.Get(TASK) == kNoTag || Send(session, std::move(answer));
            case LOGOUT:
                // The session ends whether or not this answer gets through.
                static_cast<void>(Send(session, std::move(answer)));
                return false;
            default:
                ADD_FAILURE() << "The initiator sends an operation " << int{pdu.Kind()};
                return false;
        }
    }

    // Takes the initiator's stages as they come, and answers what it proposes.
    static bool LogIn(Session* session, const PDU& request, PDU answer) {
        // Fixed answers, whatever the initiator proposes; keys that aren't listed are passed over.
        // The code below relies on them: without immediate data, and with R2T required, every
        // write waits for AskForData, one outstanding R2T means one burst at a time, and data in
        // order lets TakeData accept just the next offset.
        static const std::map<std::string_view, std::string> kOurs = {
            {"AuthMethod", "None"},      {"HeaderDigest", "None"},
            {"DataDigest", "None"},      {"InitialR2T", "Yes"},
            {"ImmediateData", "No"},     {"MaxBurstLength", std::to_string(kMaxBurst)},
            {"FirstBurstLength", "512"}, {"DefaultTime2Wait", "0"},
            {"DefaultTime2Retain", "0"}, {"MaxOutstandingR2T", "1"},
            {"MaxConnections", "1"},     {"ErrorRecoveryLevel", "0"},
            {"DataPDUInOrder", "Yes"},   {"DataSequenceInOrder", "Yes"},
            {"IFMarker", "No"},          {"OFMarker", "No"},
        };
        std::string text;
        std::string_view rest(reinterpret_cast<const char*>(request.data.data()),
                              request.data.size());
        // The text is a run of key=value pairs, each ended by a zero byte: InitialR2T=No is
        // answered with InitialR2T=Yes.
        while (!rest.empty()) {
            const std::string_view pair = rest.substr(0, rest.find('\0'));
            const auto ours = kOurs.find(pair.substr(0, pair.find('=')));
            if (ours != kOurs.end()) {
                text.append(ours->first).append("=").append(ours->second).push_back('\0');
            }
            // The last pair may lack its zero byte, and then there is one byte less to remove than
            // its size plus one.
            rest.remove_prefix(std::min(pair.size() + 1, rest.size()));
        }
        answer.data.assign(text.begin(), text.end());
        answer.header[1] = request.header[1] & kLoginStages;
        std::copy_n(&request.header[LUN], 6, &answer.header[LUN]);  // the session's identifier
        // The handle is given only with the answer that completes the login, in the two bytes
        // after the identifier.
        if ((answer.header[1] & kStageMask) == kFullFeaturePhase) {
            StoreBigEndian<uint16_t>(&answer.header[LUN + 6], 1);  // our handle for it
        }
        return Send(session, std::move(answer));
    }

    bool Begin(Session* session, PDU command) {
        Task task = {.command = std::move(command)};
        // Sized once to what the initiator expects; the same buffer then takes data in either
        // direction.
        task.data.resize(task.command.Get(EXPECTED_LENGTH));
        // Reads, commands without data and writes of length 0 have nothing to wait for and run at
        // once.
        if ((task.command.header[1] & kWrite) == 0 || task.data.empty()) {
            return Run(session, &task);
        }
        // The tag is read before the assignment moves the task. From here on the task lives in the
        // map, and waiting refers to it there.
        Task& waiting = session->writes[task.command.Get(TASK)] = std::move(task);
        return AskForData(session, &waiting);
    }

    static bool AskForData(Session* session, Task* task) {
        // Asks for the next burst. A write of 100 KiB is fetched as 65536 bytes at offset 0 and
        // then 36864 at offset 65536.
        const uint32_t length =
            std::min(static_cast<uint32_t>(task->data.size()) - task->wanted, kMaxBurst);
        PDU pdu;
        pdu.header[0] = READY_TO_TRANSFER;
        pdu.header[1] = kFinal;
        pdu.Set(TASK, task->command.Get(TASK));
        pdu.Set(TRANSFER_TAG, task->numBursts);
        pdu.Set(DATA_NUMBER, task->numBursts++);
        pdu.Set(DATA_OFFSET, task->wanted);
        pdu.Set(RESIDUAL, length);  // what is wanted, here
        task->wanted += length;
        // Asking for data isn't an answer with a status, so no status number is used up.
        return Send(session, std::move(pdu), false);
    }

    bool TakeData(Session* session, const PDU& pdu) {
        const auto found = session->writes.find(pdu.Get(TASK));
        if (found == session->writes.end()) {
            ADD_FAILURE() << "Data that nobody has asked for";
            return false;
        }
        Task& task = found->second;
        // Data has to follow directly on what has arrived and stay within the burst asked for, so
        // the copy below can't leave the buffer.
        if (pdu.Get(DATA_OFFSET) != task.received ||
            pdu.data.size() > task.wanted - task.received) {
            ADD_FAILURE() << "Data for another place";
            return false;
        }
        std::ranges::copy(pdu.data, task.data.begin() + task.received);
        task.received += static_cast<uint32_t>(pdu.data.size());
        // The burst is judged by its byte count, not by the final flag. More of it is still to
        // come.
        if (task.received != task.wanted) {
            return true;
        }
        if (task.received != task.data.size()) {
            return AskForData(session, &task);
        }
        // The task has to stay in the map until the command has run and been answered, since Run
        // works on it in place.
        const bool sent = Run(session, &task);
        session->writes.erase(found);
        return sent;
    }

    bool Run(Session* session, Task* task) {
        const PDU& command = task->command;
        const uint8_t flags = command.header[1];
        // The CDB is the last 16 bytes of the header. The field is handed over at a fixed length,
        // whatever length the opcode uses.
        const uint8_t* const cdb = &command.header[CDB];
        const SCSIDirection direction = (flags & kRead) != 0    ? SCSI_DIRECTION_IN
                                        : (flags & kWrite) != 0 ? SCSI_DIRECTION_OUT
                                                                : SCSI_DIRECTION_NONE;
        const auto size = static_cast<uint32_t>(task->data.size());
        const Initiator::Outcome outcome =
            disk_->Run({cdb, kSCSIMaxCdbLength}, direction, task->data.data(), size);

        const uint32_t moved = size - outcome.residual;
        // Sends what was read in segments of at most 8 KiB, numbered from 0: 20 KiB go out as
        // 8192, 8192 and 4096 bytes. The status follows in an answer of its own, so none of these
        // uses a status number.
        for (uint32_t sent = 0, count = 0; direction == SCSI_DIRECTION_IN && sent < moved;
             count++) {
            PDU data;
            data.header[0] = DATA_IN;
            data.header[1] = kFinal;
            data.Set(TASK, command.Get(TASK));
            data.Set(TRANSFER_TAG, kNoTag);
            data.Set(DATA_NUMBER, count);
            data.Set(DATA_OFFSET, sent);
            const uint32_t length = std::min(moved - sent, kMaxSegment);
            data.data.assign(task->data.begin() + sent, task->data.begin() + sent + length);
            sent += length;
            if (!Send(session, std::move(data), false)) {
                return false;
            }
        }
        PDU answer;
        answer.header[0] = SCSI_COMMAND + ANSWER;
        // An INQUIRY that asks for 255 bytes and gets 36 is answered with the underflow flag and a
        // residual of 219.
        answer.header[1] = kFinal | (outcome.residual != 0 ? kUnderflow : 0);
        answer.header[2] = outcome.hostStatus == SCSI_HOST_OK ? 0 : kTargetFailure;
        answer.header[3] = outcome.status;
        answer.Set(TASK, command.Get(TASK));
        answer.Set(RESIDUAL, outcome.residual);
        if (!outcome.sense.empty()) {
            // Sense data is preceded by its length in two big-endian bytes: 18 bytes follow 0x00
            // 0x12. The high byte is fixed at 0, so the length has to stay below 256.
            answer.data = {0, static_cast<uint8_t>(outcome.sense.size())};
            answer.data.insert(answer.data.end(), outcome.sense.begin(), outcome.sense.end());
        }
        return Send(session, std::move(answer));
    }

    // Not owned; the disk must outlive the target.
    Initiator* const disk_;
    // Created before the constructor's body runs, which binds it.
    const Descriptor listener_{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    uint16_t port_;
    std::vector<Session> sessions_;
};
