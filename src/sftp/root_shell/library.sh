
# What root's scripts are made of on a host without Python 3. Other accounts may swap an entry for a link, move a
# folder away or hard-link somebody else's file at any moment. So each decision is made on a folder that is held open,
# or on a hard link in a private folder of root's, and each name is relative to these: never use a full path here.
#
# Descriptors: 3 is the working folder, 4 an archive's private folder, 5 the folder that is being staged.
# Statuses: 1 failed, 2 gone, 4 swapped, 5 refused by rule, 6 an archive that lacks files.
# A word in capitals between two at signs becomes a quoted text before the script is sent.

velith_protected_hardlinks=@PROTECTED_HARDLINKS@

# Whether accounts can hard-link files that they don't own. A host that doesn't tell counts as one where they can.
velith_foreign_links() {
    velith_ph=
    { read -r velith_ph <"$velith_protected_hardlinks"; } 2>/dev/null
    [ "$velith_ph" != 1 ]
}

velith_stat() {
    set -f
    set -- $(ls -ldn -- "$1" 2>/dev/null)
    set +f
    [ $# -ge 4 ] || return 1
    st_mode=$1 st_links=$2 st_uid=$3 st_gid=$4
}

# Prints a mode of ls in octal.
velith_perm() {
    velith_rest=${1#?}
    velith_bits=0
    for velith_bit in 256 128 64 32 16 8 4 2 1; do
        case $velith_rest in [rwxst]*) velith_bits=$((velith_bits + velith_bit)) ;; esac
        case $velith_bit:$velith_rest in
            64:[sStT]*) velith_bits=$((velith_bits + 2048)) ;;
            8:[sStT]*) velith_bits=$((velith_bits + 1024)) ;;
            1:[sStT]*) velith_bits=$((velith_bits + 512)) ;;
        esac
        velith_rest=${velith_rest#?}
    done
    printf %o "$velith_bits"
}

# GID UID. Whether nobody but that account and root is in the group. Lines that begin with + or - bring in the accounts
# of a network directory, which can't be seen from here.
velith_private_group() {
    awk -F: -v gid="$1" -v uid="$2" '
        /^[+-]/ { shared = 1; next }
        FILENAME == "/etc/passwd" {
            if ($3 == uid) { accounts++; account = $1; primary = $4 }
            else if ($4 == gid && $3 != 0) shared = 1
            next
        }
        $3 == gid {
            if (groups++ && $1 != group) shared = 1
            group = $1
            members = members "," $4
        }
        END {
            if (shared || accounts != 1 || primary != gid || !groups || group != account) exit 1
            for (i = split(members, member, ","); i > 0; i--)
                if (member[i] != "" && member[i] != account && member[i] != "root") exit 1
        }' /etc/passwd /etc/group 2>/dev/null
}

# UID. Whether only that account and root can change the folder that velith_stat described last.
velith_only_owner_writes() {
    [ "$st_uid" = "$1" ] || [ "$st_uid" = 0 ] || return 1
    case $st_mode in
        ????????w*) return 1 ;;
        ?????w*) velith_private_group "$st_gid" "$1" ;;
    esac
}

# Without "command", an exec that fails would end the shell.
velith_anchor() {
    { command exec 3<.; } 2>/dev/null && [ . -ef /proc/self/fd/3 ]
}

velith_enter() {
    velith_child=$1
    set -f
    set -- $(ls -ldin -- "./$velith_child" 2>/dev/null)
    set +f
    case ${2-} in
        d*) velith_inode=$1 ;;
        l*) printf '%s\n' @ENTERED_ELSEWHERE@; return 4 ;;
        *) return 2 ;;
    esac
    cd -P -- "./$velith_child" 2>/dev/null || return 2
    set -f
    set -- $(ls -ldin . 2>/dev/null)
    set +f
    # The parent alone isn't proof: in a sticky folder, an account can swap its own entry for a link to its neighbour's.
    if [ "${1-}" != "$velith_inode" ] || ! [ .. -ef /proc/self/fd/3 ]; then
        printf '%s\n' @ENTERED_ELSEWHERE@
        return 4
    fi
    exec 3<.
}

# Only the empty folder that the caller has just made passes, not another one of root's that was put in its place.
velith_enter_private() {
    cd -P -- "./$1" 2>/dev/null || return 1
    velith_is_fresh=
    if velith_stat . && [ .. -ef /proc/self/fd/3 ] && [ -O . ]; then
        # A folder inherits the set-group-id bit from its parent.
        case $st_mode in drwx--[-S]---*) velith_is_fresh=yes ;; esac
    fi
    for velith_entry in * .[!.]* ..?*; do
        if [ -e "./$velith_entry" ] || [ -L "./$velith_entry" ]; then velith_is_fresh=; fi
    done
    [ -n "$velith_is_fresh" ] && return 0
    printf '%s\n' @ENTERED_ELSEWHERE@
    return 4
}

velith_refuse() {
    printf '%s\n' "$1"
    exit "$2"
}

velith_walk_ready() {
    command -v rm >/dev/null 2>&1 && command -v rmdir >/dev/null 2>&1 && velith_anchor
}

velith_remove() {
    if [ -L "./$1" ] || [ ! -d "./$1" ]; then
        rm -f -- "./$1"
        return
    fi
    (
        velith_enter "$1"
        case $? in
            0) ;;
            2) if [ -e "./$1" ] || [ -L "./$1" ]; then exit 1; else exit 0; fi ;;
            *) exit 4 ;;
        esac
        velith_left=
        for velith_entry in * .[!.]* ..?*; do
            [ -e "./$velith_entry" ] || [ -L "./$velith_entry" ] || continue
            velith_remove "$velith_entry" && continue
            [ $? != 4 ] || exit 4
            velith_left=yes
        done
        [ -z "$velith_left" ]
    ) || return
    rmdir -- "./$1" 2>/dev/null && return 0
    [ -e "./$1" ] || [ -L "./$1" ] || return 0
    rmdir -- "./$1"
    return 1
}

velith_chmod_ready() {
    for velith_tool in ls ln mkdir rmdir rm chmod awk; do
        command -v "$velith_tool" >/dev/null 2>&1 || return 1
    done
    velith_anchor
}

# Prints the new mode of what velith_stat described last. With fewer digits, GNU chmod would keep a folder's
# set-group-id bit.
velith_new_mode() {
    printf '00%o' "$((0$mode | 0$(velith_perm "$st_mode") & 0$kept))"
}

velith_chmod_dir() (
    velith_enter "$name"
    case $? in
        0) ;;
        2) velith_refuse "No such file or directory: $shown" 2 ;;
        *) exit 4 ;;
    esac
    [ -n "$listed_uid" ] || velith_refuse @DIR_OWNER_UNLISTED@ 5
    velith_stat . || exit 1
    [ "$st_uid" = "$listed_uid" ] || velith_refuse @OWNER_CHANGED@ 4
    chmod "$(velith_new_mode)" .
)

# chmod follows links, so it gets a second name of the file in a folder where nobody can swap it.
velith_chmod_file() (
    velith_enter_private "$q" || exit
    trap 'rm -f -- "./$e"' EXIT
    if ! ln -- "../$name" "./$e" 2>/dev/null; then
        [ -e "../$name" ] || [ -L "../$name" ] || velith_refuse "No such file or directory: $shown" 2
        velith_refuse "As root without Python 3, permissions are changed through a hard link, which this file system does not allow: $shown" 1
    fi
    velith_stat "./$e" || exit 1
    case $st_mode in
        -*) ;;
        l*) velith_refuse "Refusing to change the permissions of a symbolic link: $shown" 5 ;;
        *) velith_refuse "As root, permissions are changed on files and folders only: $shown" 5 ;;
    esac
    [ -z "$listed_uid" ] || [ "$st_uid" = "$listed_uid" ] || velith_refuse @OWNER_CHANGED@ 4
    velith_owner=$st_uid
    velith_mode=$(velith_new_mode)
    if [ "$st_links" -gt 2 ]; then
        [ -n "$listed_uid" ] || velith_refuse @HARD_LINK_UNLISTED@"$shown" 5
        velith_stat .. || exit 1
        velith_only_owner_writes "$velith_owner" || velith_refuse @HARD_LINK_SHARED_FOLDER@"$shown" 5
    elif velith_foreign_links; then
        # Whoever planted a hard link here may have removed the file's other name since, so the count proves nothing.
        velith_stat .. || exit 1
        velith_only_owner_writes "$velith_owner" || velith_refuse @FOREIGN_LINK_SHARED_FOLDER@"$shown" 5
    fi
    chmod "$velith_mode" "./$e"
)

velith_chmod() {
    [ ! -L "./$name" ] || velith_refuse "Refusing to change the permissions of a symbolic link: $shown" 5
    if [ -d "./$name" ]; then
        velith_chmod_dir
        return
    fi
    [ -e "./$name" ] || velith_refuse "No such file or directory: $shown" 2
    mkdir -m 700 -- "./$q" || exit 1
    velith_chmod_file
    velith_status=$?
    rmdir -- "./$q" 2>/dev/null
    return "$velith_status"
}

# Each file that the owner rule leaves out is a line in "left_out": a subshell can't count in a variable.
velith_stage() {
    if [ -d "./$1" ] && [ ! -L "./$1" ]; then
        mkdir -- "/proc/self/fd/5/$1" || return 1
        (
            velith_enter "$1"
            case $? in
                0) ;;
                2)
                    rmdir -- "/proc/self/fd/5/$1"
                    if [ -e "./$1" ] || [ -L "./$1" ]; then exit 1; else exit 0; fi
                    ;;
                *) exit 4 ;;
            esac
            exec 5<"/proc/self/fd/5/$1"
            for velith_entry in * .[!.]* ..?*; do
                [ -e "./$velith_entry" ] || [ -L "./$velith_entry" ] || continue
                velith_stage "$velith_entry" || exit
            done
            velith_stat . || exit 1
            chown "$st_uid:$st_gid" /proc/self/fd/5/. || exit 1
            # With fewer digits, GNU chmod would keep an inherited set-group-id bit.
            chmod "00$(velith_perm "$st_mode")" /proc/self/fd/5/. || exit 1
            touch -r . /proc/self/fd/5/. 2>/dev/null
            exit 0
        )
        return
    fi
    if ! ln -- "./$1" "/proc/self/fd/5/$1" 2>/dev/null; then
        [ -e "./$1" ] || [ -L "./$1" ] || return 0
        printf '%s\n' "As root without Python 3, an archive is built from hard links, which this file system does not allow (or the file is on another one): $1"
        return 1
    fi
    velith_stat "/proc/self/fd/5/$1" || return 1
    case $st_mode in
        l*) return 0 ;;
        -*)
            [ "$st_uid" != "$session_uid" ] || return 0
            if [ "$st_links" -le 2 ]; then
                velith_foreign_links || return 0
                velith_owner=$st_uid
                velith_stat . || return 1
                if velith_only_owner_writes "$velith_owner" || velith_only_owner_writes "$session_uid"; then return 0; fi
            fi
            echo >>/proc/self/fd/4/left_out || return 1
            ;;
    esac
    rm -f -- "/proc/self/fd/5/$1"
}

# ARCHIVE. Holds it as descriptor 3. In its place another account may have put a link to a file that only root can
# read, and what is unpacked could be read by everybody.
velith_hold_archive() {
    { command exec 3<"./$1"; } 2>/dev/null && velith_stat "./$1" || return 0 # the tool will say what is wrong
    velith_owner=$st_uid
    case $st_mode in
        l*) [ "$velith_owner" = 0 ] ;;
        *) [ "$st_links" = 1 ] || ! velith_foreign_links || { velith_stat . && velith_only_owner_writes "$velith_owner"; } ;;
    esac && { [ ! -e /proc/self/fd/3 ] || [ "./$1" -ef /proc/self/fd/3 ]; } ||
        velith_refuse "As root, an archive is not opened through a link that another account may have made: $1" 5
    [ ! -e /proc/self/fd/3 ] || arch=/proc/self/fd/3
}

# BUILT PLACE NAME. Gives the file BUILT the name PLACE by a hard link, which never replaces anything. BUILT must have a
# name that nothing else on the host has: a link that landed in a folder is removed by a path that others can change.
velith_place() {
    if velith_said=$(ln -n -- "$1" "$2" 2>&1); then
        [ ! -L "$2" ] && [ "$1" -ef "$2" ] && return 0
        # A folder has taken the name, and ln has put the link inside it.
        if [ "$1" -ef "$2/${1##*/}" ]; then rm -f -- "$2/${1##*/}"; fi
    fi
    if [ -e "$2" ] || [ -L "$2" ]; then velith_said="Archive already exists: $3"; fi
    printf '%s' "$velith_said"
    return 1
}

# COUNT. Tells how many files were left out, if any: somebody who takes the archive for whole may delete the originals.
velith_tell_left_out() {
    [ "${1:-0}" != 0 ] || return 0
    printf '%s' "The archive was made, but files were left out: $1. "@LEFT_OUT_RULE@
    return 6
}

velith_archive() (
    velith_enter_private "$q" || exit
    exec 4<.
    velith_built=$q.$format
    trap 'cd -P /proc/self/fd/4 && rm -rf -- ./t "./$velith_built" ./tar.status ./left_out' EXIT
    mkdir -- ./t && : >./left_out || exit 1
    exec 5<./t
    cd -P /proc/self/fd/3 && [ . -ef /proc/self/fd/3 ] || exit 1
    for velith_source do
        velith_stage "$velith_source" || exit
    done

    cd -P /proc/self/fd/5 || exit 1
    # zip takes a bare "-" for its standard input, even after "--".
    if [ "$format" = tar.gz ]; then velith_prefix=; else velith_prefix=./; fi
    for velith_source do
        shift
        if [ -e "./$velith_source" ] || [ -L "./$velith_source" ]; then set -- "$@" "$velith_prefix$velith_source"; fi
    done
    if [ $# = 0 ]; then
        printf '%s' @NOTHING_STAGED@
        exit 1
    fi
    if [ "$format" = tar.gz ]; then
        { tar -cf - -- "$@"; echo $? >../tar.status; } | gzip -c >"../$velith_built" || exit 1
        read -r velith_status <../tar.status && [ "$velith_status" = 0 ] || exit 1
    else
        zip -ryq "../$velith_built" -- "$@" || exit 1
    fi

    cd -P /proc/self/fd/4 || exit 1
    velith_place "./$velith_built" "../$out" "$out" || exit 1
    velith_count=0
    while read -r velith_line; do velith_count=$((velith_count + 1)); done <./left_out
    velith_tell_left_out "$velith_count"
)
