#include "support/footprint.h"
#include "tunnels.h"

namespace velith::ssh::tunnel::test {
namespace {

class Footprint : public Tunnels {
  protected:
    void open_terminals(const std::string& name, const std::string& more = "") {
        for (int i = 0; i < 10; ++i)
            ASSERT_TRUE(connect("h1", name + std::to_string(i), more).contains("sessionId"));
    }
};

// How often each thread but this one has been woken, by its number.
std::map<std::string, std::string> wakings() {
    std::map<std::string, std::string> counts;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
        const auto status = read_file(thread.path() / "status").value_or("");
        if (const auto at = status.find("voluntary_ctxt_switches"); at != status.npos)
            counts[thread.path().filename()] = status.substr(at, status.find('\n', at) - at);
    }
    counts.erase(std::to_string(gettid()));
    return counts;
}

// Those that the pool ends meanwhile don't count.
bool sleeps_for(std::chrono::milliseconds time) {
    const auto before = wakings();
    std::this_thread::sleep_for(time);
    return std::ranges::all_of(wakings(), [&](const auto& thread) {
        return before.contains(thread.first) && before.at(thread.first) == thread.second;
    });
}

TEST_F(Footprint, OfIdleTerminalsIsNoWork) {
    if (__has_feature(thread_sanitizer))
        GTEST_SKIP() << "the sanitizer has a thread that never sleeps for long";
    ASSERT_TRUE(app_.stores().open("settings.local.json"));
    ASSERT_TRUE(app_.stores().set("settings.local.json", "sshKeepalive", json::parse(R"("off")").value()));
    ASSERT_TRUE(connect("h1", "h1").contains("sessionId")); // now the key is known
    open_terminals("idle", R"(,"sessionLog":"on")");
    // The first tries may hear prompts that come late.
    EXPECT_TRUE(comes_true([] { return sleeps_for(500ms) && sleeps_for(10s); }));
}

TEST_F(Footprint, IsTwoThreadsForATerminalOneForItsLogAndNoneForWhatIsForwarded) {
    const auto target = listen_on_loopback(128);
    const int port = free_port();
    start("h1", fmt::format(R"({{"id":"f","localPort":{},"targetHost":"127.0.0.1","targetPort":{}}})", port,
                            port_of(target.get())));
    const auto before = working_threads();
    open_terminals("plain");
    EXPECT_TRUE(comes_down_to_threads(before + 20));
    open_terminals("logged", R"(,"sessionLog":"on")");
    EXPECT_TRUE(comes_down_to_threads(before + 50));
    std::vector<Descriptor> ends;
    for (int i = 0; i < 30; ++i) {
        ends.push_back(connect_to(port));
        ends.emplace_back(accept(target.get(), nullptr, nullptr));
    }
    EXPECT_TRUE(comes_down_to_threads(before + 50));
}

} // namespace
} // namespace velith::ssh::tunnel::test
