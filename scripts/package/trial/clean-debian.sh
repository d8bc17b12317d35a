#!/bin/sh
# Makes a minimal Debian in the folder $1, from the sources that this system's own apt uses: the same release, or $2.
# Takes root.
set -eu
. /etc/os-release
own_source() {
  apt-get indextargets --format '$(REPO_URI)' 'Origin: Debian' "Codename: $VERSION_CODENAME" | head -n 1
}
[ -n "$(own_source)" ] || apt-get update -qq
source=$(own_source)
[ -n "$source" ] || { echo "apt knows no source of Debian $VERSION_CODENAME." >&2; exit 1; }
proxy=
eval "$(apt-config shell proxy Acquire::http::Proxy)"
[ -z "$proxy" ] || export http_proxy="$proxy"
mkdir -p "$1/etc/dpkg/dpkg.cfg.d"
echo force-unsafe-io >"$1/etc/dpkg/dpkg.cfg.d/throw-away" # nothing waits for the disk
debootstrap --variant=minbase "${2:-$VERSION_CODENAME}" "$1" "$source"
[ -z "$proxy" ] || echo "Acquire::http::Proxy \"$proxy\";" >"$1/etc/apt/apt.conf.d/proxy"
echo 'Acquire::Retries "3";' >"$1/etc/apt/apt.conf.d/retries"
cp /etc/hosts "$1/etc/hosts"
printf '#!/bin/sh\nexit 101\n' >"$1/usr/sbin/policy-rc.d" # no service is started
chmod 755 "$1" "$1/usr/sbin/policy-rc.d"
chroot "$1" useradd --create-home person
