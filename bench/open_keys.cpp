// Loads all keys of a folder in one go, as for a vault that was just unlocked: open_keys FOLDER PASSPHRASE
// prints milliseconds.
#include "support/records.h"
#include "utils/files.h"
#include "utils/log.h"
#include "vault/entries/loading.h"

#include <cstdio>

using namespace velith;

int main(int, char** arguments) {
    log::set_level(log::Level::error);
    const key_manager::AccountScope scope;
    key_manager::KeyManagerState account(scope);
    account.lock()->set_session(test::data_key(), "u1", 1);
    teams::TeamKeyManagerState teams;
    vault::VaultManagerState vault;
    // The vault is reset for the epoch of the account as it is after set_session, so the session
    // has to come first.
    vault.lock()->reset_for_owner(account.lock()->owner_epoch());

    std::vector<vault::EncryptedRecord> records;
    // Any file that doesn't end in .pub is taken for a private key, and all of them for keys with
    // the one passphrase.
    for (const auto& file : std::filesystem::directory_iterator(arguments[1])) {
        if (file.path().extension() == ".pub")
            continue;
        json::Object payload{
            {"keyType", "ssh-ed25519"}, {"label", "L"}, {"publicKey", "P"}, {"createdAt", 1}};
        payload["privateKey"] = read_file(file.path()).value();
        payload["passphrase"] = arguments[2];
        records.push_back(test::seal_own(file.path().filename(), "ssh-key", json::write(payload)));
    }
    // Reading the files and sealing the records is done by now, so the time is that of loading
    // alone.
    const auto start = std::chrono::steady_clock::now();
    const auto results = vault::load_key_entries({vault, account, teams}, records, false);
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    // Asks the vault itself whether each key has arrived parsed. If one is missing, such as after
    // a wrong passphrase, the program ends with 1 and prints no time.
    for (const auto& record : records)
        if (!vault.lock()->get_parsed_key(record.id))
            return 1;
    std::printf("%f\n", time.count());
}
