// query FILE KEY SQL…: what another program makes of an encrypted database with its raw key, 64 hexadecimal
// digits. Each row is a line with "|" between its columns.
#include <cstdio>
#include <sqlite3.h>
#include <string>

static int print(void*, int count, char** values, char**) {
    for (int i = 0; i < count; ++i)
        std::printf("%s%s", i ? "|" : "", values[i] ? values[i] : "NULL");
    std::puts("");
    return 0;
}

int main(int count, char** arguments) {
    sqlite3* database = nullptr;
    int result = sqlite3_open_v2(arguments[1], &database, SQLITE_OPEN_READWRITE, nullptr);
    const std::string key = "PRAGMA key = \"x'" + std::string(arguments[2]) + "'\"";
    if (result == SQLITE_OK)
        result = sqlite3_exec(database, key.c_str(), nullptr, nullptr, nullptr);
    for (int i = 3; i < count && result == SQLITE_OK; ++i)
        result = sqlite3_exec(database, arguments[i], print, nullptr, nullptr);
    if (result != SQLITE_OK)
        std::fprintf(stderr, "%s\n", sqlite3_errmsg(database));
    sqlite3_close(database);
    return result;
}
