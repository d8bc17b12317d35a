/*
 * Builds one Python program that carries out a start, stop, restart or mere status request on the
 * SSH host and then prints the resulting state as JSON. The process helpers are spliced in after
 * `home`, `asked` and `output` are set, since they use them, and they bring the `time` import that
 * `until` needs. A managed gateway that runs is restarted by a single systemd verb; any other
 * running one is stopped first and started once it is gone, and one that doesn't run is only
 * started. A step that fails exits with a message, so no state is printed then.
 */
import { WITH_ENGINE } from './engine-command.ts';
import { GATEWAY_PROCESS } from './gateway-process.ts';

/** Touched on the host by each update, whichever of the engine's files that has changed. */
export const UPDATE_MARK = '~/.ostrel/desktop-compat/engine-updated';

/**
 * Measured after the action, so it describes what the action left behind. With a record written at
 * 100 and a clock at 300, an update mark of 200 makes the gateway outdated, while a mark of 400
 * lies in the future and is ignored.
 */
export interface GatewayState {
  /**
   * For a systemd unit this is true only if `is-active` answers exactly `active`, so one that is
   * still activating counts as not running. Without a unit it means that `process()` found an id.
   * The unit is looked for only when `words` is empty; a request with profile words goes by the
   * record alone.
   */
  runs: boolean;
  /**
   * Null when the record is missing, unreadable or names a process that doesn't pass as this
   * profile's gateway. That is checked apart from `runs`, so a systemd gateway can run with a null
   * id; `isOutdated` is then false and `foreignPorts` empty, whatever the files say.
   */
  pid: number | null;
  /** It began before the last update or the last change of the file `source`, and so runs older code. */
  isOutdated: boolean;
  /** While it runs: where another user of the host listens. */
  foreignPorts: number[];
}

/**
 * Tells whether a gateway runs, after starting, stopping or restarting it if asked; none of these ends with the line. What
 * systemd manages is left to systemd.
 */
export const GATEWAY_PROGRAM = `${WITH_ENGINE}
import signal, socket
UNIT = "ostrel.service"
home, action = asked["home"], asked["action"]

def run(words):
    pipe = subprocess.PIPE
    return subprocess.run(words, stdin=subprocess.DEVNULL, stdout=pipe, stderr=pipe, encoding="utf-8", errors="replace")

def output(*words):
    try:
        return run(words).stdout
    except FileNotFoundError:
        return ""
${GATEWAY_PROCESS}
units = "" if asked["words"] else output("systemctl", "list-unit-files", UNIT)
managed = any(line.startswith(UNIT) for line in units.splitlines())

def systemd(verb):
    reason = ""
    for way in ([], ["sudo", "-n"]):
        if way and not shutil.which("sudo"):
            break
        done = run(way + ["systemctl", "--no-ask-password", verb, UNIT])
        if done.returncode == 0:
            return
        reason = reason or " ".join(done.stderr.split())
    sys.exit("systemd did not %s %s for this login: %s" % (verb, UNIT, reason))

def runs():
    return output("systemctl", "is-active", UNIT).strip() == "active" if managed else bool(process())

def listens():
    with socket.socket() as probe:
        return probe.connect_ex(("127.0.0.1", asked["port"])) == 0

def until(condition, failure, seconds=40):
    end = time.monotonic() + seconds
    while not condition():
        if time.monotonic() > end:
            sys.exit(failure)
        time.sleep(0.1)

def start():
    # One that has just ended may hold it for another moment.
    until(lambda: not listens(), "port %d is held by another program" % asked["port"], 3)
    launch("start")

def launch(verb):
    child, before = None, process()
    if managed:
        systemd(verb)
    else:
        os.makedirs(home + "/logs", exist_ok=True)
        log = os.open(home + "/logs/gateway-start.log", os.O_WRONLY | os.O_CREAT | os.O_TRUNC, 0o600)
        env = dict(os.environ, API_SERVER_ENABLED="true", API_SERVER_PORT=str(asked["port"]))
        env.pop("API_SERVER_KEY", None)
        child = subprocess.Popen([engine] + asked["words"] + ["gateway"], env=env, start_new_session=True,
                                 stdin=subprocess.DEVNULL, stdout=log, stderr=log)
    failure = "the gateway did not start; see " + (UNIT if managed else home + "/logs/gateway-start.log")
    def is_up():
        # The one that ends may listen for another moment.
        return listens() and runs() and (not before or process() not in (None, before))
    until(lambda: (child and child.poll()) or is_up(), failure)
    if not runs():
        sys.exit(failure)

def stop():
    if managed:
        systemd("stop")
    else:
        for pid in filter(None, [process()]):
            os.kill(pid, signal.SIGTERM)
    # One that ended later than that would have nobody to start it again.
    until(lambda: not runs(), "the gateway did not stop", 900 if action == "restart" else 40)

def older_than(change):
    """A gateway writes its record as it starts. A file from the future would have it restarted for ever."""
    return os.path.exists(change) and os.path.getmtime(home + "/gateway.pid") < os.path.getmtime(change) <= time.time()

if action == "restart" and managed and runs():
    launch("restart")
elif action in ("stop", "restart") and runs():
    stop()
if action in ("start", "restart") and not runs():
    start()
pid, changes = process(), filter(None, [asked.get("source"), os.path.expanduser("${UPDATE_MARK}")])
print(json.dumps({"runs": runs(), "pid": pid, "isOutdated": bool(pid) and any(map(older_than, changes)),
                  "foreignPorts": ports_of_strangers(pid) if pid else []}))
`;
