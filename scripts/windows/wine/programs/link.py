"""link.exe PATH TARGET makes a link, link.exe -d PATH removes it: Wine knows none. Used by links.cjs."""
import os
from call import Call, unix


def speak(call: Call) -> None:
    call.folder = "/"
    if call.words[0] == "-d":
        folder, _, name = call.words[1].rpartition("\\")
        call.command = ["rm", "-f", os.path.join(unix(folder + "\\"), name)]
    else:
        path, target = call.words
        call.command = ["ln", "-s", unix(target), unix(path)]
