// For tests: the frames of the management socket (qev/zorad/zoradTransport.h), as its clients write
// and read them.
#pragma once

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstring>
#include <string>
#include <vector>

#include "qev/zorad/zoradTransport.h"
#include "zorad/modules/ZoradTransportStatus.pb-c.h"

// Goes over the socket as it lies in memory: six words of 64 bits in the machine's own byte order.
// The last four are the lengths of the payload's parts, which follow in that order.
struct ZoradFrameHeader {
    uint64_t opcode;
    uint64_t sequence;
    uint64_t device;
    uint64_t operation;
    uint64_t id;
    uint64_t data;
};

// Takes the header as it is. The lengths needn't fit the payload, so a test can send broken
// frames.
inline std::string EncodeZoradFrame(const ZoradFrameHeader& header, const std::string& payload) {
    return std::string(reinterpret_cast<const char*>(&header), sizeof header) + payload;
}

inline std::string EncodeZoradFrame(uint64_t opcode, uint64_t sequence,
                                    const std::string& device = "",
                                    const std::string& operation = "",
                                    const std::string& data = "") {
    // A name travels with its final zero, which counts: "Bootstrap" has the length 10. An empty
    // name takes no bytes at all.
    const auto withEnd = [](const std::string& name) { return name.empty() ? name : name + '\0'; };
    return EncodeZoradFrame(
        {opcode, sequence, withEnd(device).size(), withEnd(operation).size(), 0, data.size()},
        withEnd(device) + withEnd(operation) + data);
}

// An answer as "STATUS SEQUENCE DEVICE PROGRESS MESSAGE-IDS DATA", without what it lacks; any other
// frame as its opcode and device. "closed" at the end of the stream, "" when nothing has come.
inline std::string ReceiveZoradFrame(int fd, bool wait) {
    ZoradFrameHeader header;
    const ssize_t length = recv(fd, &header, sizeof header, wait ? MSG_WAITALL : MSG_DONTWAIT);
    if (length != static_cast<ssize_t>(sizeof header)) {
        // Whatever is neither a whole header nor "nothing there yet" counts as the end, errors
        // too.
        return length < 0 && errno == EAGAIN ? "" : "closed";
    }
    std::string payload(header.device + header.operation + header.id + header.data, '\0');
    if (!payload.empty()) {
        // Waits for the whole payload even when `wait` is false: once a header has come, the rest
        // belongs to it.
        EXPECT_EQ(recv(fd, payload.data(), payload.size(), MSG_WAITALL),
                  static_cast<ssize_t>(payload.size()));
    }
    // Stops at the name's final zero, so the parts behind it stay out. An empty payload gives an
    // empty name.
    const std::string device = payload.c_str();
    if (header.opcode != ZORAD_STATUS && header.opcode != ZORAD_FIELDS) {
        return std::to_string(header.opcode) + " " + device;
    }
    ZoradTransportStatus* const status = zorad_transport_status__unpack(
        nullptr, header.data, reinterpret_cast<const uint8_t*>(payload.data()) + header.device);
    if (status == nullptr) {
        ADD_FAILURE() << "The status can't be read.";
        return "closed";
    }
    constexpr const char* kNames[] = {"done ", "progress ", "error "};
    // The status number is the index: 0 is done, 1 progress, 2 error.
    std::string text = kNames[status->cmdstatus] + std::to_string(header.sequence) + " " + device;
    if (status->progress != nullptr) {
        text += " " + std::to_string(status->progress->current) + "/" +
                std::to_string(status->progress->maximum);
    }
    for (size_t i = 0; i < status->n_msg; ++i) {
        text += std::string(" ") + status->msg[i]->id;
    }
    if (status->has_data) {
        text += " " + std::string(reinterpret_cast<char*>(status->data.data), status->data.len);
    }
    // The text holds copies by now; the ids and data above pointed into the status.
    zorad_transport_status__free_unpacked(status, nullptr);
    return text;
}

// All frames that have come.
inline std::vector<std::string> ReceiveZoradFrames(int fd) {
    std::vector<std::string> frames;
    for (;;) {
        const std::string frame = ReceiveZoradFrame(fd, false);
        if (frame.empty()) {
            return frames;
        }
        frames.push_back(frame);
        // Has to stop here, as a closed stream would give "closed" again on each further call.
        // Otherwise the loop ends when nothing more has come.
        if (frame == "closed") {
            return frames;
        }
    }
}
