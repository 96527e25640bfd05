// The text screen, shown on a terminal at COM1.
//
// The terminal is somebody's own, with his earlier work on it. So its cursor only moves relative to
// where it is, and a cleared screen begins below the old one. Plain text comes out as plain text,
// which keeps a log of the port readable.
#include "firmware/console.h"

#include "firmware/platform.h"
#include "firmware/video.h"

namespace {

constexpr int kColumns = 80;
constexpr int kRows = 25;
constexpr uint8_t kTextMode = 3;
constexpr uint8_t kNormalColors = 0x07;
constexpr uint8_t kLightBackground = 0x70;
constexpr uint16_t kUnderlineCursor = 0x0607;

enum Function : uint8_t {
    SET_MODE = 0x00,
    SET_CURSOR_SHAPE = 0x01,
    SET_CURSOR = 0x02,
    GET_CURSOR = 0x03,
    SCROLL_UP = 0x06,
    SCROLL_DOWN = 0x07,
    READ_CELL = 0x08,
    WRITE_CELLS = 0x09,
    WRITE_CHARACTERS = 0x0A,
    TELETYPE = 0x0E,
    GET_MODE = 0x0F,
    WRITE_STRING = 0x13,
};

// The UART's registers.
constexpr uint16_t kData = kSerialPorts[0];
constexpr uint16_t kInterruptEnable = kData + 1;
constexpr uint16_t kFIFOControl = kData + 2;
constexpr uint16_t kLineControl = kData + 3;
constexpr uint16_t kModemControl = kData + 4;
constexpr uint16_t kLineStatus = kData + 5;
constexpr uint8_t kDivisorLatch = 0x80;
constexpr uint8_t kEightBitsNoParity = 0x03;
constexpr uint8_t kFIFOsOn = 0x01;
constexpr uint8_t kDTRAndRTS = 0x03;
constexpr uint8_t kDataReady = 0x01;
constexpr uint8_t kTransmitterEmpty = 0x20;
constexpr uint32_t kSendTimeoutMs = 1000;

struct Cell {
    uint8_t character;
    uint8_t colors;

    bool IsInverse() const { return (colors & kLightBackground) == kLightBackground; }
    bool LooksLike(Cell other) const {
        return character == other.character && IsInverse() == other.IsInverse();
    }
};
constexpr Cell kBlank = {' ', kNormalColors};

struct Cursor {
    uint8_t column;
    uint8_t row;
};

Cell screen[kRows][kColumns];

struct {
    int row;  // of the screen; above it after scrolling
    int column;
    bool inverse;
} terminal;

Cursor& TheCursor() { return *Pointer<Cursor>(kBDACursor); }

// ---- The terminal ------------------------------------------------------------------------------

// A terminal that has stopped reading delays the machine once, and not at each character.
void Send(uint8_t byte) {
    static bool stalled;
    if (!platform.hasSerial[0]) {
        return;
    }
    stalled = !WaitUntil([] { return In8(kLineStatus) & kTransmitterEmpty; },
                         stalled ? 0 : kSendTimeoutMs);
    if (!stalled) {
        Out8(kData, byte);
    }
}

void Send(const char* text) {
    while (*text != '\0') {
        Send(*text++);
    }
}

void SetInverse(bool inverse) {
    if (terminal.inverse != inverse) {
        terminal.inverse = inverse;
        Send(inverse ? "\33[7m" : "\33[0m");
    }
}

// The PC's frames and arrows, as near as ASCII comes.
char ToASCII(uint8_t character) {
    switch (character) {
        case 0x20 ... 0x7E:
            return character;
        case 0x00:
        case 0xFF:
            return ' ';
        case 0x18:
        case 0x1E:
            return '^';
        case 0x19:
        case 0x1F:
            return 'v';
        case 0xB3:
        case 0xBA:
            return '|';
        case 0xC4:
        case 0xCD:
            return '-';
        default:
            return character >= 0xB4 && character <= 0xDA ? '+' : '?';
    }
}

void SendCell(Cell cell) {
    SetInverse(cell.IsInverse());
    Send(ToASCII(cell.character));
    terminal.column++;
}

// To the right it moves by sending again what is there.
void MoveTerminal(int row, int column) {
    for (; terminal.row < row; terminal.row++) {
        SetInverse(false);
        Send("\r\n");
        terminal.column = 0;
    }
    for (; terminal.row > row; terminal.row--) {
        Send("\33[A");
    }
    if (terminal.column == column + 1 && terminal.column < kColumns) {
        Send('\b');
        terminal.column--;
    } else if (terminal.column > column) {
        Send('\r');
        terminal.column = 0;
    }
    while (terminal.column < column) {
        SendCell(screen[row][terminal.column]);
    }
}

// ---- The screen --------------------------------------------------------------------------------

void Put(int row, int column, Cell cell) {
    if (!cell.LooksLike(screen[row][column])) {
        MoveTerminal(row, column);
        SendCell(cell);
    }
    screen[row][column] = cell;
}

void BlankRow(int row) {
    for (Cell& cell : screen[row]) {
        cell = kBlank;
    }
}

void Clear() {
    int usedRows = 0;
    for (int row = 0; row < kRows; row++) {
        for (const Cell cell : screen[row]) {
            usedRows = cell.LooksLike(kBlank) ? usedRows : row + 1;
        }
        BlankRow(row);
    }
    if (usedRows > terminal.row) {
        MoveTerminal(usedRows, 0);
    }
    terminal.row = 0;
}

// The terminal does this by itself when its cursor moves down.
void ScrollScreen() {
    for (int row = 0; row < kRows - 1; row++) {
        memcpy(screen[row], screen[row + 1], sizeof screen[row]);
    }
    BlankRow(kRows - 1);
    terminal.row--;
}

void ScrollWindow(const Frame& frame) {
    const int top = frame.c.h, bottom = Min<int>(frame.d.h, kRows - 1);
    const int left = frame.c.l, right = Min<int>(frame.d.l, kColumns - 1);
    const int lines = frame.a.l == 0 ? kRows : frame.a.l;
    const bool up = frame.a.h == SCROLL_UP;
    const bool whole = top == 0 && left == 0 && bottom == kRows - 1 && right == kColumns - 1;
    if (whole && lines >= kRows) {
        return Clear();
    }
    if (whole && up) {
        for (int i = 0; i < lines; i++) {
            ScrollScreen();
        }
        return;
    }
    for (int i = 0; i <= bottom - top; i++) {
        const int row = up ? top + i : bottom - i;
        const int from = up ? row + lines : row - lines;
        for (int column = left; column <= right; column++) {
            Put(row, column,
                from >= top && from <= bottom ? screen[from][column] : Cell{' ', frame.b.h});
        }
    }
}

Cursor OnScreen(Cursor cursor) {
    return {Min<uint8_t>(cursor.column, kColumns - 1), Min<uint8_t>(cursor.row, kRows - 1)};
}

constexpr int kKeepColors = -1;

// From the cursor on, which stays where it is.
void Repeat(uint8_t character, int colors, int count) {
    const Cursor cursor = OnScreen(TheCursor());
    for (int i = cursor.row * kColumns + cursor.column; count-- > 0 && i < kRows * kColumns; i++) {
        const int row = i / kColumns, column = i % kColumns;
        const uint8_t newColors = colors == kKeepColors ? screen[row][column].colors : colors;
        Put(row, column, {character, newColors});
    }
}

void Type(uint8_t character, int colors) {
    Cursor cursor = OnScreen(TheCursor());
    if (character == '\r') {
        cursor.column = 0;
    } else if (character == '\n') {
        cursor.row++;
    } else if (character == '\b') {
        cursor.column -= cursor.column != 0;
    } else if (character != '\a') {
        Repeat(character, colors, 1);
        if (++cursor.column == kColumns) {
            cursor = {0, static_cast<uint8_t>(cursor.row + 1)};
        }
    }
    if (cursor.row == kRows) {
        ScrollScreen();
        cursor.row--;
    }
    TheCursor() = cursor;
}

void WriteString(const Frame& frame) {
    constexpr uint8_t kMovesCursor = 0x1, kHasColors = 0x2;
    const Cursor before = TheCursor();
    TheCursor() = {frame.d.l, frame.d.h};
    const uint8_t* text = RealPointer(frame.es, frame.bp.x);
    for (int i = 0; i < frame.c.x; i++) {
        const uint8_t character = *text++;
        Type(character, frame.a.l & kHasColors ? *text++ : frame.b.l);
    }
    if (!(frame.a.l & kMovesCursor)) {
        TheCursor() = before;
    }
}

// A system may take the port over after any call. So a line that has ended on the screen ends on
// the terminal too, and no colour stays on.
void Settle() {
    const Cursor cursor = OnScreen(TheCursor());
    if (cursor.row == terminal.row + 1) {
        MoveTerminal(cursor.row, 0);
    }
    if (cursor.column == 0) {
        SetInverse(false);
    }
}

}  // namespace

void Console_Init() {
    if (platform.hasSerial[0]) {
        Out8(kLineControl, kDivisorLatch);
        Out8(kData, 1);  // 115,200 baud
        Out8(kInterruptEnable, 0);
        Out8(kLineControl, kEightBitsNoParity);
        Out8(kInterruptEnable, 0);
        Out8(kFIFOControl, kFIFOsOn);
        Out8(kModemControl, kDTRAndRTS);
    }
    for (int row = 0; row < kRows; row++) {
        BlankRow(row);
    }
    *Pointer(kBDAVideoMode) = kTextMode;
    *Pointer<uint16_t>(kBDAColumns) = kColumns;
    *Pointer(kBDALastRow) = kRows - 1;
    *Pointer<uint16_t>(kBDACursorShape) = kUnderlineCursor;
}

void Console_Serve(Frame* frame) {
    switch (frame->a.h) {
        case SET_MODE:
            Clear();
            TheCursor() = {};
            break;
        case SET_CURSOR_SHAPE:
            *Pointer<uint16_t>(kBDACursorShape) = frame->c.x;
            break;
        case SET_CURSOR:
            TheCursor() = {frame->d.l, frame->d.h};
            break;
        case GET_CURSOR:
            frame->c.x = *Pointer<uint16_t>(kBDACursorShape);
            frame->d.x = TheCursor().row << 8 | TheCursor().column;
            break;
        case SCROLL_UP:
        case SCROLL_DOWN:
            ScrollWindow(*frame);
            break;
        case READ_CELL: {
            const Cursor cursor = OnScreen(TheCursor());
            const Cell cell = screen[cursor.row][cursor.column];
            frame->a.x = cell.colors << 8 | cell.character;
            break;
        }
        case WRITE_CELLS:
        case WRITE_CHARACTERS:
            Repeat(frame->a.l, frame->a.h == WRITE_CELLS ? frame->b.l : kKeepColors, frame->c.x);
            break;
        case TELETYPE:
            Type(frame->a.l, kKeepColors);
            break;
        case GET_MODE:
            frame->a.x = kColumns << 8 | kTextMode;
            frame->b.h = 0;  // the page
            break;
        case WRITE_STRING:
            WriteString(*frame);
            break;
    }
    Settle();
}

void Console_Print(const char* text) {
    while (*text != '\0') {
        Type(*text++, kKeepColors);
        Settle();
    }
    Video_ShowText(screen, kColumns, kRows);
}

int Console_Receive() {
    if (!platform.hasSerial[0]) {
        return -1;
    }
    // Whoever asks for a key has finished his prompt: show where the answer goes.
    const Cursor cursor = OnScreen(TheCursor());
    MoveTerminal(cursor.row, cursor.column);
    return In8(kLineStatus) & kDataReady ? In8(kData) : -1;
}
