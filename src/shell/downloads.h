#pragma once

#include "shell/app.h"

typedef struct _WebKitWebContext WebKitWebContext;

namespace velith::shell {

// What pages offer for download goes into the user's download folder, under a name that is free there. The
// window hears how it went.
void take_downloads(WebKitWebContext* context, App app);

// The user's folder for downloads, when the desktop has one.
std::optional<std::filesystem::path> download_folder();
// The user's folder for documents; the home folder when the desktop has none.
std::filesystem::path documents_folder();

// "report.txt", or "report (2).txt" when there is one already.
std::filesystem::path free_path(const std::filesystem::path& folder, const std::string& name);

} // namespace velith::shell
