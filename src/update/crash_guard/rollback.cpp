/*
 * Puts an older version in place of the running one. roll_back() first sends up to two reports to
 * the release service, whose failures are only logged, and then returns the result of install(),
 * which checks for the planned version, downloads it and installs it. Errors are sorted by whether
 * another attempt could help: a signature failure is Permanent, the others are Retryable.
 */
#include "update/crash_guard/rollback.h"

#include "utils/json_value.h"
#include "utils/log.h"

namespace velith::update::crash_guard {

namespace {

using enum RollbackError::Kind;

// The plan must have a diagnostics id, since value() throws without one. roll_back() tests for it
// before it reports.
json::Value event_payload(const RollbackPlan& plan, std::string_view event, json::Value error_code,
                          std::int64_t time) {
    return json::Object{{"arch", "x64"},
                        {"channel", plan.channel},
                        {"durationMs", nullptr},
                        {"errorCode", std::move(error_code)},
                        {"eventType", event},
                        {"fromVersion", plan.from_version},
                        {"occurredAt", time},
                        {"platform", "linux"},
                        {"reporterId", plan.diagnostics_id.value()},
                        {"ring", plan.ring},
                        {"toVersion", plan.to_version}};
}

Result<void, std::string> post(std::string_view base, const json::Value& report,
                               std::chrono::milliseconds timeout) {
    http::Request request{.method = "POST",
                          .url = TRY(release_service_url(base, "events")),
                          .headers = {{"content-type", "application/json"}},
                          .body = json::write_secret(report)};
    const http::Client client({.whole = timeout});
    const int status = TRY(client.send(std::move(request))).status;
    // An answer outside 400 to 599 counts as delivered: 204 passes, 404 and 503 don't.
    if (status >= 400 && status <= 599)
        return Fail(fmt::format("the release service answered with status {}", status));
    return {};
}

Result<void, RollbackError> install(const Installation& installation, const RollbackPlan& plan,
                                    std::chrono::milliseconds timeout) {
    const Updater updater(installation, timeout);
    const auto address = endpoint(installation.release_api_url, plan);
    if (!address)
        return Fail(RollbackError{Retryable, address.error()});
    const auto update = updater.check(*address, plan.to_version);
    if (!update)
        return Fail(RollbackError{Retryable, update.error()});
    if (!*update)
        return Fail(RollbackError{Retryable, plan.to_version + " is not available"});
    const auto file = updater.download(**update);
    // A failed download is carried on as a failed install, so that one place sorts the errors of
    // both.
    const auto installed = file ? updater.install(*file) : Fail(file.error());
    // Permanent makes start() use up the remaining attempts, whereas Retryable leaves them for
    // later starts.
    if (!installed)
        return Fail(RollbackError{installed.error().is_signature_failure ? Permanent : Retryable,
                                  installed.error().text});
    return {};
}

} // namespace

Result<Url, std::string> endpoint(std::string_view base, const RollbackPlan& plan) {
    auto address = TRY(release_service_url(base, "check"));
    // The first three values are placeholders in double braces, which aren't filled in here. The
    // other three are taken from the plan.
    url::Pairs query{
        {"target", "{{target}}"},  {"arch", "{{arch}}"}, {"currentVersion", "{{current_version}}"},
        {"channel", plan.channel}, {"ring", plan.ring},  {"targetVersion", plan.to_version}};
    // For a tester id of "t1" the query also gets internal=1 and installId=t1.
    if (plan.tester_id) {
        query.emplace_back("internal", "1");
        query.emplace_back("installId", *plan.tester_id);
    }
    // Replaces the whole query, so one that the service's address already had would be lost.
    address.query = url::write_query(query);
    return address;
}

Result<void, RollbackError> roll_back(const Installation& installation, const RollbackPlan& plan,
                                      bool may_report, std::int64_t time, Timeouts timeouts) {
    const auto emit = [&](std::string_view event, json::Value error_code) {
        const auto report = event_payload(plan, event, std::move(error_code), time);
        if (const auto sent = post(installation.release_api_url, report, timeouts.report); !sent)
            log::warn("[CrashGuard] Failed to report {}: {}", event, sent.error());
    };
    // Both reports are sent before the install begins. A service that doesn't answer holds it up
    // by two report timeouts, 10 s with the default of 5 s.
    if (may_report && plan.diagnostics_id) {
        // Three crashes give the error code "crash_loop_3".
        emit("crash_loop_detected", fmt::format("crash_loop_{}", plan.crashes));
        emit("rollback_started", nullptr);
    }
    return install(installation, plan, timeouts.request);
}

} // namespace velith::update::crash_guard
