"""Chrome: Debian's Chromium, with the same switches. Its debugging pipes are the files 3 and 4."""
import os
from call import Call, unix

PROFILE = "--user-data-dir="


def speak(call: Call) -> None:
    switches = [PROFILE + unix(it[len(PROFILE):]) if it.startswith(PROFILE) else it for it in call.words]
    profile = next((it[len(PROFILE):] for it in switches if it.startswith(PROFILE)), "")
    call.command = ["/usr/bin/chromium", "--no-sandbox", *switches]
    call.environment |= {"DISPLAY": os.environ.get("DISPLAY", ""), "XDG_RUNTIME_DIR": "/tmp"}
    call.folder = "/"

    def clean_up() -> None:
        """Of the locks that a Chrome for Windows never leaves."""
        for name in ("Lock", "Socket", "Cookie"):
            if os.path.lexists(f"{profile}/Singleton{name}"):
                os.unlink(f"{profile}/Singleton{name}")

    call.clean_up = clean_up
