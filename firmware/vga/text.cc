// The cursor, and text at it.
#include "firmware/vga/video.h"

namespace {

constexpr uint8_t kPages = 8;
constexpr uint8_t kNormalColors = 0x07;

uint16_t CursorOf(uint8_t page) { return ReadData<uint16_t>(BDA_CURSORS + 2 * (page % kPages)); }

// ---- Shape -------------------------------------------------------------------------------------

// Programs give the lines as the CGA had them, of a cell with eight.
void ServeCursorShape(const Frame& frame) {
    constexpr uint8_t kLineMask = 0x1F;
    const uint16_t height = ReadData(BDA_CHARACTER_HEIGHT);
    uint8_t first = frame.c.h;
    uint8_t last = frame.c.l;
    const bool emulates = (ReadData(BDA_VIDEO_CONTROL) & VIDEO_CONTROL_NO_CURSOR_EMULATION) == 0;
    if (emulates && height > 8 && first < 8 && last < 8 && first <= last) {
        first = first == 0 ? 0 : (first + 1) * height / 8 - 3;
        last = (last + 1) * height / 8 - 2;
    }
    SetCursorShape(first, last & kLineMask);
    WriteData(BDA_CURSOR_SHAPE, frame.c.x);
}

// ---- Scrolling ---------------------------------------------------------------------------------

struct Window {
    uint8_t top, left, bottom, right;
};

enum class Direction { Up, Down };

void Scroll(const Screen& screen, uint8_t page, const Window& window, uint8_t lines, uint8_t colors,
            Direction direction) {
    const uint8_t width = window.right - window.left + 1;
    const uint8_t height = window.bottom - window.top + 1;
    const uint8_t blank = lines == 0 || lines > height ? height : lines;
    for (uint8_t i = 0; i < height; i++) {
        const bool up = direction == Direction::Up;
        const uint8_t row = up ? window.top + i : window.bottom - i;
        if (i + blank < height) {
            CopyCells(screen, page, row, up ? row + blank : row - blank, window.left, width);
        } else {
            BlankCells(screen, page, row, window.left, width, colors);
        }
    }
}

void ServeScroll(const Frame& frame, Direction direction) {
    const Screen screen = CurrentScreen();
    const Window window = {frame.c.h, frame.c.l, Min<uint8_t>(frame.d.h, screen.rows - 1),
                           Min<uint8_t>(frame.d.l, screen.columns - 1)};
    if (window.top <= window.bottom && window.left <= window.right) {
        Scroll(screen, ReadData(BDA_PAGE), window, frame.a.l, frame.b.h, direction);
    }
}

// ---- Writing -----------------------------------------------------------------------------------

void Repeat(const Frame& frame, Colors colors) {
    const Screen screen = CurrentScreen();
    const uint16_t cursor = CursorOf(frame.b.h);
    uint8_t row = cursor >> 8;
    auto column = static_cast<uint8_t>(cursor);
    for (uint16_t i = 0; i < frame.c.x && row < screen.rows; i++) {
        WriteCell(screen, frame.b.h, row, column, {frame.a.l, frame.b.l}, colors);
        if (++column >= screen.columns) {
            column = 0;
            row++;
        }
    }
}

void Type(const Screen& screen, uint8_t page, Cell cell, Colors colors) {
    const uint16_t cursor = CursorOf(page);
    uint8_t row = cursor >> 8;
    auto column = static_cast<uint8_t>(cursor);
    switch (cell.character) {
        case '\a':
            return;
        case '\b':
            column -= column != 0;
            break;
        case '\r':
            column = 0;
            break;
        case '\n':
            row++;
            break;
        default:
            WriteCell(screen, page, row, column, cell, colors);
            if (++column >= screen.columns) {
                column = 0;
                row++;
            }
    }
    if (row >= screen.rows) {
        row = screen.rows - 1;
        const uint8_t blank = !IsText(screen.kind)     ? 0
                              : colors == Colors::Keep ? ReadCell(screen, page, row, column).colors
                                                       : kNormalColors;
        Scroll(screen, page, {0, 0, row, static_cast<uint8_t>(screen.columns - 1)}, 1, blank,
               Direction::Up);
    }
    SetCursor(page, row, column);
}

void WriteString(const Frame& frame) {
    constexpr uint8_t kMovesCursor = 0x1, kHasColors = 0x2;
    const Screen screen = CurrentScreen();
    const uint16_t before = CursorOf(frame.b.h);
    SetCursor(frame.b.h, frame.d.h, frame.d.l);
    FarPointer next = {frame.bp.x, frame.es};
    for (uint16_t i = 0; i < frame.c.x; i++) {
        Cell cell = {Read<uint8_t>(next), frame.b.l};
        next = next + 1;
        if ((frame.a.l & kHasColors) != 0) {
            cell.colors = Read<uint8_t>(next);
            next = next + 1;
        }
        Type(screen, frame.b.h, cell, Colors::Change);
    }
    if ((frame.a.l & kMovesCursor) == 0) {
        SetCursor(frame.b.h, before >> 8, static_cast<uint8_t>(before));
    }
}

}  // namespace

void SetCursorShape(uint8_t first, uint8_t last) {
    const uint16_t crtc = CRTCPort();
    SetRegister(crtc, 0x0A, first);
    SetRegister(crtc, 0x0B, last);
    WriteData<uint16_t>(BDA_CURSOR_SHAPE, first << 8 | last);
}

void SetCursor(uint8_t page, uint8_t row, uint8_t column) {
    WriteData<uint16_t>(BDA_CURSORS + 2 * (page % kPages), row << 8 | column);
    if (page != ReadData(BDA_PAGE)) {
        return;
    }
    const uint16_t place =
        ReadData<uint16_t>(BDA_PAGE_START) / 2 + row * ReadData(BDA_COLUMNS) + column;
    SetRegister(CRTCPort(), 0x0E, place >> 8);
    SetRegister(CRTCPort(), 0x0F, static_cast<uint8_t>(place));
}

void SelectPage(uint8_t page) {
    const Screen screen = CurrentScreen();
    const uint16_t start = page * screen.pageBytes;
    const uint16_t address = IsText(screen.kind) ? start / 2 : start;
    SetRegister(CRTCPort(), 0x0C, address >> 8);
    SetRegister(CRTCPort(), 0x0D, static_cast<uint8_t>(address));
    WriteData(BDA_PAGE_START, start);
    WriteData(BDA_PAGE, page);
    const uint16_t cursor = CursorOf(page);
    SetCursor(page, cursor >> 8, static_cast<uint8_t>(cursor));
}

void ServeText(Frame* frame) {
    enum Function : uint8_t {
        SET_CURSOR_SHAPE = 0x01,
        SET_CURSOR = 0x02,
        GET_CURSOR = 0x03,
        SELECT_PAGE = 0x05,
        SCROLL_UP = 0x06,
        SCROLL_DOWN = 0x07,
        READ_CELL = 0x08,
        WRITE_CELLS = 0x09,
        WRITE_CHARACTERS = 0x0A,
        TELETYPE = 0x0E,
        WRITE_STRING = 0x13,
    };
    const uint8_t page = frame->b.h;
    switch (frame->a.h) {
        case SET_CURSOR_SHAPE:
            return ServeCursorShape(*frame);
        case SET_CURSOR:
            return SetCursor(page, frame->d.h, frame->d.l);
        case GET_CURSOR:
            frame->c.x = ReadData<uint16_t>(BDA_CURSOR_SHAPE);
            frame->d.x = CursorOf(page);
            return;
        case SELECT_PAGE:
            if (frame->a.l < kPages) {
                SelectPage(frame->a.l);
            }
            return;
        case SCROLL_UP:
            return ServeScroll(*frame, Direction::Up);
        case SCROLL_DOWN:
            return ServeScroll(*frame, Direction::Down);
        case READ_CELL: {
            const uint16_t cursor = CursorOf(page);
            const Cell cell =
                ReadCell(CurrentScreen(), page, cursor >> 8, static_cast<uint8_t>(cursor));
            frame->a.l = cell.character;
            frame->a.h = cell.colors;
            return;
        }
        case WRITE_CELLS:
            return Repeat(*frame, Colors::Change);
        case WRITE_CHARACTERS:
            // Graphics modes have no colours to keep.
            return Repeat(*frame, IsText(CurrentScreen().kind) ? Colors::Keep : Colors::Change);
        case TELETYPE: {
            const Screen screen = CurrentScreen();
            return Type(screen, ReadData(BDA_PAGE), {frame->a.l, frame->b.l},
                        IsText(screen.kind) ? Colors::Keep : Colors::Change);
        }
        case WRITE_STRING:
            return WriteString(*frame);
    }
    LogUnknownCall(*frame);
}
