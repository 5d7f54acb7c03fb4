// The milliseconds that one unlock of a vault with a password takes.
#include "accounts/local_vaults/local_vaults.h"
#include "support/temporary_folder.h"
#include "utils/log.h"

#include <cstdio>

using namespace velith;

int main() {
    log::set_level(log::Level::error);
    const support::TemporaryFolder folder;
    const key_manager::AccountScope scope;
    key_manager::KeyManagerState keys(scope);
    cache::DeviceCache device([] { return crypto::SecureBytes(32); }, folder.path());
    accounts::LocalVaults vaults(keys, device);
    const SecureString password("correct horse");
    // Making the vault is left out of the time. The unlock needs the userId that comes out of it.
    const auto vault = vaults.create({password, {}}).value();

    const auto start = std::chrono::steady_clock::now();
    // value() throws if the unlock fails, so a refusal is never printed as a time.
    vaults.unlock({vault.userId, password}).value();
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    std::printf("%f\n", time.count());
}
