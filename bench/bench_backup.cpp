// bench_backup export | daily DOCUMENT: the milliseconds that the commands of backups take, from the text of
// their arguments to that of their answers.
//   export  of 10 hosts in a vault with a password, and then the import of that file
//   daily   a run that writes 10,000 hosts of 1 KB; the plaintext of its backup is left in DOCUMENT
#include "accounts/local_vaults/local_vaults.h"
#include "hosts/manager.h"
#include "key_manager/vault_entry.h"
#include "support/temporary_folder.h"
#include "utils/files.h"
#include "utils/id.h"
#include "utils/json_members.h"
#include "utils/log.h"
#include "vault/backup/commands.h"
#include "vault/backup/import.h"
#include "vault/entries/manager.h"

#include <cstdio>
#include <fmt/format.h>

using namespace velith;

namespace {

// Times the backup commands inside an app without windows, whose data lies in a temporary folder.
// Constructing the class creates a local vault and registers the states and commands; hosts then
// makes sealed entries as JSON, and call wraps them with the passwords, runs a command by name and
// times only that run. The two functions below chain such calls, each feeding on what the one
// before left: an exported file is imported, and a daily backup is opened again. A step that fails
// throws, so it yields no time.
class Vault {
  public:
    Vault() { vault::backup::register_commands(commands_); }

    // Returns a bare member, "entries":[...], without braces around it, since call splices it into
    // its input object. The plaintext is the same 999 bytes for each host, 89 of JSON and 910 of
    // notes, but it is sealed anew for each new id.
    std::string hosts(int count) {
        std::vector<vault::backup::BackupEntryInput> rows;
        const SecureString payload(fmt::format(
            R"({{"name":"web","host":"10.0.0.5","port":22,"username":"root","authType":"none","notes":"{}"}})",
            std::string(910, 'n')));
        for (int i = 0; i < count; ++i) {
            const auto id = id::generate();
            const auto sealed =
                key_manager::create_vault_entry_with(*keys_.lock(), payload, id, user_).value();
            rows.push_back({{id, sealed.encryptedCek, sealed.cekNonce, sealed.encryptedPayload,
                             sealed.payloadNonce, sealed.payloadAad, std::nullopt, user_},
                            "host"});
        }
        return R"("entries":)" + json::to_text(rows);
    }

    // The answer, and the time that it took.
    std::pair<json::Value, double> call(const std::string& name, const std::string& members) {
        // Doubled braces stand for single ones in the format. The members follow a comma, so they
        // must not be empty, or the JSON would be invalid. The account's password has to be the
        // one that user_ was created with.
        const auto arguments = fmt::format(R"({{"input":{{"expectedUserId":"{}","password":"backup me",)"
                                           R"("account":{{"kind":"local","password":"12345678"}},{}}}}})",
                                           user_, members);
        // The arguments are complete before the clock starts, and the answer is parsed after it
        // has stopped.
        const auto start = std::chrono::steady_clock::now();
        const auto answer = commands_.run(*commands_.find(name), name, app_, window_, arguments);
        const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
        if (!answer.ok)
            throw std::runtime_error(answer.text.reveal());
        return {json::parse(answer.text.view()).value(), time.count()};
    }

    // Stands before app_ because members are initialized in the order of declaration and app_
    // needs the path. For the same reason the folder is destroyed last, after all that may use its
    // files.
    const support::TemporaryFolder folder;

  private:
    shell::App app_ = shell::App::without_windows({.data = folder.path()});
    shell::Window window_{nullptr};
    shell::Commands commands_;
    // The states belong to app_; these members are only references to them. The inner manage call
    // runs first, as its result is an argument of the outer one.
    key_manager::KeyManagerState& keys_ =
        app_.manage<key_manager::KeyManagerState>(app_.manage<key_manager::AccountScope>());
    accounts::LocalVaults& vaults_ = app_.manage<accounts::LocalVaults>(
        keys_, app_.manage<cache::DeviceCache>([] { return crypto::SecureBytes(32); }, folder.path()));
    // Nothing here reads these three references. What counts is that manage has put the states
    // into app_, which is handed to each command.
    [[maybe_unused]] teams::TeamKeyManagerState& teams_ = app_.manage<teams::TeamKeyManagerState>();
    [[maybe_unused]] vault::VaultManagerState& entries_ = app_.manage<vault::VaultManagerState>();
    [[maybe_unused]] hosts::HostManagerState& hosts_ = app_.manage<hosts::HostManagerState>();
    // Comes last because it already uses vaults_, and through it the states above.
    std::string user_ = vaults_.create({SecureString("12345678"), {}}).value().userId;
};

void export_and_import(Vault& vault) {
    const auto [file, exporting] = vault.call("vault_backup_export", vault.hosts(10));
    const std::string path = vault.folder / "exported";
    // Writing the file falls between the two measured runs and counts for neither.
    replace_file(path, json::text_member(file, "contents").value()).value();
    const auto importing =
        vault.call("vault_backup_import", fmt::format(R"("path":"{}","personalWorkspaceId":"")", path))
            .second;
    std::printf("%f %f\n", exporting, importing);
}

// Turning the backups on comes first and gives them their folder; its time is dropped.
void daily_run(Vault& vault, const char* document) {
    vault.call("vault_backup_auto_enable", fmt::format(R"("folder":"{}")", vault.folder.path().native()));
    const auto [answer, time] = vault.call("vault_backup_auto_run", vault.hosts(10'000));
    // The answer gives a name that is resolved against the folder set above. Opening the file with
    // the password that call sends also proves that the backup can be read, and it happens after
    // the measured time.
    const auto file = vault.folder / json::text_member(answer, "fileName").value();
    replace_file(document, as_text(vault::backup::open_backup(file, SecureString("backup me")).value()))
        .value();
    std::printf("%f\n", time);
}

} // namespace

int main(int count, char** arguments) {
    log::set_level(log::Level::error);
    Vault vault;
    // Only the number of arguments decides: with a second one, the daily run writes its plaintext
    // there.
    if (count > 2)
        daily_run(vault, arguments[2]);
    else
        export_and_import(vault);
}
