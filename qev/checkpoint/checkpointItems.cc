// The item calls, which write or read as the mode says.
#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "lib/log/log.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msg.h"
#include "qev/calls/processMemory.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/checkpoint/checkpointInt.h"

namespace {

// The file gets blocks in pieces, between which progress is shown.
constexpr uint64_t kPieceBytes = 1 << 20;
constexpr uint64_t kMaxTextBytes = 16 << 20;  // names, paths and what a guest has told

enum class WithProgress : bool { No, Yes };

DumperKey KeyOf(CheckpointItem item) { return {item.name, item.index1, item.index2}; }

// The bytes go to the file as they lie in memory, so the type of the caller's variable fixes the
// stored size: 2 bytes for a uint16_t, 8 for a uint64_t. Changing the type of a saved variable
// therefore changes the file's format, unless it goes through MoveValueAs.
template <typename Value>
bool MoveValue(CheckpointState* state, CheckpointItem item, Value* value) {
    if (!Checkpoint_IsSaving()) {
        return Dumper_ReadItem(state->dumper.get(), KeyOf(item), value, sizeof *value);
    }
    Dumper_WriteItem(state->dumper.get(), KeyOf(item), value, sizeof *value);
    // Success is read from the dumper's error state after the write, as in SavePiece.
    return !Dumper_IOError(state->dumper.get());
}

// Goes through a local of type Stored, which makes the size in the file independent of the
// variable's. A value too wide for Stored loses its high bits: page 0x100000001 saved as uint32_t
// becomes 1.
template <typename Stored, typename Value>
bool MoveValueAs(CheckpointState* state, CheckpointItem item, Value* value) {
    // Runs in a restore too, where the result is then overwritten, so *value needs to be
    // initialised in both modes.
    auto stored = static_cast<Stored>(*value);
    if (!MoveValue(state, item, &stored)) {
        return false;
    }
    // Reached after a successful read, so a failed restore leaves the caller's value as it was.
    if (!Checkpoint_IsSaving()) {
        *value = static_cast<Value>(stored);
    }
    return true;
}

// A save of changed groups drops the alignment that the caller asks for; otherwise the
// enumerator's number is itself the mask.
uint32_t MaskOf(const CheckpointState* state, CheckpointAlignment alignment) {
    return state->operation == CHECKPOINT_OPERATION_CHANGED_GROUPS
               ? 0
               : static_cast<uint32_t>(alignment);
}

// Large blocks are video memory, most of which may never have been used: by way of a copy it takes
// no memory of the host. `copy` is null for others.
bool SavePiece(Dumper* dumper, std::span<const uint8_t> piece, uint8_t* copy) {
    // When Mem_Read can't fill the copy, the piece is written straight from the block instead.
    const bool isCopied = copy != nullptr && Mem_Read(piece.data(), {copy, piece.size()});
    Dumper_WriteBlockData(dumper, isCopied ? copy : piece.data(), piece.size());
    return !Dumper_IOError(dumper);
}
bool RestorePiece(Dumper* dumper, std::span<uint8_t> piece, uint8_t* copy) {
    if (copy == nullptr) {
        return Dumper_ReadBlockData(dumper, piece.data(), piece.size());
    }
    // The piece changes through Mem_Update once the whole read has succeeded. A failed read spoils
    // the copy and not the block.
    const bool isRead = Dumper_ReadBlockData(dumper, copy, piece.size());
    if (isRead) {
        Mem_Update(piece.data(), {copy, piece.size()});
    }
    return isRead;
}

// Shared by the block calls in both directions: begin the block, move it in pieces, end it. A
// failed begin returns at once with nothing to end. A length of 0 begins and ends the block
// without a piece and counts as done.
int32_t MoveBlock(CheckpointState* state, CheckpointItem item, void* buffer, uint64_t length,
                  CheckpointAlignment alignment, WithProgress withProgress) {
    Dumper* const dumper = state->dumper.get();
    const bool saving = Checkpoint_IsSaving();
    if (saving ? !Dumper_BeginWriteBlock(dumper, KeyOf(item), length, MaskOf(state, alignment))
               : !Dumper_BeginReadBlock(dumper, KeyOf(item), &length)) {
        return CHECKPOINT_FAILED;
    }
    // Sized by `length` as it stands after the begin call, which gets its address in a restore. A
    // block of exactly 1 MiB has no copy; one byte more gives it a copy of 1 MiB, which all its
    // pieces share.
    std::vector<uint8_t> copy(length > kPieceBytes ? kPieceBytes : 0);
    int32_t result = CHECKPOINT_DONE;
    // `done` grows by a full piece even after a short last one, which still ends the loop. A block
    // of 2.5 MiB has pieces of 1, 1 and 0.5 MiB, at 0, 1 and 2 MiB.
    for (uint64_t done = 0; done < length && result == CHECKPOINT_DONE; done += kPieceBytes) {
        const std::span piece(static_cast<uint8_t*>(buffer) + done,
                              std::min(length - done, kPieceBytes));
        if (saving ? !SavePiece(dumper, piece, copy.data())
                   : !RestorePiece(dumper, piece, copy.data())) {
            result = CHECKPOINT_FAILED;
        } else if (withProgress == WithProgress::Yes) {
            // A cancel comes back as a result other than CHECKPOINT_DONE, so it stops the loop and
            // is passed on to the caller.
            result = Checkpoint_Progress(state, piece.size());
        }
    }
    // The block is ended after a failure or a cancel as well. An error in ending a written block
    // replaces CHECKPOINT_DONE alone, so that an earlier cancel isn't reported as a failure.
    if (!saving) {
        Dumper_EndBlock(dumper);
    } else if (!Dumper_EndWriteBlock(dumper) && result == CHECKPOINT_DONE) {
        result = CHECKPOINT_FAILED;
    }
    return result;
}

// Gives nothing when the block can't be begun, is too long, can't be read in full or isn't UTF-8.
// An empty block gives an empty string, which is a success.
std::optional<std::string> RestoreString(Dumper* dumper, CheckpointItem item) {
    // The length isn't known beforehand: kDumperAnySize goes in, and the begin call leaves the
    // block's own length here.
    uint64_t length = kDumperAnySize;
    if (!Dumper_BeginReadBlock(dumper, KeyOf(item), &length)) {
        return std::nullopt;
    }
    // The text only grows by what the file has really given, but a few compressed bytes give much.
    std::string text;
    // A text of exactly 16 MiB still passes. A longer one doesn't return here, since the block has
    // been begun and has to reach Dumper_EndBlock.
    bool ok = length <= kMaxTextBytes;
    if (!ok) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.string.length)The checkpoint has a text \"%s\" of %lu bytes, "
            "which is too long. The checkpoint may be corrupt.\n",
            std::string(item.name).c_str(), length);
    }
    while (ok && text.size() < length) {
        const size_t done = text.size();
        // A text of 1 MiB and one byte takes two rounds, the second for a single byte. A false
        // length costs at most one piece more than the file can fill.
        text.resize(done + std::min(length - done, kPieceBytes));
        ok = Dumper_ReadBlockData(dumper, &text[done], text.size() - done);
    }
    Dumper_EndBlock(dumper);
    if (!ok) {
        return std::nullopt;
    }
    if (!Unicode_IsValidUTF8String(text)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.string.encoding)Checkpointed string is not valid UTF-8. The "
            "checkpoint may be corrupt.\n");
        return std::nullopt;
    }
    return text;
}

}  // namespace

bool Checkpoint_Bool(CheckpointState* state, CheckpointItem item, bool* value) {
    // Stored as one byte. In a restore any value but 0 becomes true, so a 2 in the file is no
    // invalid bool in memory.
    return MoveValueAs<uint8_t>(state, item, value);
}
bool Checkpoint_Int8(CheckpointState* state, CheckpointItem item, int8_t* value) {
    return MoveValue(state, item, value);
}
bool Checkpoint_Uint8(CheckpointState* state, CheckpointItem item, uint8_t* value) {
    return MoveValue(state, item, value);
}
bool Checkpoint_Int16(CheckpointState* state, CheckpointItem item, int16_t* value) {
    return MoveValue(state, item, value);
}
bool Checkpoint_Uint16(CheckpointState* state, CheckpointItem item, uint16_t* value) {
    return MoveValue(state, item, value);
}
bool Checkpoint_Int32(CheckpointState* state, CheckpointItem item, int32_t* value) {
    return MoveValue(state, item, value);
}
bool Checkpoint_Uint32(CheckpointState* state, CheckpointItem item, uint32_t* value) {
    return MoveValue(state, item, value);
}
bool Checkpoint_Int64(CheckpointState* state, CheckpointItem item, int64_t* value) {
    return MoveValue(state, item, value);
}
bool Checkpoint_Uint64(CheckpointState* state, CheckpointItem item, uint64_t* value) {
    return MoveValue(state, item, value);
}
bool Checkpoint_Double(CheckpointState* state, CheckpointItem item, double* value) {
    return MoveValue(state, item, value);
}
bool Checkpoint_Uint8As32(CheckpointState* state, CheckpointItem item, uint8_t* value) {
    // Takes 4 bytes in the file. A restore keeps the low 8 bits, so a stored 256 would come back
    // as 0.
    return MoveValueAs<uint32_t>(state, item, value);
}
bool Checkpoint_Uint16As32(CheckpointState* state, CheckpointItem item, uint16_t* value) {
    return MoveValueAs<uint32_t>(state, item, value);
}

// The item takes 4 or 8 bytes as cptUse32 says, so a restore needs the setting that the save had.
bool Checkpoint_PageNum(CheckpointState* state, CheckpointItem item, uint64_t* page) {
    return cptUse32 ? MoveValueAs<uint32_t>(state, item, page) : MoveValue(state, item, page);
}

bool Checkpoint_PPN(CheckpointState* state, CheckpointItem item, uint64_t* page) {
    return Checkpoint_PageNum(state, item, page);
}

bool Checkpoint_PageNumArray(CheckpointState* state, CheckpointItem item,
                             std::span<uint64_t> pages) {
    if (!cptUse32) {
        return Checkpoint_Block(state, item, pages.data(), pages.size_bytes());
    }
    // In a restore the old contents of `pages` merely give the vector its size; the block then
    // overwrites them.
    std::vector<uint32_t> narrow(pages.begin(), pages.end());
    if (!Checkpoint_Block(state, item, narrow.data(), narrow.size() * sizeof narrow[0])) {
        return false;
    }
    // The pages change after the whole block has been read. In the wide form above, the block is
    // read into the caller's array directly, and a failure can leave it partly filled.
    if (!Checkpoint_IsSaving()) {
        std::ranges::copy(narrow, pages.begin());
    }
    return true;
}

bool Checkpoint_String(CheckpointState* state, CheckpointItem item,
                       std::optional<std::string>* value) {
    if (!Checkpoint_IsSaving()) {
        *value = RestoreString(state->dumper.get(), item);
        // The assignment happens on failure too, so the caller's former text is gone and *value is
        // empty.
        return value->has_value();
    }
    if (!value->has_value()) {
        Warning("%s: ignoring (nil) string '%s'\n", "CheckpointStringSave",
                std::string(item.name).c_str());
        return false;
    }
    // The length of the block is the length of the text; no terminator is stored.
    return Checkpoint_Block(state, item, (*value)->data(), (*value)->size());
}

bool Checkpoint_Block(CheckpointState* state, CheckpointItem item, void* buffer, uint64_t length,
                      CheckpointAlignment alignment) {
    return MoveBlock(state, item, buffer, length, alignment, WithProgress::No) == CHECKPOINT_DONE;
}

// False can also mean that the block was left out, as a save of changed groups does without
// touching the file.
bool Checkpoint_OptionalBlock(CheckpointState* state, CheckpointItem item, void* buffer,
                              uint64_t length, CheckpointAlignment alignment) {
    return state->operation != CHECKPOINT_OPERATION_CHANGED_GROUPS &&
           Checkpoint_Block(state, item, buffer, length, alignment);
}

// Returns the code and not a bool, so that the caller can tell a cancel from a failure.
int32_t Checkpoint_BlockWithProgress(CheckpointState* state, CheckpointItem item, void* buffer,
                                     uint64_t length, CheckpointAlignment alignment) {
    return MoveBlock(state, item, buffer, length, alignment, WithProgress::Yes);
}

bool Checkpoint_ReserveBlock(CheckpointState* state, CheckpointItem item, uint64_t length,
                             CheckpointAlignment alignment) {
    // A restore has nothing to reserve and succeeds. The mask is made as in MoveBlock, so the
    // reservation and the later write agree when given the same alignment.
    return !Checkpoint_IsSaving() ||
           Dumper_ReserveBlock(state->dumper.get(), KeyOf(item), length, MaskOf(state, alignment));
}

// False throughout a save, whatever has been written so far.
bool Checkpoint_HasItem(CheckpointState* state, CheckpointItem item) {
    return !Checkpoint_IsSaving() && Dumper_HasItem(state->dumper.get(), KeyOf(item));
}
