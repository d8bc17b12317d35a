/**
 * Servers end with the application, whatever ends it. Each carries a mark in its environment from its first instant,
 * which its workers inherit: so they are found without any record, under any data root, and after their parent has gone.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import type { Socket } from 'node:net';
import { runProbe } from '../processes/index.ts';
import { enginePaths } from '../profile-paths/index.ts';

const MARK = 'QUORVEL_SERVER_MARK';
const ROOT_MARK = 'QUORVEL_ROOT_WORK_MARK';
/** The exit code that says: some are at work, or have resisted their end. */
const FOUND = 3;
/** The marks of this run begin so. */
const RUN = `${process.pid}:${randomUUID()}:`;

/**
 * Finds the processes of this engine's interpreter whose application has ended, whose mark begins as an argument does,
 * or whose work one names, with all below them. What else the agent has opened for the user isn't among them, nor is a
 * gateway that it has started.
 */
const FIND_LEFTOVERS = `
import contextlib, psutil, re, sys

ended = tuple(sys.argv[1:])
me = psutil.Process()
programs = {sys.executable, me.cmdline()[0]}  # on some systems the interpreter goes on under another name
programs |= {re.sub(r"python(?=[\\d.]*exe$)", "pythonw", it) for it in programs}  # Windows' one without a console

def is_gateway(process):
    return any("gateway" in verbs(words) and "serve" not in words and words[0] in programs
               for words in map(command_line, [process, *process.parents()]))

def verbs(words):  # an agent may have any name
    return [word for before, word in zip(words, words[1:]) if before not in ("-p", "--profile")]

def agents(process):  # one command may begin the work of several
    words = command_line(process)
    return [word for before, word in zip(words, words[1:]) if before in ("-p", "--profile")]

def command_line(process):
    with contextlib.suppress(psutil.Error):
        return process.cmdline() or [""]
    return [""]

def has_owner(process, mark):
    try:
        owner = psutil.Process(int(mark.split(":")[0]))
        return owner.status() != psutil.STATUS_ZOMBIE and owner.create_time() <= process.create_time()
    except psutil.NoSuchProcess:
        return False

left, at_work = set(), False
for process in psutil.process_iter():
    with contextlib.suppress(psutil.Error, ValueError):
        given = process.environ() if process != me and command_line(process)[0] in programs else {}
        mark = given.get("${MARK}")
        works = given.get("${ROOT_MARK}", "").split("\\n")
        works += [f"{works[0]}|{agent}" for agent in agents(process)]
        is_named = any(work in ended for work in works)
        if is_named or mark and (mark.startswith(ended) or not has_owner(process, mark)):
            left.update(found for found in [process, *process.children(True)] if not is_gateway(found))
            at_work |= is_named and process in left
`;
const SOME_WORK = `${FIND_LEFTOVERS}
sys.exit(${FOUND} if at_work else 0)
`;
const END_LEFTOVERS = `${FIND_LEFTOVERS}
for end in (psutil.Process.terminate, psutil.Process.kill):
    for process in left:
        with contextlib.suppress(psutil.Error):
            end(process)  # refuses when the pid has become another's
    left = psutil.wait_procs(left, 0.3)[1]
sys.exit(${FOUND} if any(command_line(process)[0] for process in left) else 0)  # a zombie has none
`;

let isGuarded = false;

/** Marks the environment of a server that is about to start. `watch` ends its workers should it end by itself. */
export function markServer(env: NodeJS.ProcessEnv) {
  const mark = `${RUN}${randomUUID()}`;
  env[MARK] = mark;
  // Windows ends the children of this process with it.
  if (process.platform !== 'win32' && !isGuarded) startGuard();
  return function watch(proc: ChildProcess): Promise<void> {
    return new Promise((resolve) => {
      proc
        .once('exit', () => resolve(proc.killed ? undefined : endLeftovers([mark]).then(() => {})))
        .once('error', () => resolve());
    });
  };
}

/** For what is left all the same, as when the guard was killed too. */
export const endLeftoverServers = async () => void (await endLeftovers([]));

/** A work is named by its agent, and may be a part of what that one does. */
const nameOf = (work: string[]) => [enginePaths.OSTREL_HOME, ...work].join('|');

/**
 * Marks a command that gets the root's credentials. It and its workers may outlive the application, but neither the root
 * nor the agents whose work it is.
 */
export function markRootWork(env: NodeJS.ProcessEnv, ...works: string[][]): NodeJS.ProcessEnv {
  const names = works.flatMap((work) => work.map((_, last) => nameOf(work.slice(0, last + 1))));
  return Object.assign(env, { [ROOT_MARK]: [nameOf([]), ...names].join('\n') });
}

/** Ends what the root has at work, or only this of it. An engine that can't even look holds nobody up. */
export async function endRootWork(...work: string[]): Promise<{ clean: boolean }> {
  return { clean: (await endLeftovers([nameOf(work)]))?.status !== FOUND };
}

/** Whether the root, or only this of it, has a command at work: a run or a task. Rejects when nobody could look. */
export async function hasRootWork(...work: string[]): Promise<boolean> {
  const { status } = await runOnLeftovers(SOME_WORK, [nameOf(work)]);
  if (status === null) throw new Error('the processes could not be looked at');
  return status === FOUND;
}

const endLeftovers = (marks: string[]) => runOnLeftovers(END_LEFTOVERS, marks);

const runOnLeftovers = (program: string, marks: string[]) =>
  runProbe(enginePaths.OSTREL_PYTHON, ['-B', '-c', program, ...marks], 10_000, { cwd: enginePaths.OSTREL_REPO });

/** A shell that waits on a pipe which only this process holds: the system closes it, however the process ends. */
function startGuard(): void {
  isGuarded = true;
  const started = spawn('/bin/sh', ['-c', 'read -r _; exec "$INTERPRETER" -B -c "$PROGRAM" "$RUN"'], {
    cwd: '/',
    env: { INTERPRETER: enginePaths.OSTREL_PYTHON, PROGRAM: END_LEFTOVERS, RUN },
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  });
  const forget = () => {
    isGuarded = false; // the next server brings another
  };
  started.once('exit', forget).once('error', forget).unref();
  (started.stdin as Socket | null)?.unref();
}
