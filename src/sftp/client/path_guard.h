#pragma once

#include "sftp/client/attributes.h"
#include "sftp/client/exchange.h"
#include "sftp/client/path_watch.h"
#include "sftp/client/remote_file.h"

#include <functional>

namespace velith::sftp {

// Only requests as root, the packing and unpacking of archives, and the deletion of folders are kept out of
// other accounts' links. All others carry the plain path, and the server judges them as it does every
// program's.
//
// A file server follows each link on a path. If it runs as root, any account could lead it anywhere by
// replacing one of its own folders with a link. The guard has the server open what a path names, and asks
// where that really is, before anything is read or changed there.
//
// The guard accepts a link that belongs to root or to the person who acts as root, and one that leads to
// something that the link's owner owns. Where the host can't tell what is open (it has no /proc), links are
// only looked at beforehand.
//
// While velith deletes a folder, whoever shares it could put a link to the user's home in the place of a
// subfolder, and all of the home would go. So there the guard accepts no link, and does nothing where the
// host can't tell what is open.
class PathGuard : public std::enable_shared_from_this<PathGuard> {
    struct Opened {
        Exchange::Request request; // dropping it closes what was opened
        std::string way;           // a path that leads to it whatever happens to its name
        std::string real_path;     // empty if the host can't tell
    };

    struct HeldFolder {
        HeldFolder(std::string path, std::string way)
            : path(std::move(path)), way(std::move(way)), watch(this->path) {}

        const std::string path;
        const std::string way;
        std::optional<Exchange::Request> opened; // nothing if the host can't tell where it is
        const PathWatch watch;                   // of its name: velith may have deleted it and made a new one
    };

    struct LastFolder {
        std::weak_ptr<const HeldFolder> used;
        std::shared_ptr<const HeldFolder> kept;
    };

  public:
    // Makes the request that opens a path.
    using Opening = std::function<Bytes(const std::string& path)>;

    // The path for a request that follows no link at the path's end, such as MKDIR. The path is valid as long
    // as the Place lives.
    struct Place {
        std::string path;
        std::shared_ptr<const HeldFolder> folder = nullptr;
    };

    // Without a person, it is for the deletion of a folder.
    PathGuard(std::shared_ptr<Exchange> exchange, std::optional<std::uint32_t> person)
        : exchange_(std::move(exchange)), person_(person) {}

    // For one piece of work. It keeps its last folder open from one request to the next. Work in several
    // folders that shared a guard would open them again and again.
    std::shared_ptr<PathGuard> for_one_work() const {
        auto guard = std::make_shared<PathGuard>(exchange_, person_);
        guard->descriptors_ = descriptors_;
        guard->keeps_folder_ = true;
        return guard;
    }

    Answer<Place> place_of(const std::string& path, const std::stop_token& stop);
    // Gives the handle, which the caller must close.
    Pending<std::string> begin_open(const std::string& path, Opening opening);
    // The same for an opening that changes the file. It is done only once a harmless one has shown that the
    // path leads to the file that is meant.
    Answer<std::string> open_and_change(const std::string& path, const Opening& harmless,
                                        const Opening& changing, const std::stop_token& stop);
    Answer<Attributes> stat(const std::string& path, const std::stop_token& stop);
    // What is to change is open meanwhile, so that no link can take its place.
    Answer<void> set_stat(const std::string& path, const Opening& opening, const Attributes& attributes,
                          const std::stop_token& stop);
    // Where the path leads without its links.
    Answer<std::string> follow(const std::string& path, const std::stop_token& stop);

  private:
    struct Target {
        std::string path; // without links
        Attributes attributes;
    };

    using Requests = std::vector<Exchange::Request>;

    Requests ask_where(const Bytes& opening);
    Answer<Opened> find_descriptor(Requests requests, const Bytes& opening, const std::stop_token& stop);
    Answer<Opened> open_meant(Requests requests, const std::string& path, const Opening& opening,
                              const std::stop_token& stop);
    Answer<std::shared_ptr<const HeldFolder>> hold(const std::string& folder, const std::stop_token& stop);
    Answer<Target> follow(const std::string& path, int& links_left, const std::stop_token& stop);
    bool may_lead(const std::optional<Attributes::Owner>& link,
                  const std::optional<Attributes::Owner>& target) const;
    Answer<std::string> absolute(const std::string& path, const std::stop_token& stop);
    Answer<Attributes> lstat(const std::string& path, const std::stop_token& stop);

    const std::shared_ptr<Exchange> exchange_;
    const std::optional<std::uint32_t> person_;
    // How many descriptor numbers ask_where looks at
    std::shared_ptr<std::atomic<std::size_t>> descriptors_ = std::make_shared<std::atomic<std::size_t>>(16);
    bool keeps_folder_ = false;
    // Requests that are under way together share this open folder.
    Guarded<LastFolder> last_folder_{Rank::sftp_client};
};

} // namespace velith::sftp
