/*
 * Cuts off the creation of a vault, a password change and a recovery at one step after another,
 * and looks at which password opens what is left on disk. A first program prepares a folder, each
 * attempt works on a fresh copy of it, and another program then opens that copy. The outcomes of
 * all attempts are gathered in a set, which must hold the state before the change and the state
 * after it, and nothing else.
 */
#include "accounts/local_vaults/local_vaults.h"
#include "cache/files/killed.h"
#include "cache/store/store.h"
#include "support/keyring.h"
#include "support/temporary_folder.h"

#include <gtest/gtest.h>
#include <set>
#include <sys/syscall.h>
#include <unistd.h>

// Every write of the database is flushed, which makes it a moment to be killed at.
extern "C" ssize_t pwrite64(int file, const void* bytes, size_t size, off64_t offset) {
    // Goes to the kernel directly, because this definition takes the place of the library's
    // pwrite64 and a call by that name would come back here.
    const auto written = ::syscall(SYS_pwrite64, file, bytes, size, offset);
    ::fdatasync(file);
    return written;
}

namespace velith::accounts {
namespace {

constexpr char old_password[] = "the old one";
constexpr char new_password[] = "the new one";

// One run of the program.
struct Program {
    explicit Program(const std::filesystem::path& folder)
        : device([] { return crypto::SecureBytes(32); }, folder) {}

    // For each listed vault, the password that opens it.
    std::string passwords() {
        const auto listed = cache::with_store(device, cache::local_vault::list_with_keys).value();
        // Stays empty when no vault is listed. Passwords are joined without a separator, so two
        // vaults would give a text that equals neither expected outcome, as would "neither".
        std::string found;
        for (const auto& vault : listed) {
            const auto opens = [&](const char* password) {
                return vaults.unlock({vault.userId, SecureString(password)}).has_value();
            };
            found += opens(old_password) ? old_password : opens(new_password) ? new_password : "neither";
        }
        return found;
    }

    // Members are built in this order: keys needs scope, and vaults needs both keys and device.
    key_manager::AccountScope scope;
    key_manager::KeyManagerState keys{scope};
    cache::DeviceCache device;
    LocalVaults vaults{keys, device, {.cost = {8, 1, 1}}};
};

TEST(LocalVaultKills, LeaveTheOldOrTheNewPasswordAtAnyMoment) {
    using Vault = LocalVaultCreated;

    // An empty "before" means that the change starts without a vault. The lambdas capture nothing,
    // as they must to become plain function pointers, so the vault is handed to them.
    const struct {
        std::string before;
        bool (*change)(LocalVaults&, const Vault&);
    } rows[] = {
        {"", [](LocalVaults& vaults,
                const Vault&) { return vaults.create({SecureString(new_password), {}}).has_value(); }},
        {old_password,
         [](LocalVaults& vaults, const Vault& vault) {
             return vaults
                 .change_password({vault.userId, SecureString(old_password), SecureString(new_password)})
                 .has_value();
         }},
        {old_password,
         [](LocalVaults& vaults, const Vault& vault) {
             return vaults.recover({vault.userId, vault.recoveryKeyMnemonic, SecureString(new_password)})
                 .has_value();
         }},
    };

    support::MemoryKeyring keyring;
    for (const auto& row : rows) {
        const support::TemporaryFolder start;
        Vault vault;
        {
            // This program is gone at the end of the block, before its folder is copied, so no
            // copy is taken while it has the database open.
            Program first(start.path());
            ASSERT_TRUE(cache::ensure_cache(first.device));
            if (!row.before.empty())
                vault = first.vaults.create({SecureString(old_password), {}}).value();
        }
        std::set<std::string> outcomes;
        bool killed = true;
        // Kills one step later each time. The first attempt that is not killed ends the loop, and
        // its outcome is counted too.
        for (int steps = 1; killed; ++steps) {
            const support::TemporaryFolder folder;
            // Without the recursive option, this copies the files directly in the folder but not
            // the contents of subfolders.
            std::filesystem::copy(start.path(), folder.path());
            killed = test::is_killed_after(steps, [&] {
                Program second(folder.path());
                if (!row.change(second.vaults, vault))
                    ::_exit(1);
            });
            outcomes.insert(Program(folder.path()).passwords());
        }
        // The sets must be equal, so seeing only one of the states fails as well. For the first
        // row they are "" and "the new one".
        EXPECT_EQ(outcomes, (std::set<std::string>{row.before, new_password}));
    }
}

} // namespace
} // namespace velith::accounts
