import {
  type DashboardCompatResult,
  PATCH_PROGRAM,
  patchInput,
  patchNotRun,
  SERVER_SOURCE,
} from '../../engine-patch/index.ts';
import { WITH_ENGINE } from './engine-command.ts';
import type { SshLine } from './line/line.ts';

/** Twice the engine's server is loaded, before it is patched for the first time. */
const LIMIT_MS = 60_000;
const CHECKOUTS = ['~/ostrel-agent', '~/.ostrel/ostrel-agent', '/opt/ostrel', '/opt/ostrel/ostrel-agent'];

/** The checkout that the engine's command belongs to comes first: another one that lies about is not what runs. */
const FIND_SOURCES = `${WITH_ENGINE}
import importlib.util, pathlib, shlex

def named_by_command():
    """The command itself, and the paths in it if it is a script."""
    yield engine
    try:
        with open(engine, errors="replace") as file:
            words = shlex.split(file.read(8192).replace("#!", "", 1), comments=True)
    except (OSError, ValueError):
        return
    paths = (os.path.expandvars(os.path.expanduser(word)) for word in words if "\\0" not in word)
    yield from filter(os.path.isabs, paths)

def find_sources():
    for path in map(os.path.realpath, named_by_command() if engine else ()):
        for folder in (path, *pathlib.Path(path).parents):
            yield os.path.join(folder, "${SERVER_SOURCE}")
    try:
        yield importlib.util.find_spec("ostrel_cli.web_server").origin
    except Exception:
        pass  # This Python doesn't have the engine.
    for folder in ${JSON.stringify(CHECKOUTS)}:
        yield os.path.expanduser(folder + "/${SERVER_SOURCE}")

sources = find_sources()

def pythons(path):
    """One that a launcher names, those beside the commands, and those of the checkout, whose links must stay links."""
    named = list(named_by_command()) if engine else []
    folders = [os.path.dirname(it) for name in named for it in (name, os.path.realpath(name))]
    checkout = os.path.dirname(os.path.dirname(path))
    found = [name for name in named if os.path.basename(name).startswith("python")]
    found += [os.path.join(folder, "python") for folder in folders]
    found += [os.path.join(checkout, venv, "bin/python") for venv in (".venv", "venv")]
    return [it for it in found + [sys.executable] if os.path.isfile(it) and os.access(it, os.X_OK)]
`;

const refused = new WeakMap<SshLine, string>();

/** Patches the engine's server on the host, unless that was done before. Restarts nothing, and never rejects. */
export async function ensureSshDashboardCompatibility(line: SshLine): Promise<DashboardCompatResult> {
  const input = patchInput('ssh', '~/.ostrel/desktop-compat', refused.get(line));
  try {
    const result = await line.python<DashboardCompatResult>(FIND_SOURCES + PATCH_PROGRAM, input, LIMIT_MS);
    if (result.refused) refused.set(line, result.refused);
    return result;
  } catch (error) {
    return patchNotRun('ssh', error);
  }
}
