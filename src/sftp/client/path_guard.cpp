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

Answer<bool> was_refused(Exchange::Request& readlink, StatusCode reason, const std::stop_token& stop) {
    const auto names = TRY(readlink.wait(stop))->names();
    return !names && names.error().is(reason);
}

} // namespace

// Nothing when there is no such link. For a descriptor whose path is longer than 4096 bytes, the server says
// that the request makes no sense. Any account can make such a path, so this mustn't pass for a missing
// descriptor.
Answer<std::optional<std::string>> PathGuard::link_target(Exchange::Request& readlink,
                                                          const std::stop_token& stop) const {
    const auto names = TRY(readlink.wait(stop))->names();
    if (person_ && !names && names.error().is(StatusCode::bad_message))
        return Fail(
            diverted("As root, velith opens nothing of which the server can't tell where it is, such as "
                     "a path of more than 4096 bytes."));
    return names && !names->empty() ? std::optional(names->front().name) : std::nullopt;
}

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
        for (std::size_t number = 0; number < count; ++number) {
            const auto before = TRY(link_target(requests[number], stop));
            auto after = TRY(link_target(requests[count + 1 + number], stop));
            if (!before && after)
                return Opened{std::move(opened), descriptor_path(number), *std::move(after)};
            // Nobody can ask for a path that is too long to be told, so a link has led there. A server that
            // says the same of every descriptor just can't tell.
            if (TRY(was_refused(requests[number], StatusCode::no_such_file, stop)) &&
                TRY(was_refused(requests[count + 1 + number], StatusCode::bad_message, stop)))
                return Fail(diverted(std::string(folder_moved)));
            taken += before.has_value();
        }
        if (taken < count || count >= most_descriptors)
            return Opened{std::move(opened), {}, {}};
        *descriptors_ = count * 4;
    }
}

Answer<PathGuard::Opened> PathGuard::open_meant(Requests requests, const std::string& path,
                                                const Opening& opening, const std::stop_token& stop) {
    auto opened = TRY(find_descriptor(std::move(requests), opening(path), stop));
    if (opened.real_path == normalize_absolute_path(path))
        return opened;
    // A server that serves many people in one process may have opened a socket just then.
    if (!person_ && opened.real_path.starts_with('/'))
        return Fail(diverted(std::string(folder_moved)));
    if (!person_) {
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

Answer<PathGuard::Target> PathGuard::follow(const std::string& path, Walk& walk,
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
            if (walk.links_left-- == 0)
                return Fail(SftpError{SftpError::Kind::status, "Too many links", StatusCode::failure});
            auto readlink = exchange_->ask(make_packet(PacketType::readlink, next.path));
            const auto target = TRY(link_target(readlink, stop)).value_or("");
            if (target.empty())
                return Fail(senseless_answer()); // else the link would seem to lead to its own folder
            const auto end = TRY(
                follow(target.starts_with('/') ? target : remote_child_path(at.path, target), walk, stop));
            if (!walk.takes_any_link && !TRY(may_lead(next.attributes.owner, end.attributes.owner, stop)))
                return Fail(diverted(text::without_controls(
                    refusal_of_foreign_link(person_ ? "As root, velith" : "velith", next.path, end.path),
                    longest_shown)));
            next = end;
        }
        at = std::move(next);
    }
    return at;
}

// Whether a link of this owner may lead to what has that one.
Answer<bool> PathGuard::may_lead(const std::optional<Attributes::Owner>& link,
                                 const std::optional<Attributes::Owner>& target,
                                 const std::stop_token& stop) {
    if (!link)
        return false;
    if (link->uid == 0 || link->uid == person_ || (target && link->uid == target->uid))
        return true;
    if (person_)
        return false;
    // The server doesn't say who has signed in. But it starts in their home, or in a folder of root's.
    const auto home = TRY(lstat(TRY(absolute(".", stop)), stop));
    return home.owner && home.owner->uid == link->uid;
}

Answer<std::string> PathGuard::follow(const std::string& path, const std::stop_token& stop) {
    Walk walk;
    return TRY(follow(TRY(absolute(path, stop)), walk, stop)).path;
}

Answer<std::string> PathGuard::follow_any(const std::string& path, const std::stop_token& stop) {
    Walk walk{.takes_any_link = true};
    return TRY(follow(TRY(absolute(path, stop)), walk, stop)).path;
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
        return Fail(
            diverted((person_ ? "As root, this" : "This") + (" needs a path without '.' or '..': " + path)));
    if (*plain == "/")
        return Place{*plain};
    if (auto known = known_place_of(*plain))
        return *std::move(known);
    const auto folder = folder_of(*plain);
    const auto opening = [](const std::string& at) { return make_packet(PacketType::opendir, at); };
    auto opened = open_meant(ask_where(opening(folder)), folder, opening, stop);
    // Where no folder is now, another account could put a link before the change comes.
    if (!opened && !person_ && !in_listed_folders_ && opened.error().kind == SftpError::Kind::status &&
        !opened.error().is(StatusCode::no_such_file)) {
        if (TRY(begin_look_for_links(folder)(stop)))
            return Fail(diverted(std::string(folder_moved)));
        return Place{*plain}; // if the change can't be either, it tells the reason
    }
    auto [request, way, real_path] = TRY(std::move(opened));
    const auto held = std::make_shared<HeldFolder>(folder, std::move(way));
    if (!real_path.empty())
        held->opened.emplace(std::move(request));
    std::shared_ptr<const HeldFolder> kept = keeps_folder_ ? held : nullptr;
    {
        const auto last = last_folder_.lock();
        last->used = held;
        kept.swap(last->kept);
    }
    return Place{remote_child_path(held->way, remote_name(*plain)), held};
}

std::optional<PathGuard::Place> PathGuard::known_place_of(const std::string& path) {
    auto held = last_folder_.lock()->used.lock();
    const auto plain = held ? normalize_absolute_path(path) : std::nullopt;
    if (!plain || *plain == "/" || held->path != folder_of(*plain) || held->watch.has_changed())
        return std::nullopt;
    auto place = remote_child_path(held->way, remote_name(*plain));
    return Place{std::move(place), std::move(held)};
}

Pending<bool> PathGuard::begin_look_for_links(const std::string& path) {
    std::vector<Exchange::Request> entries;
    for (std::size_t end = 0; end != path.npos;) {
        end = path.find('/', end + 1);
        entries.push_back(exchange_->ask(make_packet(PacketType::lstat, path.substr(0, end))));
    }
    return [entries = std::move(entries)](const std::stop_token& stop) mutable -> Answer<bool> {
        for (auto& asked : entries)
            if (const auto entry = TRY(asked.wait(stop))->attributes(); entry && entry->is_link())
                return true;
        return false;
    };
}

Pending<std::string> PathGuard::begin_open(const std::string& path, Opening opening) {
    return [guard = shared_from_this(), requests = ask_where(opening(path)), path,
            opening = std::move(opening)](const std::stop_token& stop) mutable -> Answer<std::string> {
        auto opened = TRY(guard->open_meant(std::move(requests), path, opening, stop));
        return TRY(std::move(opened.request).take(stop)).handle();
    };
}

bool PathGuard::does_without(const std::string& path, const std::stop_token& stop) {
    if (person_)
        return false;
    const auto place = place_of(path, stop);
    return place && place->folder && !place->folder->opened;
}

Answer<PathGuard::ChangedFile> PathGuard::open_and_change(const std::string& path, const Opening& harmless,
                                                          const Opening& changing,
                                                          const std::stop_token& stop) {
    const auto change = [&](const std::string& at) -> Answer<ChangedFile> {
        return ChangedFile{TRY(TRY(exchange_->call(changing(at), stop)).handle()), {}};
    };
    // There a look beforehand would show nothing, and take a round trip for each file.
    if (does_without(path, stop))
        return change(path);
    std::optional opened(TRY(open_meant(ask_where(harmless(path)), path, harmless, stop)));
    const auto way = opened->way;
    // Some servers let a file be open for writing only once.
    if (!opened->real_path.starts_with('/')) {
        opened.reset();
        return change(way);
    }
    auto changed = exchange_->ask(changing(way));
    // Some servers set a file's date by the name that it was opened with. That of the second opening is a
    // descriptor's, whose number is soon another file's.
    return ChangedFile{TRY(TRY(std::move(opened->request).take(stop)).handle()),
                       [changed = std::move(changed)](const std::stop_token& until) mutable -> Answer<void> {
                           (void)TRY(TRY(changed.wait(until))->handle());
                           return {};
                       }};
}

Answer<Attributes> PathGuard::stat(const std::string& path, const std::stop_token& stop) {
    if (!person_) {
        const auto place = TRY(place_of(path, stop));
        return TRY(exchange_->call(make_packet(PacketType::stat, place.path), stop)).attributes();
    }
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

} // namespace velith::sftp
