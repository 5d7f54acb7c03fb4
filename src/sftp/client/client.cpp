/*
 * Turns file operations into SFTP packets, sends them over a shared Exchange and reads the replies
 * as typed answers. The plain methods wait for the answer, while the begin_ ones return a callable
 * that waits when it is called, which lets a caller have many requests in flight. Where a
 * PathGuard is set, it handles the path first, and either gives back the path to send or does the
 * opening itself. Clients derived from one another have guards of their own but one Exchange, so a
 * time-out or a close() through one of them holds for all. start() comes first, because the
 * version must be settled before other requests.
 */
#include "sftp/client/client.h"

#include "sftp/client/exchange.h"
#include "sftp/client/path_guard.h"

namespace velith::sftp {

namespace {

constexpr std::string_view limits_extension = "limits@openssh.com";
constexpr std::string_view posix_rename_extension = "posix-rename@openssh.com";
// Several READDIRs in flight spare a large folder one round trip per reply.
constexpr std::size_t readdirs_under_way = 16;

namespace open_flag {
constexpr std::uint32_t read = 1, write = 2, append = 4, create = 8, truncate = 16, exclusive = 32;
}

// Gives the bits for OPEN: create_or_truncate is 2 | 8 | 16 = 26, create_new is 2 | 8 | 32 = 42.
std::uint32_t open_flags(OpenMode mode) {
    using namespace open_flag;
    switch (mode) {
    case OpenMode::read: return read;
    case OpenMode::write: return write;
    case OpenMode::create_new: return write | create | exclusive;
    case OpenMode::create_or_truncate: return write | create | truncate;
    case OpenMode::create_or_append: return write | create | append;
    }
    // Reaching this is undefined behaviour, so a new OpenMode needs a case above.
    std::unreachable();
}

// The list is a run of name and version pairs. The reader is taken by value, so that start() can
// search the same list twice from its beginning. Another version than "1" counts as not announced.
bool announces(wire::Reader extensions, std::string_view wanted) {
    while (!extensions.rest().empty() && !extensions.failed()) {
        const auto name = extensions.text();
        const auto version = extensions.text();
        if (name == wanted && version == "1")
            return true;
    }
    return false;
}

// Settles how many bytes one read or write may carry. Replies must hold at least three numbers;
// anything after them isn't looked at. An error here also fails start().
Answer<PieceLimits> ask_for_limits(Exchange& exchange, const std::stop_token& stop) {
    const auto reply = TRY(exchange.call(make_packet(PacketType::extended, limits_extension), stop));
    auto fields = TRY(reply.fields_of(PacketType::extended_reply));
    const auto packet = fields.number<std::uint64_t>();
    const auto read = fields.number<std::uint64_t>();
    const auto write = fields.number<std::uint64_t>();
    if (fields.failed())
        return Fail(senseless_answer());

    // Head, handle, offset and length go into the packet too. A limit of 0 is one that the server doesn't
    // name.
    constexpr std::uint64_t around_piece = 512;
    std::uint64_t longest = longest_packet / 4;
    // A packet limit of 262144 leaves at most 261632 for a piece. One of 512 or less, 0 included,
    // is passed over: at exactly 512 the subtraction would give pieces of 0 bytes.
    if (packet > around_piece)
        longest = std::min(longest, packet - around_piece);
    const PieceLimits usual;
    return PieceLimits{.read = std::min(longest, read > 0 ? read : usual.read),
                       .write = std::min(longest, write > 0 ? write : usual.write)};
}

// Reads the folder with overlapping READDIRs on one handle and takes their answers in the order of
// asking. The handle stays open on every way out, since closing it is the caller's part. Requests
// left in the deque at an early return are given up by their destructors.
Answer<std::vector<DirEntry>> read_entries(Exchange& exchange, const std::string& handle,
                                           const std::stop_token& stop, bool* is_cut) {
    std::vector<DirEntry> entries;
    std::deque<Exchange::Request> requests;
    bool has_ended = false;
    do {
        // The first turn sends 16 requests, and each later one replaces the request just answered,
        // until the end is seen.
        while (!has_ended && requests.size() < readdirs_under_way)
            requests.push_back(exchange.ask(make_packet(PacketType::readdir, handle), longest_packet));
        auto names = TRY(requests.front().wait(stop))->names();
        requests.pop_front();
        if (names) {
            for (auto& entry : *names)
                if (entry.name != "." && entry.name != "..")
                    entries.push_back(std::move(entry));
            // In a do-while loop this goes to the condition below, not to the top. So names that
            // arrive after the end are kept, and the loop still stops once the last request is
            // answered.
            continue;
        }
        // After the end of the list, the requests that are still in flight are waited for too: a server that
        // works on several at once may answer them with names. It may also refuse them as beyond the end.
        const auto& error = names.error();
        // What was read so far counts as success here. The flag is set but not cleared, so the
        // caller must start it at false.
        if (is_cut && error.text == listing_too_large) {
            *is_cut = true;
            return entries;
        }
        // Before the end, a refusal is a real error and fails the listing. After it, a refusal is
        // taken as one more end, unless it says that the listing is too large.
        const bool is_beyond_end = has_ended && error.is_refusal() && error.text != listing_too_large;
        if (!error.is(StatusCode::end_of_file) && !is_beyond_end)
            return Fail(error);
        has_ended = true;
    } while (!has_ended || !requests.empty());
    return entries;
}

// Makes a callable from a request that is already queued: it waits, then lets `meaning` read the
// reply. If the callable is dropped uncalled, the Request's destructor gives the request up. It
// suits replies that carry no handle, since the reply stays with the Request, which closes an
// unclaimed handle when it goes.
template <class T>
Pending<T> pending(Exchange::Request request, Answer<T> (Reply::*meaning)() const) {
    return [request = std::move(request), meaning](const std::stop_token& stop) mutable -> Answer<T> {
        return (TRY(request.wait(stop))->*meaning)();
    };
}

// The path for a request that follows no link at the path's end. A guard makes sure that no other account's
// link leads it elsewhere.
Answer<PathGuard::Place> place_of(const std::shared_ptr<PathGuard>& guard, const std::string& path,
                                  const std::stop_token& stop) {
    return guard ? guard->place_of(path, stop) : PathGuard::Place{path};
}

// Queues the request at once, yet reports a failed path only when the callable is called, so
// callers have one place to handle errors. In that case no request of this type is sent. Without a
// stop token from the caller, the guard's part can't be cancelled.
template <class T, class... Fields>
Pending<T> begin_at(const std::shared_ptr<PathGuard>& guard, Exchange& exchange,
                    Answer<T> (Reply::*meaning)() const, PacketType type, const std::string& path,
                    const Fields&... fields) {
    auto place = place_of(guard, path, {});
    if (!place)
        return [error = place.error()](const std::stop_token&) -> Answer<T> { return Fail(error); };
    // The packet must be built before the next statement moves `place` away. The callable then
    // keeps the place for as long as it may wait for the answer.
    auto request = exchange.ask(make_packet(type, place->path, fields...));
    return [place = *std::move(place), answer = pending(std::move(request), meaning)](
               const std::stop_token& stop) mutable { return answer(stop); };
}

// As begin_at(), for requests that change something. The PathChange lives as long as the callable,
// so it ends when that is destroyed, not when the answer arrives.
template <class... Fields>
Pending<void> begin_change(const std::shared_ptr<PathGuard>& guard, Exchange& exchange, PacketType type,
                           const std::string& path, const Fields&... fields) {
    return [answer = begin_at(guard, exchange, &Reply::success, type, path, fields...),
            change = PathChange(path)](const std::stop_token& stop) mutable { return answer(stop); };
}

Bytes open_folder(const std::string& at) {
    return make_packet(PacketType::opendir, at);
}

// The guard decides on the path, so it gets a function that makes the packet for whatever path it
// chooses. Flags and attributes are copied, since the function can outlive the caller's arguments.
PathGuard::Opening opening_with(std::uint32_t flags, const Attributes& attributes = {}) {
    return [=](const std::string& at) { return make_packet(PacketType::open, at, flags, attributes); };
}

// Opens only a file that exists, and empties it only once it is certain which one it is: otherwise another
// account's link could have a file made or emptied elsewhere. FSETSTAT doesn't serve to empty it, since some
// servers refuse that, or say that they did it and didn't.
Answer<std::string> open_guarded(PathGuard& guard, const std::string& path, OpenMode mode,
                                 const std::stop_token& stop) {
    // For create_or_truncate, 26 becomes 18 without the create bit, and the harmless opening is 2,
    // plain write. For create_or_append, 14 becomes 6 for both, so one opening is enough. A
    // missing file comes back as no_such_file, which open() acts on.
    const auto flags = open_flags(mode) & ~open_flag::create;
    const auto harmless = opening_with(flags & ~open_flag::truncate);
    return flags & open_flag::truncate ? guard.open_and_change(path, harmless, opening_with(flags), stop)
                                       : guard.begin_open(path, harmless)(stop);
}

} // namespace

// `timeout` applies to INIT and to the question about limits, and gives way to request_timeout
// after both. A server that doesn't announce limits gets the defaults of PieceLimits. On a failure
// the exchange has no owner left but requests in progress, and ends with them.
Answer<std::shared_ptr<SftpClient>> SftpClient::start(std::unique_ptr<Stream> stream,
                                                      const std::stop_token& stop, const Clock& clock,
                                                      std::chrono::milliseconds timeout) {
    auto exchange = std::make_shared<Exchange>(std::move(stream), clock);
    exchange->set_timeout(timeout);
    const auto version = TRY(exchange->call(make_packet(PacketType::init), stop));
    const auto extensions = TRY(version.fields_of(PacketType::version));
    PieceLimits limits;
    if (announces(extensions, limits_extension))
        limits = TRY(ask_for_limits(*exchange, stop));
    exchange->set_timeout(request_timeout);
    return std::make_shared<SftpClient>(std::move(exchange), limits,
                                        announces(extensions, posix_rename_extension));
}

SftpClient::SftpClient(std::shared_ptr<Exchange> exchange, PieceLimits limits, bool can_replace)
    : exchange_(std::move(exchange)), limits_(limits), can_replace_(can_replace) {}

void SftpClient::guard_paths(std::uint32_t person) {
    guard_ = std::make_shared<PathGuard>(exchange_, person);
}

// Sets both guards, so LSTAT is guarded too, unlike after guard_paths(). A null guard gives a
// client that sends paths as they are.
std::shared_ptr<SftpClient> SftpClient::guarded_by(std::shared_ptr<PathGuard> guard) const {
    auto client = std::make_shared<SftpClient>(exchange_, limits_, can_replace_);
    client->guard_ = client->guard_of_lstat_ = std::move(guard);
    return client;
}

std::shared_ptr<SftpClient> SftpClient::for_one_work() const {
    return guarded_by(guard_ ? guard_->for_one_work() : nullptr);
}

// Makes a fresh guard even if this client has none, and names no person to it, so the rule about
// links holds for any account.
std::shared_ptr<SftpClient> SftpClient::for_deletion() const {
    return guarded_by(std::make_shared<PathGuard>(exchange_, std::nullopt)->for_one_work());
}

void SftpClient::set_last_heard(
    std::function<std::optional<std::chrono::steady_clock::time_point>()> last_heard) {
    exchange_->last_heard = std::move(last_heard);
}

void SftpClient::set_server(std::string address) {
    exchange_->server = std::move(address);
}

const std::string& SftpClient::server() const {
    return exchange_->server;
}

// Kept in the exchange, so what one client finds out is known to the others on the connection.
bool SftpClient::keeps_names() const {
    return exchange_->keeps_names;
}

void SftpClient::note_keeps_names() {
    exchange_->keeps_names = true;
}

// Also holds for requests already in flight, as a waiting thread compares with the current
// time-out at each look.
void SftpClient::set_timeout(std::chrono::milliseconds timeout) {
    exchange_->set_timeout(timeout);
}

void SftpClient::close() {
    exchange_->close();
}

// The answer comes as a list of names, of which the first is the path. An empty list would leave
// front() without an element, so it counts as a senseless answer.
Answer<std::string> SftpClient::real_path(const std::string& path, const std::stop_token& stop) {
    auto names = TRY(TRY(exchange_->call(make_packet(PacketType::realpath, path), stop)).names());
    if (names.empty())
        return Fail(senseless_answer());
    return std::move(names.front().name);
}

Answer<std::string> SftpClient::follow(const std::string& path, const std::stop_token& stop) {
    return guard_ ? guard_->follow(path, stop) : real_path(path, stop);
}

Answer<std::vector<DirEntry>> SftpClient::read_dir(const std::string& path, const std::stop_token& stop,
                                                   bool* is_cut) {
    const auto handle = guard_ ? TRY(guard_->begin_open(path, open_folder)(stop))
                               : TRY(TRY(exchange_->call(open_folder(path), stop)).handle());
    // The result isn't unwrapped with TRY here: an early return would skip close_handle() and
    // leave the folder open on the server. The close isn't waited for.
    auto entries = read_entries(*exchange_, handle, stop, is_cut);
    exchange_->close_handle(handle);
    return entries;
}

Answer<Attributes> SftpClient::stat(const std::string& path, const std::stop_token& stop) {
    if (guard_)
        return guard_->stat(path, stop);
    return TRY(exchange_->call(make_packet(PacketType::stat, path), stop)).attributes();
}

Answer<Attributes> SftpClient::lstat(const std::string& path, const std::stop_token& stop) {
    // Looks at guard_of_lstat_, not guard_, so a client that merely had guard_paths() called sends
    // the path unchanged.
    const auto place = TRY(place_of(guard_of_lstat_, path, stop));
    return TRY(exchange_->call(make_packet(PacketType::lstat, place.path), stop)).attributes();
}

Answer<void> SftpClient::set_stat(const std::string& path, const Attributes& attributes,
                                  const std::stop_token& stop) {
    const PathChange change(path);
    if (!guard_)
        return TRY(exchange_->call(make_packet(PacketType::setstat, path, attributes), stop)).success();
    // The guard works on an opened file, so the kind decides how to open it: 040755 leads to
    // OPENDIR, 0100644 to OPEN for reading. Links, pipes and devices fail without a request.
    if (attributes.is_dir())
        return guard_->set_stat(path, open_folder, attributes, stop);
    if (attributes.is_regular())
        return guard_->set_stat(path, opening_with(open_flag::read), attributes, stop);
    // Opening a pipe would hold the server for ever.
    return Fail(SftpError{SftpError::Kind::status,
                          "As root, permissions are changed on files and folders only", StatusCode::failure});
}

Answer<void> SftpClient::rename(const std::string& from, const std::string& to, const std::stop_token& stop) {
    // Declared first and so destroyed last: both names count as changing while the guard works and
    // until the answer is in.
    const PathChange changes[] = {PathChange(from), PathChange(to)};
    const auto source = TRY(place_of(guard_, from, stop));
    const auto target = TRY(place_of(guard_, to, stop));
    return TRY(exchange_->call(make_packet(PacketType::rename, source.path, target.path), stop)).success();
}

Answer<void> SftpClient::replace(const std::string& from, const std::string& to,
                                 const std::stop_token& stop) {
    const PathChange changes[] = {PathChange(from), PathChange(to)};
    const auto source = TRY(place_of(guard_, from, stop));
    const auto target = TRY(place_of(guard_, to, stop));
    // An extended request carries its name as the first field, then the paths. can_replace_ isn't
    // consulted here, so callers check can_replace() beforehand.
    const auto request = make_packet(PacketType::extended, posix_rename_extension, source.path, target.path);
    return TRY(exchange_->call(request, stop)).success();
}

Answer<void> SftpClient::remove(const std::string& path, const std::stop_token& stop) {
    const PathChange change(path);
    const auto place = TRY(place_of(guard_, path, stop));
    return TRY(exchange_->call(make_packet(PacketType::remove, place.path), stop)).success();
}

Answer<void> SftpClient::remove_dir(const std::string& path, const std::stop_token& stop) {
    const PathChange change(path);
    const auto place = TRY(place_of(guard_, path, stop));
    return TRY(exchange_->call(make_packet(PacketType::rmdir, place.path), stop)).success();
}

Answer<void> SftpClient::make_dir(const std::string& path, const Attributes& attributes,
                                  const std::stop_token& stop) {
    const PathChange change(path);
    const auto place = TRY(place_of(guard_, path, stop));
    return TRY(exchange_->call(make_packet(PacketType::mkdir, place.path, attributes), stop)).success();
}

// With a guard, the two modes that may make or change a file take two steps: open what exists,
// then, if nothing does, create it. For a missing file, create_or_truncate thus ends as
// create_new. The attributes go along only when a file may be made, not with the guarded opening
// of an existing one.
Answer<RemoteFile> SftpClient::open(const std::string& path, OpenMode mode, const Attributes& attributes,
                                    const std::stop_token& stop) {
    const bool may_make_or_change =
        mode == OpenMode::create_or_truncate || mode == OpenMode::create_or_append;
    if (guard_ && may_make_or_change) {
        PathChange change(path);
        auto opened = open_guarded(*guard_, path, mode, stop);
        if (opened)
            return RemoteFile(exchange_, *std::move(opened), limits_, path, std::move(change));
        if (!opened.error().is(StatusCode::no_such_file))
            return Fail(opened.error());
        // The exclusive flag makes this fail if somebody has put a file or link there since the
        // first try. The first PathChange has ended by now, and begin_open() makes its own.
        mode = OpenMode::create_new;
    }
    return begin_open(path, mode, attributes)(stop);
}

Pending<Attributes> SftpClient::begin_lstat(const std::string& path) {
    return begin_at(guard_of_lstat_, *exchange_, &Reply::attributes, PacketType::lstat, path);
}

Pending<void> SftpClient::begin_remove(const std::string& path) {
    return begin_change(guard_, *exchange_, PacketType::remove, path);
}

Pending<void> SftpClient::begin_make_dir(const std::string& path, const Attributes& attributes) {
    return begin_change(guard_, *exchange_, PacketType::mkdir, path, attributes);
}

Pending<RemoteFile> SftpClient::begin_open(const std::string& path, OpenMode mode,
                                           const Attributes& attributes) {
    const auto opening = opening_with(open_flags(mode), attributes);
    const bool is_new = mode == OpenMode::create_new;
    // A new file has nothing to open yet, so the guard only places its name. For the other modes
    // this yields the plain path and can't fail; with a guard, its begin_open() does the work
    // instead.
    auto place = place_of(is_new ? guard_ : nullptr, path, {});
    if (!place)
        return [error = place.error()](const std::stop_token&) -> Answer<RemoteFile> { return Fail(error); };
    // In the second branch, captures are initialised in the order written, so the packet is made
    // from place->path before `place` is moved.
    auto handle = guard_ && !is_new
                      ? guard_->begin_open(path, opening)
                      : [request = exchange_->ask(opening(place->path)), place = *std::move(place)](
                            const std::stop_token& stop) mutable -> Answer<std::string> {
        // take() claims the reply. With wait() alone, the Request's destructor would see an
        // unclaimed handle and close it while the RemoteFile still uses it.
        return TRY(std::move(request).take(stop)).handle();
    };
    auto change = mode == OpenMode::read ? std::nullopt : std::optional<PathChange>(path);
    // Not to be called again once it has given a file, because the PathChange, if there is one,
    // has moved into that file. The shared exchange keeps the connection alive even if the client
    // is gone by then.
    return [handle = std::move(handle), change = std::move(change), exchange = exchange_, limits = limits_,
            path](const std::stop_token& stop) mutable -> Answer<RemoteFile> {
        return RemoteFile(exchange, TRY(handle(stop)), limits, path, std::move(change));
    };
}

} // namespace velith::sftp
