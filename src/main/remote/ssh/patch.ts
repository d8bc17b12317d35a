import {
  type DashboardCompatResult,
  PATCH_PROGRAM,
  patchInput,
  patchNotRun,
  SERVER_SOURCE,
} from '../../engine-patch/index.ts';
import { WITH_ENGINE } from './engine-command.ts';
import type { SshLine } from './line/line.ts';

const CHECKOUTS = ['~/ostrel-agent', '~/.ostrel/ostrel-agent', '/opt/ostrel', '/opt/ostrel/ostrel-agent'];

/** The checkout that the engine's command belongs to comes first: another one that lies about is not what runs. */
const FIND_SOURCES = `${WITH_ENGINE}
import importlib.util, pathlib, shlex

def named_by_command():
    """The command itself, and the paths in it if it is a launcher."""
    yield engine
    try:
        with open(engine, errors="replace") as file:
            words = shlex.split(file.read(8192), comments=True)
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
`;

/** Patches the engine's server on the host, unless that was done before. Restarts nothing, and never rejects. */
export const ensureSshDashboardCompatibility = (line: SshLine): Promise<DashboardCompatResult> =>
  line
    .python<DashboardCompatResult>(FIND_SOURCES + PATCH_PROGRAM, patchInput('ssh', '~/.ostrel/desktop-compat'))
    .catch((error) => patchNotRun('ssh', error));
