/*
 * Decides whether SQL that came as text may run against the cache, with one list of table names as
 * the measure for all its checks. validate_sql refuses a wrong first keyword, or an unlisted table
 * after FROM, INTO, UPDATE or JOIN. validate_joins reads the schema when the text has USING or
 * NATURAL. While a WebviewSqlAuthorizer lives, SQLite asks authorize_webview_sql about what a
 * statement touches as it compiles it. The order is text, joins, authorizer, then compilation.
 */
#include "cache/gate/sql_gate.h"

#include "cache/schema/write_guards.h"
#include "utils/log.h"
#include "utils/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace velith::cache {

namespace {

// The tables that a page may use. All others belong to the back end, and so does every new one.
constexpr std::string_view page_tables[] = {
    "sync_queue",
    "sync_state",
    "sync_quarantine",
    "dead_letter_queue",
    "cache_metadata",
    "cache_encrypted_host",
    "cache_encrypted_keys",
    "cache_encrypted_folder",
    "cache_encrypted_identity",
    "cache_encrypted_fingerprint",
    "cache_shared_entry",
    "cache_team_keys",
    "cache_personal_workspace",
    "cache_user_folder_favorites",
    "cache_user_host_auth_overrides",
};

// The match is exact, so validate_sql and validate_joins bring a name to lower case before they
// ask.
bool is_page_table(std::string_view name) {
    return std::ranges::find(page_tables, name) != std::end(page_tables);
}

bool starts_with(std::string_view text, std::string_view beginning) {
    return text::equal_ignoring_ascii_case(text.substr(0, beginning.size()), beginning);
}

bool starts_with_any(std::string_view text, std::initializer_list<std::string_view> beginnings) {
    return std::ranges::any_of(beginnings, [&](auto beginning) { return starts_with(text, beginning); });
}

Result<void, CacheError> refuse(std::string_view log_text, std::string reason) {
    log::warn("[CacheCommands] validate_sql: {}", log_text);
    return Fail(CacheError::InvalidState(std::move(reason)));
}

Result<void, CacheError> refuse_table(const std::string& table) {
    return refuse("Blocked reference to unknown table: " + table, "Unauthorized table reference: " + table);
}

// The name at the start of the text, nothing when no name stands there.
Result<std::optional<std::string_view>, CacheError> read_name(std::string_view text) {
    // The place of the opening mark picks the closing mark at the same place in the second string.
    // For [sync_state] the bracket has index 2, the end is found at 11, and the ten characters
    // between are the name. An empty text looks for a zero byte, which is none of the marks.
    const std::size_t opening = std::string_view("`\"[").find(text.empty() ? '\0' : text.front());
    if (opening != std::string_view::npos) {
        const std::size_t end = text.find("`\"]"[opening], 1);
        if (end == std::string_view::npos)
            TRY(refuse(fmt::format("Malformed SQL — unclosed {} identifier", text.front()),
                       "Malformed SQL: unclosed quoted identifier"));
        return text.substr(1, end - 1);
    }
    // Like SQLite, which takes every byte beyond ASCII for a letter.
    const auto end = std::ranges::find_if_not(text, [](char c) {
        return text::is_letter(c) || text::is_digit(c) || c == '_' || static_cast<unsigned char>(c) >= 0x80;
    });
    // No name is no failure: after FROM may stand the parenthesis of a subquery, whose own FROM
    // the scan in validate_sql reaches later.
    if (end == text.begin())
        return std::nullopt;
    return std::string_view(text.begin(), end);
}

SqlDecision authorize_webview_sql(const SqlAccess& access) {
    using enum SqlAccess::Action;
    switch (access.action) {
    case select:
    case call_function:
    case recurse: return SqlDecision::allow;
    case read:
        // For the page this reads as NULL, by which the triggers know that the back end isn't writing.
        if (access.subject == writer_flag_table && access.database == "temp")
            return SqlDecision::ignore;
        [[fallthrough]];
    case insert:
    case update:
    case erase:
        // An access without a database name counts as one to main. A temporary table named
        // sync_queue is denied, although its name is listed.
        if (access.database.value_or("main") == "main" && is_page_table(access.subject))
            return SqlDecision::allow;
        log::warn("[CacheCommands] SQL authorizer: denied table {}.{}", access.database.value_or("(none)"),
                  access.subject);
        return SqlDecision::deny;
    case other: break;
    }
    log::warn("[CacheCommands] SQL authorizer: denied action {} ({}, {})", access.code, access.subject,
              access.detail);
    return SqlDecision::deny;
}

} // namespace

Result<void, CacheError> validate_sql(std::string_view statement) {
    const std::string_view sql = text::trim(statement);
    if (!starts_with_any(sql, {"SELECT ", "INSERT ", "UPDATE ", "DELETE "}))
        return refuse("Blocked non-DML statement", "Unauthorized SQL statement type");
    constexpr std::string_view first_letters = "'FfIiUuJj";
    bool is_in_literal = false;
    // Jumps between quotes and letters that can begin a keyword. In SELECT id FROM sync_state it
    // stops at the i of id, which begins no keyword, then at the F, behind which the name is read.
    // A doubled quote within a literal flips the flag twice and so leaves it as it was.
    for (std::size_t at = 0; (at = sql.find_first_of(first_letters, at)) != std::string_view::npos; ++at) {
        if (sql[at] == '\'')
            is_in_literal = !is_in_literal;
        const std::string_view here = sql.substr(at);
        if (is_in_literal || !starts_with_any(here, {"FROM ", "INTO ", "UPDATE ", "JOIN "}))
            continue;
        const std::string_view reference = text::trim_start(here.substr(here.find(' ')));
        if (starts_with(here, "UPDATE ") && starts_with(reference, "SET"))
            continue; // ON CONFLICT … DO UPDATE SET
        const auto name = TRY(read_name(reference));
        if (!name)
            continue;
        const std::string table = text::ascii_lower(*name);
        if (!is_page_table(table))
            return refuse_table(table);
    }
    return {};
}

Result<void, CacheError> validate_joins(Database& database, std::string_view statement) {
    const std::string sql = text::ascii_lower(statement);
    if (!sql.contains("using") && !sql.contains("natural"))
        return {};
    // This query needs a connection without the gate's authorizer, which would deny sqlite_master
    // as an unlisted table. Temporary tables have a schema table of their own, hence the UNION.
    auto tables = TRY(database.rows<std::string>(
        "SELECT lower(tbl_name) FROM sqlite_master UNION SELECT lower(tbl_name) FROM sqlite_temp_master"));
    tables.emplace_back("sqlite_"); // sqlite_master and its aliases, which it doesn't list
    // A name counts wherever it stands, even within a longer word or a literal. With an unlisted
    // table called notes, USING (notes_id) would be refused.
    for (const auto& table : tables)
        if (!is_page_table(table) && sql.contains(table))
            return refuse_table(table);
    return {};
}

Result<WebviewSqlAuthorizer, CacheError> WebviewSqlAuthorizer::install(Database& database) {
    TRY(explain("Failed to install SQL authorizer: {}", database.set_authorizer(authorize_webview_sql)));
    return WebviewSqlAuthorizer(database);
}

// Takes the place of delete in the unique_ptr: the connection stays open and loses just its
// authorizer. This runs in a destructor, which can't return an error, so a failure is logged.
void WebviewSqlAuthorizer::Remove::operator()(Database* database) const {
    if (auto removed = database->set_authorizer(nullptr); !removed)
        log::error("[CacheCommands] Failed to remove SQL authorizer: {}", removed.error().text);
}

} // namespace velith::cache
