/**
 * Gives a program that has `home`, `asked` and `output` what the host's system says of a gateway: `process()` is its id
 * or None, and `ports_of_strangers(pid)` are those where only another user listens.
 */
export const GATEWAY_PROCESS = String.raw`
import re, time

def command_and_age(pid):
    try:
        with open("/proc/%d/cmdline" % pid, errors="replace") as command, open("/proc/%d/stat" % pid, "rb") as stat:
            began = int(stat.read().rpartition(b")")[2].split()[19]) / os.sysconf("SC_CLK_TCK")
            # Python 3.6 has no name for CLOCK_BOOTTIME.
            return command.read().replace("\0", " "), time.clock_gettime(7) - began
    except OSError:
        clock, _, command = output("ps", "-ww", "-o", "etime=", "-o", "command=", "-p", str(pid)).strip().partition(" ")
        parts = map(int, re.findall(r"\d+", clock)[::-1])
        return command, sum(part * unit for part, unit in zip(parts, (1, 60, 3600, 86400)))

def process():
    """The record outlives its process. After a reboot its id may be another profile's gateway, or a reader of its log."""
    try:
        with open(home + "/gateway.pid") as file:
            record, written = json.load(file), os.fstat(file.fileno()).st_mtime
        pid = int(record["pid"] if isinstance(record, dict) else record)
    except (OSError, ValueError, LookupError, TypeError):
        return None
    command, age = command_and_age(pid)
    if pid <= 1 or "ostrel" not in command or not re.search(r"gateway(?![\w.-])", command):
        return None
    named = re.search(r" (?:-p|--profile)[ =](\S+)", command)
    # Either will do: the clock may have been set since it began, and OSTREL_HOME chooses a profile without a word.
    is_older_than_record = time.time() - age <= written + 2
    return pid if is_older_than_record or (named[1] if named else "default") == asked["profile"] else None

def ports_of_strangers(pid):
    """Only Linux tells. Whatever root runs could read the key anyway."""
    try:
        trusted = {0, os.geteuid(), os.stat("/proc/%d" % pid).st_uid}
    except OSError:
        return []
    owners = {}
    for table in filter(os.path.exists, ("/proc/net/tcp", "/proc/net/tcp6")):
        with open(table) as file:
            for _, address, _, state, _, _, _, owner, *_ in map(str.split, file):
                if state == "0A":
                    owners.setdefault(int(address[-4:], 16), set()).add(int(owner))
    return [port for port in owners if not owners[port] & trusted]
`;
