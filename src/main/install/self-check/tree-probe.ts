/**
 * A program for the engine's Python that reads every module of its command line. A module that misses a name of another
 * one tells of old and new files side by side. The checker's guards keep it from writing and from starting processes.
 */
export function guardedTreeProbe(checkerPath: string): string {
  return `
import sys
sys.dont_write_bytecode = True
sys.path[:1] = []  # the working folder, in which anybody may have put a module
import errno, os, runpy
guards = runpy.run_path(${JSON.stringify(checkerPath)})
WRITING = os.O_WRONLY | os.O_RDWR | os.O_CREAT | os.O_TRUNC | os.O_APPEND

def guard(event, args):
    try:
        guards["_guard"](event, args)
    except PermissionError as denied:
        # Windows takes a plain refusal of a temporary file for a name that is taken, and tries for ever.
        plain = denied.errno is None and denied.filename is None and str(denied) == "core import write blocked"
        if sys.platform == "win32" and event == "open" and type(denied) is PermissionError and plain:
            if set(args[1] or "") & set("wax+") or (args[2] or 0) & WRITING:
                raise OSError(errno.EROFS, "core import write blocked") from denied
        raise

sys.addaudithook(guard)
sys.addaudithook(guards["_no_process_guard"])
${BACKEND_TREE_PROBE}`;
}

const BACKEND_TREE_PROBE = `
import importlib, pkgutil
import ostrel_cli, yaml, ostrel_cli.config
mixed = []
for module in pkgutil.iter_modules(ostrel_cli.__path__):
    name = "ostrel_cli." + module.name
    try:
        importlib.import_module(name)
    except ImportError as error:
        if "cannot import name" in str(error):
            mixed.append(f"{name}: {error}")
    except Exception:
        pass  # a module may need what this machine doesn't have
if mixed:
    sys.stderr.write("\\n".join(mixed))
    sys.exit(3)
`;
