#!/bin/sh
# Gives a kept machine a new user, whatever became of the last one.
cd /root/.wine
rm -rf drive_c/users drive_c/links.txt
cp -a /opt/wine/fresh/users drive_c/
cp /opt/wine/fresh/user.reg .
