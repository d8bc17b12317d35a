#!/bin/sh
# Makes a minimal Debian in the folder $1, from the sources that this system's own apt uses. Takes root.
set -eu
. /etc/os-release
source=$(apt-get indextargets --format '$(REPO_URI)' 'Origin: Debian' "Codename: $VERSION_CODENAME" | head -n 1)
[ -n "$source" ] || { echo "apt knows no source of Debian $VERSION_CODENAME; run apt-get update." >&2; exit 1; }
proxy=
eval "$(apt-config shell proxy Acquire::http::Proxy)"
[ -z "$proxy" ] || export http_proxy="$proxy"
debootstrap --variant=minbase "$VERSION_CODENAME" "$1" "$source" >/dev/null
[ -z "$proxy" ] || echo "Acquire::http::Proxy \"$proxy\";" >"$1/etc/apt/apt.conf.d/proxy"
cp /etc/hosts "$1/etc/hosts"
echo force-unsafe-io >"$1/etc/dpkg/dpkg.cfg.d/throw-away"
printf '#!/bin/sh\nexit 101\n' >"$1/usr/sbin/policy-rc.d" # no service is started
chmod +x "$1/usr/sbin/policy-rc.d"
chmod 755 "$1"
chroot "$1" useradd --create-home person
