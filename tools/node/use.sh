# For scripts to source, with $root set: puts the Node.js of this folder on the PATH.

# install FOLDER: installs what the folder's lock file names, when that changed.
install() {
    local lock=$1/package-lock.json installed=$1/node_modules/.installed
    cmp -s "$lock" "$installed" && return
    (
        cd "$1"
        flock 9
        cmp -s "$lock" "$installed" && exit
        npm ci --ignore-scripts --no-audit --no-fund --no-update-notifier --loglevel=error >&2
        cp "$lock" "$installed"
    ) 9<"$1"
}

install "$root/tools/node"
export PATH=$root/tools/node/node_modules/.bin:$PATH
