#!/bin/sh
# Installs velith @VERSION@ for you alone, under ~/.local, where it can update itself. Its files follow this script.
set -eu

fail() {
    echo "velith: $*" >&2
    exit 1
}

prefix=${HOME:?}/.local
program=$prefix/bin/velith
mkdir -p "$prefix"
unpacked=$(mktemp -d "$prefix/.velith.XXXXXX")
trap 'rm -rf "$unpacked"' EXIT
trap 'exit 1' HUP INT TERM
tail -n +@FIRST_LINE@ "$0" | tar -xzf - -C "$unpacked" --no-same-owner || fail "this file is damaged: fetch it again"

# The loader is asked, since another Debian can have a library in a package of another name. apt knows both names.
missing=$({
    dpkg-query --show --showformat='${db:Status-Status}\n' ca-certificates 2>/dev/null | grep -qx installed ||
        echo ca-certificates
    for library in $(ldd "$unpacked/bin/velith" | awk '/ => not found/ { print $1 }'); do
        for package in @PACKAGES@; do
            [ "${package%=*}" != "$library" ] || echo "${package#*=}"
        done
    done
} | sort -u | xargs)
if [ -n "$missing" ]; then
    echo "Installing $missing"
    apt="env DEBIAN_FRONTEND=noninteractive apt-get -qq -o DPkg::Lock::Timeout=600 -o Dpkg::Use-Pty=0"
    [ "$(id -u)" = 0 ] || apt="sudo $apt"
    # One package source that doesn't answer must not keep the others from serving.
    $apt update </dev/null || true
    $apt install --yes --no-install-recommends $missing </dev/null ||
        fail "these packages are missing and can't be installed: $missing"
fi
/lib64/ld-linux-x86-64.so.2 --list "$unpacked/bin/velith" >/dev/null 2>&1 ||
    fail "this system is older than the one for which this file was made"

# The full path, since ~/.local/bin joins PATH only at the next login. Quoted as desktop files want it.
quoted=$(printf '%s' "$program" | sed 's/\\/\\\\\\\\/g; s/["`$]/\\\\&/g; s/%/%%/g')
entry=$unpacked/share/applications/velith.desktop
others=$(grep -v '^Exec=' "$entry")
printf '%s\nExec="%s" %%u\n' "$others" "$quoted" >"$entry"

# A running program's file can't be written to, so each is renamed into its place.
(cd "$unpacked" && find . -type f) | while read -r file; do
    mkdir -p "$prefix/${file%/*}"
    mv -f "$unpacked/$file" "$prefix/$file"
done
update-desktop-database "$prefix/share/applications" 2>/dev/null || true
echo "velith @VERSION@ is installed. Start it from your desktop's menu, or as $program"
exit 0
