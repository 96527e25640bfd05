// The table of the adapter's commands, and how a handler gets one.
//
// Commands 0 to 46 draw, move data and define cursors and screens; 1040 to 1264 are those of 3D. A
// 3D command has its size in bytes behind its id. Each file of handlers brings its own rows:
//
//     struct RectCopy {
//         uint32_t sourceX, sourceY, x, y, width, height;
//     };
//     SVGACmdStatus CopyRect(const RectCopy& command, std::span<const uint32_t> more);
//
//     constexpr SVGACmdRow kRows[] = {
//         SVGACmd_Row<CopyRect>(SVGA_CMD_RECT_COPY, SVGACmdNeeds::RectCopy),
//     };
//     const SVGACmdRows rows(kRows);
//
// A command comes from the FIFO or from a command buffer. Whoever decodes it is the only one to
// read it from the guest: it copies the command, checks its length against the row and then calls
// the handler with the copy, which no processor can change. Handlers run on the adapter's thread
// with the user lock held.
//
// A row without what it needs isn't called. A command that no row has is refused. Words that a 3D
// command has beyond its record are skipped if the handler doesn't take them, or refused by an
// exact row: most 3D commands have one.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <type_traits>

#include "devices/svga/cmd/svgaCommandId.h"

enum class SVGACmdStatus : uint8_t {
    Done,
    Refused,  // the FIFO goes on with the next command; a command buffer ends with an error
    // The same command is to be run again later: nothing has been done, or a part of it
    // (svgaLongCommand.h).
    Retry,
};
constexpr SVGACmdStatus SVGACmd_DoneIf(bool isDone) {
    return isDone ? SVGACmdStatus::Done : SVGACmdStatus::Refused;
}

inline constexpr uint32_t kSVGACommands2D = 47;
inline constexpr uint32_t kSVGAFirstCommand3D = 1040;
inline constexpr uint32_t kSVGACommandsEnd = 1265;
// Of what follows the id. Only the FIFO takes commands above the lower limit.
inline constexpr uint32_t kSVGAMaxCommandBytes = 0x40000;
inline constexpr uint32_t kSVGAMaxBufferedCommandBytes = 0x8000;

// What the machine must have for a command. "3D" is the capability with a renderer that runs: while
// only the renderer is missing, the command waits and asks for it.
enum class SVGACmdNeeds : uint8_t {
    Nothing,
    // Of the adapter and the FIFO.
    RectCopy,
    Cursor,
    AlphaCursor,
    AccelFront,
    Fence,
    Escape,
    ScreenObject,
    GMR2,
    GuestBacked,
    // Of 3D.
    HostBacked3D,        // and no guest-backed objects
    Renderer3D,          // 3D
    GuestBacked3D,       // 3D and guest-backed objects
    Any3DOrGuestBacked,  // the capability of either; no renderer
    Capability3D,        // no renderer
    DX,                  // no renderer
    DX3D,                // 3D and DX
    DXContext,           // 3D and the capability DXCONTEXT
    SM41,                // 3D and the capability SM41
    LogicOps,            // 3D and the capability LOGICOPS
    PriorityQueue,
    GrowOTable,
    IntraSurfaceCopy,
    DX2,
    DX23D,  // 3D and DX2
    Development,
    Never,
};

// A command as it was decoded. Valid until the handler returns.
struct SVGACommand {
    uint32_t id;
    std::span<const uint32_t> words;  // behind the id, and behind the size of a 3D command
};

struct SVGACmdRow {
    uint16_t id;
    SVGACmdNeeds needs;
    uint16_t fixedWords;  // of the handler's record
    // The number of words behind the record, which a 2D command tells from the record: null for
    // none; UINT32_MAX for a command that is too long for anyone. A 3D command says it itself.
    uint32_t (*countMore)(std::span<const uint32_t> record);
    // Null for a command that is always refused, though its length is known.
    SVGACmdStatus (*run)(const SVGACommand& command);
    bool isExact = false;  // a 3D command that is longer is refused
};

namespace svgaCommand {

template <typename Handler>
struct Signature;
template <typename Record_>
struct Signature<SVGACmdStatus (*)(const Record_&, std::span<const uint32_t>)> {
    using Record = Record_;
    static constexpr bool kMore = true;
};
template <typename Record_>
struct Signature<SVGACmdStatus (*)(const Record_&)> {
    using Record = Record_;
    static constexpr bool kMore = false;
};

template <typename Record>
constexpr uint16_t kWords = std::is_empty_v<Record> ? 0 : sizeof(Record) / 4;

template <auto handler>
SVGACmdStatus Run(const SVGACommand& command) {
    using Called = Signature<decltype(handler)>;
    using Record = typename Called::Record;
    const auto& record = *reinterpret_cast<const Record*>(command.words.data());
    if constexpr (Called::kMore) {
        return handler(record, command.words.subspan(kWords<Record>));
    } else {
        return handler(record);
    }
}

}  // namespace svgaCommand

// The row of a handler that takes a record of 32-bit words, and, if it has a second argument, what
// follows it. `countMore` is for 2D commands.
template <auto handler>
constexpr SVGACmdRow SVGACmd_Row(SVGACommandId id, SVGACmdNeeds needs,
                                 uint32_t (*countMore)(std::span<const uint32_t>) = nullptr) {
    using Called = svgaCommand::Signature<decltype(handler)>;
    using Record = typename Called::Record;
    static_assert(std::is_trivially_copyable_v<Record> && alignof(Record) <= 4);
    static_assert(std::is_empty_v<Record> || sizeof(Record) % 4 == 0);
    return {.id = id,
            .needs = needs,
            .fixedWords = svgaCommand::kWords<Record>,
            .countMore = countMore,
            .run = svgaCommand::Run<handler>};
}

// The same for a 3D command that consists of the record alone.
template <auto handler>
constexpr SVGACmdRow SVGACmd_ExactRow(SVGACommandId id, SVGACmdNeeds needs) {
    static_assert(!svgaCommand::Signature<decltype(handler)>::kMore);
    SVGACmdRow row = SVGACmd_Row<handler>(id, needs);
    row.isExact = true;
    return row;
}

// Claims the rows, before main begins. They have static storage duration.
class SVGACmdRows {
  public:
    explicit SVGACmdRows(std::span<const SVGACmdRow> rows);

    static const SVGACmdRows* First();
    const SVGACmdRows* Next() const { return next_; }
    std::span<const SVGACmdRow> Rows() const { return rows_; }

  private:
    const std::span<const SVGACmdRow> rows_;
    const SVGACmdRows* const next_;
};
