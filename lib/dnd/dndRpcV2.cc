// Guests of version 2 know texts. They have no copy of files by clipboard, and tell the files of a
// drag one by one.
#include <algorithm>
#include <charconv>

#include "lib/dnd/dndClipboard.h"
#include "lib/dnd/dndRpcInt.h"
#include "lib/hgfsServer/hgfsPack.h"
#include "lib/hgfsServer/hgfsProto.h"
#include "lib/log/guestLog.h"
#include "lib/string/str.h"

namespace {

// Translates between the messages of the last generation and the short texts of version 2. Send
// turns a command into a text; for a drag into the guest it sends the names first and itself
// reports the steps as done. Receive goes by the packet's source: SET_DATA brings the names, ENTER
// asks for the first path, each answer asks for another, and the end mark turns guestFiles_ into
// one drag message. The file root has to arrive before a drop can succeed. Reports carry the
// session of the latest Send.
constexpr std::string_view kFormat = "CF_HDROP";

std::string_view AsText(std::span<const uint8_t> bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}
std::span<const uint8_t> AsBytes(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}
// Without a NUL, find gives npos and the whole text is returned.
std::string_view UntilNul(std::string_view text) { return text.substr(0, text.find('\0')); }

// The clipboard's list of files (dndClipboard.h).
struct FileList {
    std::vector<uint8_t> names;
    std::vector<uint8_t> paths;

    // Eight zeros and the two sizes make 16 bytes before the names, so 6 bytes of names and 20 of
    // paths give 42.
    std::vector<uint8_t> Encode() const {
        std::vector<uint8_t> bytes;
        HgfsWriter(&bytes)
            .Zeros(sizeof(uint64_t))
            .Put(static_cast<uint32_t>(names.size()))
            .Put(static_cast<uint32_t>(paths.size()));
        bytes.insert(bytes.end(), names.begin(), names.end());
        bytes.insert(bytes.end(), paths.begin(), paths.end());
        return bytes;
    }
    static std::optional<FileList> Decode(const std::vector<uint8_t>* item) {
        // A missing item reads as empty input and so fails like a short one. Ok is asked once,
        // after all the steps; bytes behind the paths are ignored.
        HgfsReader reader(item == nullptr ? std::span<const uint8_t>() : *item);
        reader.Skip(sizeof(uint64_t));
        const auto namesSize = reader.Take<uint32_t>();
        const auto pathsSize = reader.Take<uint32_t>();
        const std::span<const uint8_t> names = reader.Bytes(namesSize);
        const std::span<const uint8_t> paths = reader.Bytes(pathsSize);
        return reader.Ok() ? std::optional(FileList{{names.begin(), names.end()},
                                                    {paths.begin(), paths.end()}})
                           : std::nullopt;
    }
};

class RpcV2 final : public DnDCPRpc {
  public:
    using DnDCPRpc::DnDCPRpc;

    bool Send(const DnDCPMessage& message) override {
        // Set before the command is handled, as Report may be called within it and uses this
        // session.
        session_ = message.session;
        const auto& params = message.params;
        // Signed, so that 0xFFFFFFFF is written as -1.
        const auto x = static_cast<int>(params[1]);
        const auto y = static_cast<int>(params[2]);
        switch (message.command) {
            case DND_CMD_SRC_DRAG_BEGIN:
                return BeginDrag(message.data);
            case DND_CMD_SRC_DROP:
                return Drop(x, y);
            case DND_CMD_SRC_CANCEL:
                return SendText("dnd.finish cancel");
            case DND_CMD_DEST_DROP:
            case DND_CMD_DEST_CANCEL:
                return SendText("dnd.finish 1");
            case DND_CMD_MOVE_MOUSE:
                return SendText(Str_AsprintfOrPanic("dnd.move %d %d", x, y));
            case DND_CMD_QUERY_EXITING:
                return SendText(Str_AsprintfOrPanic("dnd.ungrab %d %d", static_cast<int>(params[4]),
                                                    static_cast<int>(params[5])));
            case DND_CMD_GET_FILES_DONE:
                return SendText(message.status == 0 ? "dnd.data.finish success"
                                                    : "dnd.data.finish error");
            case CP_CMD_RECV_CLIPBOARD:
                return SendClipboard(message.data);
            case CP_CMD_REQUEST_CLIPBOARD:
                return SendText("copypaste.gh.data.get");
            default:
                return true;
        }
    }

  private:
    bool SendText(std::string_view text) { return Transmit(AsBytes(text)); }
    void Report(uint32_t command, std::vector<uint8_t> data, uint32_t feedback = 0) {
        // Params count from 1, so the feedback stands second.
        receiver({.command = command,
                  .session = session_,
                  .params = {0, feedback},
                  .data = std::move(data)});
    }

    // ---- Into the guest

    bool SendNames() {
        // The NUL replaces the last byte of the names instead of following it, so the text is 22
        // bytes and the names. They must not be empty, which BeginDrag sees to.
        std::string text = "dnd.data.set " + std::string(kFormat) + " ";
        text += AsText(files_->names);
        text.back() = '\0';
        return SendText(text);
    }
    bool BeginDrag(std::span<const uint8_t> data) {
        DnDClipboard clipboard;
        files_ = clipboard.Unserialize(data)
                     ? FileList::Decode(clipboard.GetItem(DND_FORMAT_FILE_LIST))
                     : std::nullopt;
        // Without names there is nothing to tell this guest, which counts as sent. files_ is
        // emptied too, so that a later Drop fails instead of using an old list.
        if (!files_ || files_->names.empty()) {
            files_.reset();
            return true;
        }
        if (!SendNames()) {
            return false;
        }
        // The receiver hears this within Send and before dnd.enter goes out, whose failure can
        // still make Send return false.
        Report(DND_CMD_SRC_DRAG_BEGIN_DONE, {});  // the guest doesn't say so
        return SendText("dnd.enter 1 " + std::string(kFormat));
    }
    bool Drop(int x, int y) {
        // The order matters: SendNames uses files_, and the names go out again even when no root
        // is known.
        if (!files_ || !SendNames() || fileRoot_.empty()) {
            return false;
        }
        // The receiver gets a copy, so fileRoot_ stays for the next drop.
        Report(DND_CMD_SRC_DROP_DONE, fileRoot_);
        return SendText(Str_AsprintfOrPanic("dnd.drop %d %d", x, y));
    }
    bool SendClipboard(std::span<const uint8_t> data) {
        constexpr int kTextFormat = 1;
        DnDClipboard clipboard;
        // Just text is sent. A clipboard without it, or one that can't be read, counts as sent.
        if (!clipboard.Unserialize(data) || !clipboard.ItemExists(DND_FORMAT_TEXT)) {
            return true;
        }
        // A view into clipboard, which has to live until the text is copied. The size sent is that
        // after the cut and without the NUL: hello becomes "copypaste.hg.data.set 1 5 hello" and a
        // NUL.
        const std::string_view text =
            AsText(*clipboard.GetItem(DND_FORMAT_TEXT)).substr(0, kDnDCPMaxPacket);
        std::string message =
            Str_AsprintfOrPanic("copypaste.hg.data.set %d %zu ", kTextFormat, text.size());
        message += text;
        message += '\0';
        return SendText(message);
    }

    // ---- From the guest

    void Receive(uint32_t source, std::span<const uint8_t> packet) override {
        const std::string_view text = AsText(packet);
        switch (source) {
            case DNDCP_V2_ENTER:
                (void)SendText("dnd.data.get.file");
                break;
            case DNDCP_V2_FEEDBACK:
                // The NUL must go first, as the words are compared whole.
                Report(DND_CMD_UPDATE_FEEDBACK, {}, ParseFeedback(UntilNul(text)));
                break;
            case DNDCP_V2_SET_DATA:
                SetNames(text);
                break;
            case DNDCP_V2_NEXT_FILE:
                AddFile(text);
                break;
            case DNDCP_V2_FILE_ROOT:
                SetFileRoot(text);
                break;
            case DNDCP_V2_CLIPBOARD:
                TakeClipboard(text);
                break;
            default:
                break;
        }
    }

    static uint32_t ParseFeedback(std::string_view word) {
        return word == "none"   ? 0
               : word == "copy" ? 1
               : word == "move" ? 2
               : word == "link" ? 4
                                : kDnDCPUnknownFeedback;
    }

    void SetNames(std::string_view text) {
        const std::string prefix = std::string(kFormat) + " ";
        // A list in another format is ignored and the earlier one stays. A new one also drops the
        // paths gathered so far.
        if (text.starts_with(prefix)) {
            const std::span<const uint8_t> names = AsBytes(text.substr(prefix.size()));
            guestFiles_ = {{names.begin(), names.end()}, {}};
            guestFiles_.names.push_back(0);
        }
    }

    // The answer is a name for people and the path, or that there are no more.
    void AddFile(std::string_view text) {
        const std::string_view name = UntilNul(text);
        if (name == "|end|") {
            DnDClipboard clipboard;
            clipboard.SetItem(DND_FORMAT_FILE_LIST, guestFiles_.Encode());
            return Report(DND_CMD_DEST_DRAG_ENTER, clipboard.Serialize());
        }
        // The path begins after the NUL, at 6 for the name a.txt. Without a NUL the sum would lie
        // past the end, where substr throws, so min makes the path empty.
        const std::string_view path = text.substr(std::min(name.size() + 1, text.size()));
        const size_t size = guestFiles_.names.size() + guestFiles_.paths.size();
        // Half the clipboard's limit leaves room for this path's length field and the list's
        // header, which the sum leaves out.
        if (path.size() >= HGFS_MAX_PATH || size + path.size() >= kDnDClipboardMaxSize / 2) {
            GUEST_LOG("%s: the guest's list of files is too long.\n", __func__);
            // No further file is asked for, so the exchange stops here and no drag is reported.
            return;
        }
        HgfsWriter(&guestFiles_.paths).Put(static_cast<uint32_t>(path.size())).Text(path);
        (void)SendText("dnd.data.get.file");
    }

    void SetFileRoot(std::string_view text) {
        const std::string_view word = UntilNul(text);
        const std::string_view root = text.substr(std::min(word.size() + 1, text.size()));
        // A root that is too long leaves the former one in place. A packet without a NUL gives an
        // empty root, and then Drop fails.
        if (root.size() <= HGFS_MAX_PATH) {
            fileRoot_.assign(root.begin(), root.end());
        }
    }

    void TakeClipboard(std::string_view text) {
        uint32_t format = 0;
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), format);
        const size_t space = text.find(' ');
        DnDClipboard clipboard;
        // The number must reach right up to the first space: "1 hello" gives format 1 and hello,
        // while "1x hello" is dropped. Signs and leading spaces fail in from_chars, and numbers
        // that are no format in SetItem.
        if (error == std::errc() && space != text.npos && end == text.data() + space &&
            clipboard.SetItem(format, AsBytes(text.substr(space + 1)))) {
            Report(CP_CMD_SEND_CLIPBOARD, clipboard.Serialize());
        }
    }

    uint32_t session_ = 0;           // of the last operation: the guest doesn't know sessions
    std::optional<FileList> files_;  // that the host drags
    FileList guestFiles_;            // that the guest drags, as far as it has told
    std::vector<uint8_t> fileRoot_;  // where the guest wants files, a cross-platform name
};

}  // namespace

std::unique_ptr<DnDCPRpc> DnDCPRpcCreateV2(DnDCPTransport* transport, DnDCPKind kind,
                                           DnDCPRpc::Receiver receiver) {
    // The inherited constructor registers the listener, so packets can come in from here on.
    return std::make_unique<RpcV2>(transport, kind, std::move(receiver));
}
