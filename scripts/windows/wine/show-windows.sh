#!/bin/sh
# Has Wine draw its windows on the screen that programs are given. set-up.sh says why it draws none.
export HOME=/root WINEDEBUG=-all
wine reg add 'HKCU\Software\Wine\Drivers' /v Graphics /d x11 /f >/dev/null 2>&1
wineserver -w
