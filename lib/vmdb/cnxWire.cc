// The protocol of connections: sections of lines of tokens (pipe.h). Any number of whole sections
// make a message.
//
//     name [argument] NL  line...  NL        NL is the token "\n"
//
// | section   | argument | lines                                        | sent by    |
// |-----------|----------|----------------------------------------------|------------|
// | VERSION   |          | "1" "2"                                      | both       |
// | STATUS    | error    |                                              | publisher  |
// | SUBSCRIBE |          | a path to mount                              | subscriber |
// | SCHEMA    | mount    | "0" path flags type default sourceRoot       | publisher  |
// |           |          | derivedRoot target choiceCount choice...     |            |
// | TUPLES    | mount    | action path generation value                 | both       |
// | PUBLISH   |          |                                              | publisher  |
// | END       |          | a path to unmount                            | subscriber |
//
// Numbers are decimal, generations hexadecimal. In SCHEMA and TUPLES a path is relative to the
// mount, and two tokens: how many characters it shares with the one before it, and the rest.
//
// A section that doesn't come apart into its tokens closes the connection. Tokens that make no
// sense only fail their section.
#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <unordered_set>

#include "lib/log/log.h"
#include "lib/vmdb/cnxInt.h"

namespace {

constexpr std::string_view kEndOfLine = "\n";
constexpr uint32_t kProtocol[] = {1, 2};

// Limits on the length of a single token, passed to ReadStr. The 10 digits of the largest 32-bit
// number fit well into kMaxNumber.
constexpr size_t kMaxName = 63;
constexpr size_t kMaxNumber = 15;
constexpr size_t kMaxLongNumber = 63;
constexpr size_t kMaxText = 255;
constexpr size_t kMaxSharedPrefix = 256;
constexpr size_t kAnyLength = SIZE_MAX;

// A client mounts a handful. Looking through all of them must stay cheap.
constexpr size_t kMaxMounts = 1000;

// A client sends far fewer lines at once than there are nodes. A section is handled in one go, and
// the machine waits meanwhile.
constexpr size_t kMaxLinesOfClient = 50'000;

// Keeps the low 56 bits, on sending and on receiving alike. A generation of 0x0100000000000005
// travels as 5.
constexpr uint64_t kGenerationMask = (uint64_t{1} << 56) - 1;

// RecvNamed looks up the name here, and tests the section's bit against what is accepted at the
// moment.
constexpr struct {
    VmdbSection section;
    std::string_view name;
} kSections[] = {
    {VMDB_SECTION_PUBLISH, "PUBLISH"}, {VMDB_SECTION_SUBSCRIBE, "SUBSCRIBE"},
    {VMDB_SECTION_SCHEMA, "SCHEMA"},   {VMDB_SECTION_TUPLES, "TUPLES"},
    {VMDB_SECTION_STATUS, "STATUS"},   {VMDB_SECTION_END, "END"},
    {VMDB_SECTION_VERSION, "VERSION"},
};

// ---- Commands --------------------------------------------------------------------------------
//
// The names of a peer's command elements begin with its connection's prefix here, and without it on
// the wire. So no peer sees or reaches the commands of another.

VmdbError AddPrefixes(const VmdbCnx* cnx, std::string* path) {
    // With a prefix of "7_", "/x/##1/" becomes "/x/##7_1/". The search goes on behind the inserted
    // prefix. The length is tested at the end because insertions add to it, so the path is changed
    // even when this fails.
    for (size_t at = 0; (at = path->find("/##", at)) != path->npos; at += cnx->prefix.size()) {
        at += 3;
        path->insert(at, cnx->prefix);
    }
    return path->size() <= kVmdbMaxPathLength ? VMDB_SUCCESS : VMDB_BAD_PATH;
}

// False when the path belongs to somebody else's command.
bool RemovePrefixes(const VmdbCnx* cnx, std::string* path) {
    // Undoes AddPrefixes: with "7_", "/x/##7_1/" becomes "/x/##1/", and "/x/##8_1/" gives false.
    // The path may be partly stripped by then, so it is of no use after a false.
    for (size_t at = 0; (at = path->find("/##", at)) != path->npos;) {
        at += 3;
        if (path->compare(at, cnx->prefix.size(), cnx->prefix) != 0) {
            return false;
        }
        path->erase(at, cnx->prefix.size());
    }
    return true;
}

// ---- Sending ---------------------------------------------------------------------------------

// Remembers the first failure.
class Writer {
  public:
    // Writes the heading line. A connection without a pipe makes the section fail with
    // VMDB_PIPE_BROKEN, which End returns.
    Writer(VmdbCnx* cnx, const char* section, std::optional<std::string_view> argument = {})
        : pipe_(cnx->pipe) {
        Token(section);
        if (argument) {
            Token(*argument);
        }
        Token(kEndOfLine);
    }

    void Token(std::string_view text) {
        // After a failure nothing more is written, so no later token can land in the place of a
        // lost one. Callers need to look only at the result of End.
        if (result_ >= 0) {
            result_ = pipe_ != nullptr ? pipe_->WriteStr(text) : VMDB_PIPE_BROKEN;
        }
    }
    void Number(int64_t number) { Token(std::to_string(number)); }
    // Sends what differs from the path before it. After "val/a/b", the path "val/a/c" shares the 6
    // characters "val/a/" and goes out as "6" "c". The first path of a section shares nothing.
    // PathReader keeps the same memory, so each call here needs one Read there.
    void Path(std::string_view path, std::string_view mount) {
        const std::string relative = path.starts_with(mount)
                                         ? std::string(path.substr(mount.size()))
                                         : VmdbUtil_RelPath(path, mount).value_or("");
        const size_t shared = std::ranges::mismatch(relative, previous_).in1 - relative.begin();
        Number(static_cast<int64_t>(shared));
        Token(std::string_view(relative).substr(shared));
        previous_ = relative;
    }
    void EndLine() { Token(kEndOfLine); }
    // The empty line ends the section. Without it the peer would take the next heading for another
    // line.
    VmdbError End() {
        EndLine();
        return result_;
    }

  private:
    const std::shared_ptr<VmdbPipe2OnPipe> pipe_;
    std::string previous_;
    VmdbError result_ = VMDB_SUCCESS;
};

// The mount as the names of its tuples on the wire begin.
std::string BaseOf(const VmdbCnx* cnx, const VmdbMount& mount) {
    std::string base = mount.local;
    // The tuples' names lose their prefixes on a publisher, so the mount must lose them too.
    // Otherwise Writer::Path wouldn't find it at their beginning.
    if (cnx->IsPublisher()) {
        RemovePrefixes(cnx, &base);
    }
    return base;
}

void WriteTuple(Writer* writer, std::string_view mount, VmdbAction action, std::string_view path,
                uint64_t generation, std::string_view value) {
    writer->Number(static_cast<int>(action));
    writer->Path(path, mount);
    writer->Token(VmdbUtil_FormatIndex(generation & kGenerationMask));
    // An unset node has an empty token for its value, so that a line has the same number of tokens
    // for each action.
    writer->Token(action == VmdbAction::Unset ? "" : value);
    writer->EndLine();
}

// A mount may hold thousands of nodes that the policy withholds from the peer. The log gets the
// first one of each connection.
bool MayRead(VmdbCnx* cnx, std::string_view path) {
    const VmdbDenial denial = cnx->reportedDenial ? VmdbDenial::Silent : VmdbDenial::Reported;
    // Asks about `context`, the peer's rights, and not about `trusted`.
    const bool allowed = VmdbCtxCheckAccess(cnx->context.get(), path, VmdbAction::Get, denial) >= 0;
    cnx->reportedDenial |= !allowed;
    return allowed;
}

// The path as the peer knows it. None when it may not know it at all.
std::optional<std::string> PathForPeer(VmdbCnx* cnx, std::string_view path) {
    std::string result(path);
    const VmdbSchemaNode* node = VmdbDbLookupSchema(cnx->db, path);
    // A publisher strips prefixes before it asks the policy, so the commands of others drop out
    // without a reported denial. The policy is asked about the path as it stands here, with its
    // prefix. A subscriber tests only that the node is declared and readable for peers.
    if (node == nullptr || (node->flags & VMDB_PEER_READ) == 0 ||
        (cnx->IsPublisher() && (!RemovePrefixes(cnx, &result) || !MayRead(cnx, path)))) {
        return std::nullopt;
    }
    return result;
}

VmdbError SendStatus(VmdbCnx* cnx, VmdbError status) {
    return Writer(cnx, "STATUS", std::to_string(status)).End();
}

// The declarations at and below `path`, which lies in the mount.
VmdbError SendSchema(VmdbCnx* cnx, const VmdbMount& mount, std::string_view path) {
    const VmdbLockScope locked(cnx->db);
    Writer writer(cnx, "SCHEMA", mount.remote);
    // The names stay relative to the mount even when `path` lies deeper, because the peer joins
    // them to its own mount.
    const std::string base = VmdbUtil_SchemaPath(mount.local);
    for (const auto& [key, node] : VmdbSubtree(cnx->db->schema, path)) {
        const VmdbSchemaInfo info = node.Info();
        // ForEachLine takes the first token of a line for itself, and RecvSchema ignores it. It
        // also keeps a line from looking like the empty one that ends the section.
        writer.Token("0");
        writer.Path(key, base);
        writer.Number(info.flags);
        writer.Number(static_cast<int>(info.type));
        // No default goes out as an empty token, which ReadSchemaLine turns back into no default.
        writer.Token(info.defaultValue.value_or(""));
        writer.Token(info.sourceRoot);
        writer.Token(info.derivedRoot);
        writer.Token(info.xrefTarget);
        // The count tells the reader how many of the following tokens are choices.
        writer.Number(std::ssize(info.choices));
        for (const std::string& choice : info.choices) {
            writer.Token(choice);
        }
        writer.EndLine();
    }
    return writer.End();
}

VmdbError SendAllTuples(VmdbCnx* cnx, const VmdbMount& mount) {
    const VmdbLockScope locked(cnx->db);
    Writer writer(cnx, "TUPLES", mount.remote);
    const std::string base = BaseOf(cnx, mount);
    for (const auto& [path, tuple] : VmdbSubtree(cnx->db->tuples, mount.local)) {
        if (const auto name = PathForPeer(cnx, path)) {
            // Nodes without a value are sent too, as Unset with their generation. The subscriber
            // needs it, since CommitLater numbers its changes from the generation it knows.
            WriteTuple(&writer, base, tuple.isSet ? VmdbAction::Set : VmdbAction::Unset, *name,
                       tuple.generation, tuple.value.Text());
        }
    }
    return writer.End();
}

void PublishCb(void* data, std::span<const VmdbUpdate> updates) {
    // `data` points at an element of `cnx->mounts`, as registered in Mount. So that container must
    // not move its elements while the registration lasts.
    const VmdbMount& mount = *static_cast<const VmdbMount*>(data);
    VmdbCnx* const cnx = mount.connection;
    if (cnx->pipe == nullptr) {
        return;
    }
    if (const VmdbError result = VmdbCnxSendTuples(cnx, mount, updates); result < 0) {
        VmdbCnxDisconnect(cnx, result);
    }
}

// ---- Receiving -------------------------------------------------------------------------------

// The whole text as a number without a sign.
template <typename Number>
std::optional<Number> ParseNumber(const std::string& text, int base = 10) {
    // Takes "12", but neither "", "12x", " 5" nor, for the unsigned types used here, "-1". A
    // number too large for the type gives none as well, such as "4294967296" for 32 bits.
    Number number;
    const char* const end = text.data() + text.size();
    const auto [rest, error] = std::from_chars(text.data(), end, number, base);
    return error == std::errc() && rest == end ? std::optional(number) : std::nullopt;
}

// Passes over whatever is left of a line, so extra tokens at its end do no harm unless one of them
// is empty.
VmdbError SkipLine(VmdbCnx* cnx) {
    std::string token;
    do {
        VMDB_TRY(cnx->pipe->ReadStr(&token, kAnyLength));
        if (token.empty()) {
            return VMDB_PIPE_BAD_TOKEN;
        }
    } while (token != kEndOfLine);
    return VMDB_SUCCESS;
}

// For sections without lines: RecvNamed has read the heading, and just the empty line may follow.
// Unlike SkipLine it tolerates nothing else.
VmdbError ExpectEndOfLine(VmdbCnx* cnx) {
    std::string token;
    VMDB_TRY(cnx->pipe->ReadStr(&token, kMaxName));
    return token == kEndOfLine ? VMDB_SUCCESS : VMDB_PIPE_BAD_TOKEN;
}

// Reads the lines of a section up to the empty one. `readLine` gets a line's first token.
template <typename ReadLine>
VmdbError ForEachLine(VmdbCnx* cnx, size_t maxLength, ReadLine readLine) {
    std::string first;
    for (size_t count = 0;; count++) {
        // `maxLength` holds for the first token only. `readLine` must leave the end of the line
        // unread, as SkipLine consumes it, and a failure from it breaks off the section.
        VMDB_TRY(cnx->pipe->ReadStr(&first, maxLength));
        if (first == kEndOfLine) {
            return VMDB_SUCCESS;
        }
        // Only what a client sends is limited. Its 50'000th line is still read, and one more fails
        // the section.
        if (cnx->IsPublisher() && count == kMaxLinesOfClient) {
            return VMDB_NO_MEMORY;
        }
        VMDB_TRY(readLine(first));
        VMDB_TRY(SkipLine(cnx));
    }
}

// Keeps the first thing that is wrong with a section, while the rest of it is read.
struct Verdict {
    // Passing a success changes nothing, so callers can hand over the result of a check as it is.
    void Refuse(VmdbError error) { result = result < 0 ? result : error; }
    VmdbError result = VMDB_SUCCESS;
};

// Reads a path in its two tokens and joins it to `base`.
class PathReader {
  public:
    PathReader(VmdbCnx* cnx, std::string_view base) : cnx_(cnx), base_(base) {}

    // Returns a failure only when the tokens can't be read. A path that makes no sense goes to the
    // verdict and leaves `path` empty, so that the reading stays in step.
    VmdbError Read(std::string* path, Verdict* verdict) {
        std::string token;
        std::string rest;
        path->clear();
        VMDB_TRY(cnx_->pipe->ReadStr(&token, kMaxNumber));
        const auto shared = ParseNumber<uint32_t>(token);
        // A token that is no number gives an empty optional, which compares as less than the
        // limit. So it passes here, the second token is still read, and the refusal follows below.
        if (shared > kMaxSharedPrefix) {
            return VMDB_BUFFER_TOO_SMALL;
        }
        // Shared part and rest together stay within 255 characters: with 6 shared, the rest may
        // have 249. With 255 or more shared, it must be empty.
        VMDB_TRY(cnx_->pipe->ReadStr(&rest, kMaxText - std::min<size_t>(shared.value_or(0), 255)));
        if (!shared || *shared > previous_.size()) {
            verdict->Refuse(VMDB_PIPE_BAD_TOKEN);
            return VMDB_SUCCESS;
        }
        // After "val/a/b", the tokens "6" "c" cut the memory to "val/a/" and make it "val/a/c".
        // Sharing more than there is was refused above, since resize would fill up with null
        // characters.
        previous_.resize(*shared);
        previous_ += rest;
        const auto whole = VmdbUtil_JoinPath(base_, previous_);
        // The memory keeps even a path that is refused here, as the next line builds on it.
        // Whether the path lies below the base isn't tested here; on a subscriber RecvSchema and
        // KeepOwn do that.
        if (previous_.size() > kVmdbMaxPathLength || !whole || !whole->starts_with('/')) {
            verdict->Refuse(VMDB_BAD_PATH);
            return VMDB_SUCCESS;
        }
        *path = *whole;
        return VMDB_SUCCESS;
    }

  private:
    VmdbCnx* const cnx_;
    const std::string base_;
    std::string previous_;
};

const VmdbMount* FindByRemote(const VmdbCnx* cnx, std::string_view remote) {
    for (const VmdbMount& mount : cnx->mounts) {
        if (VmdbUtil_SamePath(mount.remote, remote)) {
            return &mount;
        }
    }
    return nullptr;
}

VmdbError RecvVersion(VmdbCnx* cnx) {
    bool numbersMatch = true;
    bool areNumbers = true;
    // Reads both numbers before judging either, so that the section is consumed to its end.
    for (const uint32_t expected : kProtocol) {
        std::string token;
        VMDB_TRY(cnx->pipe->ReadStr(&token, kMaxNumber));
        const auto number = ParseNumber<uint32_t>(token);
        areNumbers &= number.has_value();
        numbersMatch &= number == expected;
    }
    // The first call finishes the line of numbers, the second takes the empty line.
    VMDB_TRY(SkipLine(cnx));
    VMDB_TRY(SkipLine(cnx));
    // A subscriber accepts any numbers, because the publisher judges and sends its verdict as
    // STATUS. The publisher does so even when it refuses, so the peer learns the reason before the
    // section fails.
    if (!cnx->IsPublisher()) {
        return areNumbers ? VMDB_SUCCESS : VMDB_PIPE_BAD_VERSION;
    }
    const VmdbError status = numbersMatch ? VMDB_SUCCESS : VMDB_PIPE_BAD_VERSION;
    VMDB_TRY(VmdbCnxSendVersion(cnx));
    VMDB_TRY(SendStatus(cnx, status));
    return status;
}

// Adds the mounts that are new. Each is told of every change from now on.
VmdbError Mount(VmdbCnx* cnx, const std::vector<std::string>& paths,
                std::vector<const VmdbMount*>* added) {
    const VmdbLockScope locked(cnx->db);
    for (const std::string& path : paths) {
        std::string local = VmdbUtil_JoinPath("/", path).value_or("");
        // From here on `local` carries the prefixes, while `path` stays as the peer wrote it. It
        // becomes the mount's remote path, which heads the sections sent to the peer.
        if (local.empty() || !VmdbUtil_IsConcretePath(local) || AddPrefixes(cnx, &local) < 0) {
            return VMDB_BAD_PATH;
        }
        if (VmdbDbLookupSchema(cnx->db, local) == nullptr) {
            return VMDB_NO_SCHEMA;
        }
        // A path that is mounted already, or stands twice in the section, gets no second
        // registration. It isn't in `added` either, so its contents aren't sent again.
        if (std::ranges::count(cnx->mounts, local, &VmdbMount::local) == 0) {
            if (cnx->mounts.size() == kMaxMounts) {
                return VMDB_NO_MEMORY;
            }
            VmdbMount* const mount = &cnx->mounts.emplace_back(VmdbMount{cnx, local, path});
            // Noted before the registration, so that the caller also removes a mount whose
            // registration failed.
            added->push_back(mount);
            VMDB_TRY(VmdbCtxAddRegistration(cnx->context.get(), local,
                                            VMDB_CB_SUBTREE | VMDB_CB_UPDATES | VMDB_CB_HOLDABLE,
                                            PublishCb, mount));
        }
    }
    return VMDB_SUCCESS;
}

VmdbError RecvSubscribe(VmdbCnx* cnx) {
    std::vector<std::string> paths;
    // All lines are read before the first mount, so a refusal leaves the pipe at the start of the
    // next section.
    VMDB_TRY(ForEachLine(cnx, kMaxText, [&](const std::string& path) {
        paths.push_back(path);
        return VMDB_SUCCESS;
    }));
    std::vector<const VmdbMount*> added;
    if (const VmdbError result = Mount(cnx, paths, &added); result < 0) {
        Warning("%s failed: (%d) %s\n", "VmdbCnxRecvSubscribe", result, Vmdb_GetErrorText(result));
        std::set<std::string> dropped;
        for (const VmdbMount* mount : added) {
            dropped.insert(mount->local);
        }
        // One bad path undoes the whole section, but mounts from earlier sections stay. The peer
        // gets the error as STATUS and the connection goes on, as only a failure to send is
        // returned.
        VmdbCnxRemoveMounts(cnx, dropped, VmdbLocalData::Kept);
        return SendStatus(cnx, result);
    }
    const VmdbLockScope locked(cnx->db);  // a value's declaration always goes before it
    for (const VmdbMount* mount : added) {
        VMDB_TRY(SendSchema(cnx, *mount, VmdbUtil_SchemaPath(mount->local)));
    }
    for (const VmdbMount* mount : added) {
        VMDB_TRY(SendAllTuples(cnx, *mount));
    }
    VmdbCnxUpdateMountStateVal(cnx);
    // Tells the peer that its SUBSCRIBE has succeeded, even when no mount was new.
    return Writer(cnx, "PUBLISH").End();
}

VmdbError ReadSchemaLine(VmdbCnx* cnx, PathReader* paths, std::string* path, VmdbSchemaInfo* info,
                         Verdict* verdict) {
    // Generic because the flags, the type and the count have different types. A bad number counts
    // as 0 and is only noted, so the tokens after it are still read in their places.
    const auto readNumber = [&](auto* number) {
        std::string token;
        VMDB_TRY(cnx->pipe->ReadStr(&token, kMaxLongNumber));
        const auto parsed = ParseNumber<uint32_t>(token);
        if (!parsed) {
            verdict->Refuse(VMDB_PIPE_BAD_TOKEN);
        }
        *number = static_cast<std::remove_pointer_t<decltype(number)>>(parsed.value_or(0));
        return VMDB_SUCCESS;
    };
    // The order of the reads must match the order in which SendSchema writes.
    VMDB_TRY(paths->Read(path, verdict));
    VMDB_TRY(readNumber(&info->flags));
    VMDB_TRY(readNumber(&info->type));
    VMDB_TRY(cnx->pipe->ReadStr(&info->defaultValue.emplace(), kAnyLength));
    if (info->defaultValue->empty()) {
        info->defaultValue.reset();
    }
    for (std::string* text : {&info->sourceRoot, &info->derivedRoot, &info->xrefTarget}) {
        VMDB_TRY(cnx->pipe->ReadStr(text, kMaxText));
    }
    uint32_t choices;
    VMDB_TRY(readNumber(&choices));
    // After a bad count there are no choices to read here, and SkipLine passes over those on the
    // line.
    for (; choices > 0; choices--) {
        VMDB_TRY(cnx->pipe->ReadStr(&info->choices.emplace_back(), kAnyLength));
    }
    return VMDB_SUCCESS;
}

VmdbError RecvSchema(VmdbCnx* cnx, const std::string& remote) {
    // A publisher takes no declarations from its peers. There, as with an unknown mount, the
    // section fails before its lines are read.
    const VmdbMount* const mount = cnx->IsPublisher() ? nullptr : FindByRemote(cnx, remote);
    if (mount == nullptr) {
        return VMDB_BAD_PATH;
    }
    Verdict verdict;
    const std::string base = VmdbUtil_SchemaPath(mount->local);
    PathReader paths(cnx, base);
    VMDB_TRY(ForEachLine(cnx, kMaxNumber, [&](const std::string&) {
        std::string path;
        VmdbSchemaInfo info;
        VMDB_TRY(ReadSchemaLine(cnx, &paths, &path, &info, &verdict));
        // After the first refusal the remaining lines are read but not applied. Declarations from
        // the lines before it stay.
        if (verdict.result < 0) {
            return VMDB_SUCCESS;
        }
        VmdbError result = path.starts_with(base) ? VMDB_SUCCESS : VMDB_BAD_PATH;
        // With this option the database keeps its own declarations and only compares. One that it
        // lacks isn't an error, and KeepOwn later drops the values that belong to it.
        if (result >= 0 && (cnx->options & VMDB_CNX_KEEP_SCHEMA)) {
            result = VmdbDb_CheckSchema(cnx->db, path, info);
            result = result == VMDB_NO_SCHEMA ? VMDB_SUCCESS : result;
        } else if (result >= 0) {
            result = VmdbAddSchema(cnx->db, path, info);
        }
        if (result < 0) {
            Warning("%s failed for '%s': (%d) %s\n", "VmdbCnxRecvSchema", path.c_str(), result,
                    Vmdb_GetErrorText(result));
            verdict.Refuse(result);
        }
        return VMDB_SUCCESS;
    }));
    return verdict.result;
}

VmdbError ReadTuple(VmdbCnx* cnx, const std::string& action, PathReader* paths, VmdbUpdate* update,
                    Verdict* verdict) {
    const auto number = ParseNumber<uint32_t>(action);
    // Actions are the numbers from 0 to that of Unset. The line is read on after a bad one, and
    // the verdict keeps RecvTuples from committing.
    if (!number || *number > static_cast<uint32_t>(VmdbAction::Unset)) {
        verdict->Refuse(VMDB_PIPE_BAD_TOKEN);
    }
    update->action = static_cast<VmdbAction>(number.value_or(0));
    VMDB_TRY(paths->Read(&update->path, verdict));
    std::string generation;
    VMDB_TRY(cnx->pipe->ReadStr(&generation, kMaxLongNumber));
    const auto parsed = ParseNumber<uint64_t>(generation, 16);
    if (!parsed) {
        verdict->Refuse(VMDB_PIPE_BAD_TOKEN);
    }
    update->seq = parsed.value_or(0) & kGenerationMask;
    std::string value;
    VMDB_TRY(cnx->pipe->ReadStr(&value, kAnyLength));
    // An empty token leaves the update without a value, which is how WriteTuple sends an Unset.
    if (!value.empty()) {
        update->value = std::move(value);
    }
    // The prefixes are added on arrival, so everything after this sees the peer's commands under
    // their local names.
    if (!VmdbUtil_IsConcretePath(update->path) ||
        (cnx->IsPublisher() && AddPrefixes(cnx, &update->path) < 0)) {
        verdict->Refuse(VMDB_BAD_PATH);
    }
    return VMDB_SUCCESS;
}

// A transaction changes each node once. Repetitions could make its checks take forever.
bool HasRepetitions(const std::vector<VmdbUpdate>& updates) {
    // The set holds views into the updates' paths, so the vector mustn't change meanwhile. The
    // search ends at the first repetition.
    std::unordered_set<std::string_view> paths;
    return !std::ranges::all_of(
        updates, [&](const VmdbUpdate& update) { return paths.insert(update.path).second; });
}

// Sorts the unsetting of plain nodes first, then that of elements, then everything else. Set "/a",
// unset "/l/#1/" and unset "/l/#1/x" become unset x, unset #1, set a. The sort is stable, so the
// order within a stage stays as sent.
int StageOf(const VmdbUpdate& update) {
    return update.action != VmdbAction::Unset ? 2 : VmdbUtil_IsElementPath(update.path) ? 1 : 0;
}

// On a subscriber: only below the mount, and with the option only what is declared.
VmdbError KeepOwn(const VmdbCnx* cnx, const VmdbMount& mount, std::vector<VmdbUpdate>* updates) {
    const VmdbLockScope locked(cnx->db);
    // Undeclared nodes are dropped before the test below, so they can't fail the section. A path
    // outside the mount that remains refuses all of it.
    if (cnx->options & VMDB_CNX_KEEP_SCHEMA) {
        std::erase_if(*updates, [&](const VmdbUpdate& update) {
            return VmdbDbLookupSchema(cnx->db, update.path) == nullptr;
        });
    }
    return std::ranges::all_of(
               *updates,
               [&](const VmdbUpdate& update) { return update.path.starts_with(mount.local); })
               ? VMDB_SUCCESS
               : VMDB_BAD_PATH;
}

VmdbError RecvTuples(VmdbCnx* cnx, const std::string& argument) {
    // A publisher needs no mount for the tuples it gets: it joins their names to the argument and
    // lets the commit decide.
    const VmdbMount* const mount = cnx->IsPublisher() ? nullptr : FindByRemote(cnx, argument);
    const bool isKnown = cnx->IsPublisher() || mount != nullptr;
    if (!isKnown) {
        Log("%s got invalid remote path %s\n", "VmdbCnxRecvTuples", argument.c_str());
    }
    Verdict verdict;
    std::vector<VmdbUpdate> updates;
    PathReader paths(
        cnx, mount != nullptr ? mount->local : VmdbUtil_JoinPath("/", argument).value_or(""));
    VMDB_TRY(ForEachLine(cnx, kMaxNumber, [&](const std::string& action) {
        return ReadTuple(cnx, action, &paths, &updates.emplace_back(), &verdict);
    }));
    // The lines have been read and are dropped without an error. Unmount removes mounts right
    // after sending END, so tuples for them may still be on their way.
    if (!isKnown) {
        return VMDB_SUCCESS;
    }
    if (mount != nullptr) {
        verdict.Refuse(KeepOwn(cnx, *mount, &updates));
    } else if (HasRepetitions(updates)) {
        verdict.Refuse(VMDB_PIPE_BAD_TOKEN);
    }
    std::ranges::stable_sort(updates, {}, StageOf);
    VmdbError result = verdict.result;
    if (result >= 0) {
        result = VmdbDbCommitUpdates(cnx->context.get(), updates,
                                     cnx->IsPublisher() ? VmdbOrigin::Peer : VmdbOrigin::Publisher);
    }
    if (result < 0) {
        Warning("%s failed: (%d) %s\n", "VmdbCnxRecvTuples", result, Vmdb_GetErrorText(result));
    }
    // The publisher answers whatever came out, so a refused commit reaches the peer as STATUS and
    // doesn't fail the section. A subscriber sends no answer; there failures other than missing
    // permission fail the section.
    if (cnx->IsPublisher()) {
        return SendStatus(cnx, result);
    }
    return result == VMDB_NO_PERMISSION ? VMDB_SUCCESS : result;
}

VmdbError RecvEnd(VmdbCnx* cnx) {
    std::set<std::string> local;
    VMDB_TRY(ForEachLine(cnx, kVmdbMaxPathLength, [&](const std::string& path) {
        std::string whole = VmdbUtil_JoinPath("/", path).value_or("");
        // On a publisher, a path that gets too long with its prefixes is left out.
        if (!cnx->IsPublisher() || AddPrefixes(cnx, &whole) >= 0) {
            local.insert(whole);
        }
        return VMDB_SUCCESS;
    }));
    VmdbCnxRemoveMounts(cnx, local, VmdbLocalData::Unset);
    VmdbCnxUpdateMountStateVal(cnx);
    // END gets no STATUS. The peer would take one for the answer to whatever it asked next, such
    // as the SUBSCRIBE that may follow directly.
    return VMDB_SUCCESS;
}

VmdbError Dispatch(VmdbCnx* cnx, VmdbSection section, const std::string& argument) {
    switch (section) {
        case VMDB_SECTION_VERSION:
            return RecvVersion(cnx);
        case VMDB_SECTION_SUBSCRIBE:
            return RecvSubscribe(cnx);
        case VMDB_SECTION_SCHEMA:
            return RecvSchema(cnx, argument);
        case VMDB_SECTION_TUPLES:
            return RecvTuples(cnx, argument);
        case VMDB_SECTION_END:
            return RecvEnd(cnx);
        case VMDB_SECTION_STATUS:
            // The section is read to its end before any callback runs, since a callback may send,
            // receive or disconnect.
            VMDB_TRY(ExpectEndOfLine(cnx));
            return VmdbCnxRecvStatus(cnx, static_cast<VmdbError>(atoi(argument.c_str())));
        case VMDB_SECTION_PUBLISH:
            VMDB_TRY(ExpectEndOfLine(cnx));
            // PUBLISH is the good answer to SUBSCRIBE; a refusal comes as STATUS. When nobody
            // waits for it, it is ignored.
            if (cnx->subscribeDone) {
                std::exchange(cnx->subscribeDone, nullptr)(VMDB_SUCCESS);
            }
            return VMDB_SUCCESS;
    }
    return VMDB_PIPE_BAD_TOKEN;
}

VmdbError RecvNamed(VmdbCnx* cnx, uint32_t accepted, std::string* name) {
    std::string argument;
    VMDB_TRY(cnx->pipe->ReadStr(name, kMaxName));
    VMDB_TRY(cnx->pipe->ReadStr(&argument, kMaxText));
    // Without an argument this token is the end of the heading already. Skipping a line then would
    // swallow the first line of the section.
    if (argument == kEndOfLine) {
        argument.clear();
    } else {
        VMDB_TRY(SkipLine(cnx));
    }
    for (const auto& row : kSections) {
        // A known section at the wrong time is refused just like an unknown name.
        if (row.name == *name && (row.section & accepted) != 0) {
            return Dispatch(cnx, row.section, argument);
        }
    }
    return VMDB_PIPE_BAD_TOKEN;
}

}  // namespace

VmdbError VmdbCnxRecvSection(VmdbCnx* cnx, uint32_t accepted) {
    std::string name;
    const VmdbError result = RecvNamed(cnx, accepted, &name);
    if (result < 0) {
        Log("%s failed: %s (%d) %s\n", "VmdbCnxRecvSection", name.c_str(), result,
            Vmdb_GetErrorText(result));
    }
    return result;
}

VmdbError VmdbCnxSendVersion(VmdbCnx* cnx) {
    Writer writer(cnx, "VERSION");
    for (const uint32_t number : kProtocol) {
        writer.Number(number);
    }
    writer.EndLine();
    return writer.End();
}

VmdbError VmdbCnxSendPaths(VmdbCnx* cnx, const char* section,
                           const std::vector<std::string>& paths) {
    Writer writer(cnx, section);
    // These paths are written whole, not shortened against the one before them as in SCHEMA and
    // TUPLES.
    for (const std::string& path : paths) {
        writer.Token(path);
        writer.EndLine();
    }
    return writer.End();
}

VmdbError VmdbCnxSendTuples(VmdbCnx* cnx, const VmdbMount& mount,
                            std::span<const VmdbUpdate> updates) {
    const VmdbLockScope locked(cnx->db);
    std::vector<std::pair<std::string, const VmdbUpdate*>> sent;
    // The names are settled before anything is written, as the result decides whether there is a
    // section at all. The pointers into `updates` hold for this call only.
    for (const VmdbUpdate& update : updates) {
        if (update.action == VmdbAction::Unset && VmdbUtil_IsCmdElementPath(update.path)) {
            continue;
        }
        if (auto name = PathForPeer(cnx, update.path)) {
            sent.emplace_back(*std::move(name), &update);
        }
    }
    // A publisher has nothing to say when the peer may see none of the changes. A subscriber sends
    // even an empty section, because its commit waits for the STATUS.
    if (cnx->IsPublisher() && sent.empty()) {
        return VMDB_SUCCESS;
    }
    // New declarations go ahead in sections of their own, so they must be written before this
    // heading.
    VMDB_TRY(VmdbCnxSendNewSchemas(cnx));
    Writer writer(cnx, "TUPLES", mount.remote);
    const std::string base = BaseOf(cnx, mount);
    for (const auto& [name, update] : sent) {
        WriteTuple(&writer, base, update->action, name, update->seq, update->value.value_or(""));
    }
    return writer.End();
}

void VmdbCnxNoteSchema(VmdbDb* db, std::string_view path) {
    // Only notes the path for the publishers' connections with a mount around it.
    // VmdbCnxSendNewSchemas writes it, at the latest before the next tuples.
    for (const auto& [key, cnx] : db->connections) {
        const bool isMounted = std::ranges::any_of(cnx->mounts, [&](const VmdbMount& mount) {
            return path.starts_with(VmdbUtil_SchemaPath(mount.local));
        });
        if (!cnx->IsPublisher() || !isMounted) {
            continue;
        }
        // Parents come first, and bring along what is declared below them.
        auto at = cnx->newSchemas.upper_bound(std::string(path));
        // The entry before the upper bound is the greatest one not behind `path`. With "/a/"
        // noted, "/a/b/" finds it there and isn't added, because SendSchema sends the whole
        // subtree.
        if (at == cnx->newSchemas.begin() || !path.starts_with(*--at)) {
            cnx->newSchemas.emplace(path);
            VmdbDbWakeCtx(cnx->context.get());
        }
    }
}

VmdbError VmdbCnxSendNewSchemas(VmdbCnx* cnx) {
    const VmdbLockScope locked(cnx->db);
    // Empties the set before sending, so that a path isn't sent twice. On a subscriber it is empty
    // anyway, as VmdbCnxNoteSchema passes over those connections.
    for (const std::string& path : std::exchange(cnx->newSchemas, {})) {
        for (const VmdbMount& mount : cnx->mounts) {
            // A path goes out once for each mount around it, with names relative to that mount.
            if (path.starts_with(VmdbUtil_SchemaPath(mount.local))) {
                VMDB_TRY(SendSchema(cnx, mount, path));
            }
        }
    }
    return VMDB_SUCCESS;
}
