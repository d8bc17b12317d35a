#!/bin/sh
# Makes Debian's Wine a Windows 10 with the stand-ins of this folder. Runs inside, as root, with node.exe in /opt/wine.
set -eu
export HOME=/root WINEDEBUG=-all
cd /opt/wine
mkdir -p built
build() { x86_64-w64-mingw32-gcc -O2 -municode "$@"; }
for it in chrome:0:-mwindows python:1: pythonw:1:-mwindows powershell:1: netstat:1: wmic:1: link:0:; do
  name=${it%%:*} rest=${it#*:}
  # shellcheck disable=SC2086
  build -DTARGET="\"${name%w}\"" -DPROCESSES="${rest%%:*}" ${rest#*:} -o "built/$name.exe" relay.c -lws2_32 &
done
for name in python pythonw; do build -DPYTHON="\"$name.exe\"" -o "built/launch-$name.exe" launcher.c & done
{
  wineboot -i
  wine reg add 'HKCU\Software\Wine' /v Version /d win10 /f
  wine reg add 'HKCU\Software\Wine\Drivers' /v Graphics /d null /f # installers make windows, and there is no screen
} >/dev/null 2>&1
wait
cp built/launch-python.exe built/launch-ostrel.exe
wineserver -w

C=/root/.wine/drive_c
S=$C/windows/system32
mkdir -p "$C/Python" "$C/Program Files/Google/Chrome/Application"
cp built/chrome.exe "$C/Program Files/Google/Chrome/Application/"
cp built/python.exe built/pythonw.exe "$C/Python/"
cp built/netstat.exe built/link.exe "$S/"
rm -f "$S"/wbem/[Ww][Mm][Ii][Cc].exe
cp built/wmic.exe "$S/wbem/"
cp built/powershell.exe "$S"/[Ww]indows[Pp]ower[Ss]hell/v1.0/

# For new-user.sh.
mkdir fresh
cp -a "$C/users" /root/.wine/user.reg fresh/
