#include "sftp/client/path_guard.h"

#include "sftp/paths/paths.h"
#include "utils/file_lists.h"
#include "utils/text.h"

#include <fmt/format.h>

namespace velith::sftp {

namespace {

constexpr std::size_t longest_shown = 1024;
// A file server has no more open, unless its limit was raised. A hostile one could claim any number.
constexpr std::size_t most_descriptors = 1024;

SftpError diverted(std::string text) {
    return {SftpError::Kind::diverted, std::move(text), StatusCode::permission_denied};
}

std::string folder_of(const std::string& path) {
    return path.substr(0, std::max<std::size_t>(path.rfind('/'), 1));
}

std::string descriptor_path(std::size_t number) {
    return fmt::format("/proc/self/fd/{}", number);
}

// What the server tells of one of its descriptors.
struct Descriptor {
    bool is_open;
    std::string path; // empty if it is too long to be told
};

// For a path of more than 4096 bytes, the server says that the request makes no sense. Any account can make
// such a path, so this mustn't pass for a missing descriptor.
Answer<Descriptor> read_descriptor(Exchange::Request& readlink, const std::stop_token& stop) {
    const auto names = TRY(readlink.wait(stop))->names();
    if (names && !names->empty())
        return Descriptor{true, names->front().name};
    return Descriptor{!names && names.error().is(StatusCode::bad_message), ""};
}

} // namespace

// Asks for the server's descriptors before and after the request that opens something: the descriptor that is
// new belongs to what was opened. OpenSSH's server answers one request after the other, and other threads'
// requests can't come between.
PathGuard::Requests PathGuard::ask_where(const Bytes& opening) {
    const std::size_t count = *descriptors_;
    std::vector<Bytes> packets;
    const auto look = [&] {
        for (std::size_t number = 0; number < count; ++number)
            packets.push_back(make_packet(PacketType::readlink, descriptor_path(number)));
    };
    look();
    packets.push_back(opening);
    look();
    return exchange_->ask_together(std::move(packets));
}

Answer<PathGuard::Opened> PathGuard::find_descriptor(Requests requests, const Bytes& opening,
                                                     const std::stop_token& stop) {
    for (;; requests = ask_where(opening)) {
        const auto count = requests.size() / 2;
        auto& opened = requests[count];
        TRY(TRY(opened.wait(stop))->handle());
        std::size_t taken = 0;
        bool can_tell = false;
        for (std::size_t number = 0; number < count; ++number) {
            const auto before = TRY(read_descriptor(requests[number], stop));
            auto after = TRY(read_descriptor(requests[count + 1 + number], stop));
            const bool is_new = !before.is_open && after.is_open;
            // Nobody can ask for a path that is too long to be told, so a link has led there.
            if (is_new && after.path.empty())
                return Fail(diverted(std::string(folder_moved)));
            if (is_new)
                return Opened{std::move(opened), descriptor_path(number), std::move(after.path)};
            taken += before.is_open;
            can_tell = can_tell || !before.path.empty();
        }
        if (taken < count || !can_tell || count >= most_descriptors)
            return Opened{std::move(opened), {}, {}};
        *descriptors_ = count * 4;
    }
}

Answer<PathGuard::Opened> PathGuard::open_meant(Requests requests, const std::string& path,
                                                const Opening& opening, const std::stop_token& stop) {
    auto opened = TRY(find_descriptor(std::move(requests), opening(path), stop));
    const auto plain = normalize_absolute_path(path);
    if (opened.real_path == plain)
        return opened;
    if (!person_) {
        // A server that serves many people in one process may have opened a socket just then. And on a drive
        // that ignores case, a folder can be open under another name than the one that was typed.
        if (opened.real_path.starts_with('/') &&
            text::lower(opened.real_path) != text::lower(plain.value_or("")))
            return Fail(diverted(std::string(folder_moved)));
        opened.way = path;
        return opened;
    }
    const auto meant = TRY(follow(path, stop));
    if (opened.real_path.empty()) {
        const auto again = opening(meant);
        auto reopened = TRY(find_descriptor(ask_where(again), again, stop));
        reopened.way = meant;
        return reopened;
    }
    if (opened.real_path != meant)
        return Fail(diverted(std::string(folder_moved)));
    return opened;
}

Answer<PathGuard::Target> PathGuard::follow(const std::string& path, int& links_left,
                                            const std::stop_token& stop) {
    Target at{"/", TRY(lstat("/", stop))};
    for (const auto piece : text::split(path, '/')) {
        if (piece.empty() || piece == ".")
            continue;
        if (piece == "..") {
            at.path.erase(std::max<std::size_t>(at.path.rfind('/'), 1));
            at.attributes = TRY(lstat(at.path, stop));
            continue;
        }
        Target next{remote_child_path(at.path, piece), {}};
        next.attributes = TRY(lstat(next.path, stop));
        if (next.attributes.is_link()) {
            if (links_left-- == 0)
                return Fail(SftpError{SftpError::Kind::status, "Too many links", StatusCode::failure});
            const auto reply = TRY(exchange_->call(make_packet(PacketType::readlink, next.path), stop));
            const auto names = TRY(reply.names());
            const auto target = names.empty() ? "" : names.front().name;
            if (target.empty())
                return Fail(senseless_answer()); // else the link would seem to lead to its own folder
            const auto end = TRY(follow(target.starts_with('/') ? target : remote_child_path(at.path, target),
                                        links_left, stop));
            if (!may_lead(next.attributes.owner, end.attributes.owner))
                return Fail(diverted(text::without_controls(
                    fmt::format("As root, velith does not follow another account's link to what is not its "
                                "own. {} leads to {}: use that path.",
                                next.path, end.path),
                    longest_shown)));
            next = end;
        }
        at = std::move(next);
    }
    return at;
}

// Whether a link of this owner may lead to what has that one.
bool PathGuard::may_lead(const std::optional<Attributes::Owner>& link,
                         const std::optional<Attributes::Owner>& target) const {
    return link && (link->uid == 0 || link->uid == person_ || (target && link->uid == target->uid));
}

Answer<std::string> PathGuard::follow(const std::string& path, const std::stop_token& stop) {
    int links_left = 40; // as in Linux
    return TRY(follow(TRY(absolute(path, stop)), links_left, stop)).path;
}

Answer<std::string> PathGuard::absolute(const std::string& path, const std::stop_token& stop) {
    if (path.starts_with('/'))
        return path;
    const auto start = TRY(TRY(exchange_->call(make_packet(PacketType::realpath, "."), stop)).names());
    return start.empty() ? Answer<std::string>(Fail(senseless_answer()))
                         : remote_child_path(start.front().name, path);
}

Answer<Attributes> PathGuard::lstat(const std::string& path, const std::stop_token& stop) {
    return TRY(exchange_->call(make_packet(PacketType::lstat, path), stop)).attributes();
}

Answer<PathGuard::Place> PathGuard::place_of(const std::string& path, const std::stop_token& stop) {
    const auto plain = normalize_absolute_path(TRY(absolute(path, stop)));
    if (!plain)
        return Fail(diverted("This needs a path without '.' or '..': " + path));
    if (*plain == "/")
        return Place{*plain};
    const auto folder = folder_of(*plain);
    auto held = last_folder_.lock()->used.lock();
    if (!held || held->path != folder || held->watch.has_changed())
        held = TRY(hold(folder, stop));
    return Place{remote_child_path(held->way, remote_name(*plain)), held};
}

Answer<std::shared_ptr<const PathGuard::HeldFolder>> PathGuard::hold(const std::string& folder,
                                                                     const std::stop_token& stop) {
    const auto opening = [](const std::string& at) { return make_packet(PacketType::opendir, at); };
    auto [request, way, real_path] = TRY(open_meant(ask_where(opening(folder)), folder, opening, stop));
    const auto held = std::make_shared<HeldFolder>(folder, std::move(way));
    if (!real_path.empty())
        held->opened.emplace(std::move(request));
    std::shared_ptr<const HeldFolder> kept = keeps_folder_ ? held : nullptr;
    {
        const auto last = last_folder_.lock();
        last->used = held;
        kept.swap(last->kept);
    }
    return held;
}

Pending<std::string> PathGuard::begin_open(const std::string& path, Opening opening) {
    return [guard = shared_from_this(), requests = ask_where(opening(path)), path,
            opening = std::move(opening)](const std::stop_token& stop) mutable -> Answer<std::string> {
        auto opened = TRY(guard->open_meant(std::move(requests), path, opening, stop));
        return TRY(std::move(opened.request).take(stop)).handle();
    };
}

Answer<std::string> PathGuard::open_and_change(const std::string& path, const Opening& harmless,
                                               const Opening& changing, const std::stop_token& stop) {
    std::optional opened(TRY(open_meant(ask_where(harmless(path)), path, harmless, stop)));
    const auto way = opened->way;
    // Some servers let a file be open for writing only once.
    const bool is_known = opened->real_path.starts_with('/');
    if (!is_known)
        opened.reset();
    auto changed = exchange_->ask(changing(way));
    (void)TRY(TRY(changed.wait(stop))->handle());
    // Some servers set a file's date by the name that it was opened with. That of the second opening is a
    // descriptor's, whose number is soon another file's.
    return TRY((is_known ? std::move(opened->request) : std::move(changed)).take(stop)).handle();
}

Answer<Attributes> PathGuard::stat(const std::string& path, const std::stop_token& stop) {
    if (normalize_absolute_path(path)) {
        const auto own = TRY(lstat(TRY(place_of(path, stop)).path, stop));
        if (!own.is_link())
            return own;
    }
    const auto target = TRY(lstat(TRY(place_of(TRY(follow(path, stop)), stop)).path, stop));
    if (target.is_link())
        return Fail(diverted(std::string(folder_moved)));
    return target;
}

Answer<void> PathGuard::set_stat(const std::string& path, const Opening& opening,
                                 const Attributes& attributes, const std::stop_token& stop) {
    const auto opened = TRY(open_meant(ask_where(opening(path)), path, opening, stop));
    return TRY(exchange_->call(make_packet(PacketType::setstat, opened.way, attributes), stop)).success();
}

} // namespace velith::sftp
