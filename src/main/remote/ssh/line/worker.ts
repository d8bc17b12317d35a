import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { isRecord } from '../../../../shared/record.ts';
import { parseJson } from '../../../shared-files/index.ts';
import { RemoteError } from '../../failure.ts';
import { startSsh } from './processes.ts';
import { watchForUpheaval } from './upheaval.ts';
import {
  lineFailure,
  pythonCommand,
  pythonLine,
  type SshLogin,
  type SshOutcome,
  sshArguments,
  startFailure,
} from './words.ts';

/** A long conversation with its pictures fits; a host that never stops talking doesn't. */
const MOST_OUTPUT = 128 << 20;
/** For a line that may have died. */
const PATIENCE_MS = 6000;

/**
 * Waits on the host for programs, so that each costs one journey. What they print comes in pieces, each behind a line
 * with its program's number and its length: a long answer doesn't hold up the others.
 */
const WORKER = `
import json, os, subprocess, sys, threading
turn, unheard = threading.Lock(), set()

def tell(number, piece, **end):
    with turn:
        sys.stdout.buffer.write(json.dumps(dict(end, number=number, length=len(piece))).encode() + b"\\n" + piece)
        sys.stdout.buffer.flush()

def run(number, program, given):
    pipe = subprocess.PIPE
    child = subprocess.Popen([sys.executable, "-c", program], stdin=pipe, stdout=pipe, stderr=pipe)
    errors = []
    listener = threading.Thread(target=lambda: errors.append(child.stderr.read()))
    listener.start()
    try:
        child.stdin.write(given.encode())
        child.stdin.close()
    except OSError:
        pass  # It has ended, and its exit code tells why.
    for piece in iter(lambda: child.stdout.read1(1 << 16), b""):
        if number in unheard:
            break
        tell(number, piece)
    child.stdout.close()
    listener.join()
    tell(number, b"", code=child.wait(), error=errors[0][-(1 << 14):].decode("utf-8", "replace"))

def work(asked):
    try:
        run(**asked)
    except Exception as error:  # no room for another process, for instance
        tell(asked["number"], b"", code=1, error=str(error))

for line in sys.stdin.buffer:
    asked = json.loads(line.decode())
    if "program" in asked:
        threading.Thread(target=work, args=[asked]).start()
    elif not asked:
        tell(0, b"")
    else:
        unheard.add(asked["number"])
os._exit(0)  # What still runs goes on by itself.
`;

interface Job {
  output: Buffer[];
  size: number;
  resolve(outcome: SshOutcome): void;
  reject(error: RemoteError): void;
}

/** The line before a piece. The last one of a program has its exit code. */
interface Head {
  number: number;
  length: number;
  code?: number;
  error?: string;
}

export type SshWorker = ReturnType<typeof startWorker>;

/** One process on the host, which runs programs for as long as the line lasts. */
export function startWorker(login: SshLogin, options: string[], onEnd: () => void) {
  const mark = `${randomUUID()}\n`;
  const { child, said } = startSsh([...sshArguments(login, options), pythonCommand(WORKER, mark)]);
  const jobs = new Map<number, Job>();
  let started = 0;
  let isReady = false;
  let unread = Buffer.alloc(0);
  let heardAt = 0;
  const upheaval = watchForUpheaval();
  let proof: Promise<boolean> | undefined;
  const tell = (message: object) => child.stdin.write(`${JSON.stringify(message)}\n`);

  function settle(number: number): Job | undefined {
    const job = jobs.get(number);
    jobs.delete(number);
    return job;
  }

  /** The program goes on, until it prints more. */
  function stopListening(number: number, reason: RemoteError): void {
    settle(number)?.reject(reason);
    tell({ number });
  }

  function take({ number, length, code, error = '' }: Head, piece: Buffer): void {
    const job = jobs.get(number);
    if (!job) return;
    job.output.push(piece);
    job.size += length;
    if (job.size > MOST_OUTPUT) stopListening(number, new RemoteError('too-large'));
    else if (code !== undefined)
      settle(number)?.resolve({ code, stdout: String(Buffer.concat(job.output)), stderr: error });
  }

  /** Whatever is whole. What the login shell prints by itself stands before the mark. */
  function read(): void {
    if (!isReady) {
      const begin = unread.indexOf(mark);
      if (begin < 0) return;
      isReady = true;
      unread = unread.subarray(begin + mark.length);
    }
    for (let end = unread.indexOf('\n'); end >= 0; end = unread.indexOf('\n')) {
      const head = parseJson(String(unread.subarray(0, end)));
      // Something that the login shell has left running may print too.
      const isHead = isRecord(head) && typeof head.length === 'number';
      const next = end + 1 + (isHead ? Number(head.length) : 0);
      if (unread.length < next) return;
      if (isHead) take(head as unknown as Head, unread.subarray(end + 1, next));
      unread = unread.subarray(next);
    }
  }

  /** Any word from there will do. */
  async function answersSoon(): Promise<boolean> {
    const askedAt = Date.now();
    tell({});
    while (heardAt < askedAt && Date.now() - askedAt < PATIENCE_MS) await wait(20);
    proof = undefined;
    if (heardAt < askedAt) return false;
    upheaval.forget();
    return true;
  }

  child.stdout.on('data', (data: Buffer) => {
    heardAt = Date.now();
    unread = Buffer.concat([unread, data]);
    read();
  });
  function fail(reason: RemoteError): void {
    for (const job of jobs.values()) job.reject(reason);
    jobs.clear();
  }
  child.on('error', () => fail(new RemoteError('ssh-missing')));
  child.on('close', (code) => {
    upheaval.end();
    onEnd();
    fail(isReady ? lineFailure(login, said.stderr) : startFailure(login, code, said.stderr));
  });

  return {
    /** False for a line that is dead, though nobody has cut it. */
    async isAlive(): Promise<boolean> {
      if (!isReady || !upheaval.hasHappened()) return true;
      proof ??= answersSoon();
      return proof;
    },

    /** A time-out (0 is none) ends only this side: the program there goes on. */
    run(program: string, input: unknown, timeoutMs: number): Promise<SshOutcome> {
      const number = ++started;
      const { promise, resolve, reject } = Promise.withResolvers<SshOutcome>();
      jobs.set(number, { output: [], size: 0, resolve, reject });
      tell({ number, program: pythonLine(program), given: JSON.stringify(input) });
      if (timeoutMs === 0) return promise;
      const late = () => new RemoteError('timeout', { seconds: timeoutMs / 1000 }, 'ssh.noAnswer');
      const timer = setTimeout(() => stopListening(number, late()), timeoutMs);
      return promise.finally(() => clearTimeout(timer));
    },
    end: () => void child.kill(),
  };
}
