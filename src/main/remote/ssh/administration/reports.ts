import type { installChannels } from '../../../../bridge/channels/install.ts';
import type { Handlers } from '../../../../bridge/index.ts';
import { knownLog, logLineCount, MOST_LOG_BYTES, OWN_LOG, profileArgs, readLogs } from '../../../engine-files/index.ts';
import { maskSecrets } from '../../../log/index.ts';
import { sshHost } from '../current.ts';
import { sshRunEngine } from '../engine-command.ts';
import { farProfile } from './far-profile.ts';

/** Only the lines that are wanted cross the line. */
const TAIL = `
import json, os, sys
asked = json.load(sys.stdin.buffer)
try:
    with open(asked["path"], "rb") as file:
        file.seek(max(0, os.fstat(file.fileno()).st_size - ${MOST_LOG_BYTES}))
        lines = file.read(${MOST_LOG_BYTES}).split(b"\\n")
except OSError:
    lines = []
print(json.dumps(b"\\n".join(lines[-asked["count"]:]).decode("utf-8", "replace")))
`;

async function version(): Promise<string | null> {
  const { ok, output } = await sshRunEngine(sshHost().line, ['--version']);
  return (ok && output.trim()) || null;
}

/** A doctor that finds something ends badly, and what it printed is the very report. */
async function report(command: 'doctor' | 'dump', profile?: string): Promise<string> {
  const { ok, output, error } = await sshRunEngine(sshHost().line, [...profileArgs(profile), command]);
  return maskSecrets(ok ? output : output + error);
}

/** What the engine on the host says of itself. */
export const sshReportHandlers = {
  'get-quorvel-version': version,
  'refresh-quorvel-version': version,
  'run-quorvel-doctor': (profile) => report('doctor', profile),
  'run-quorvel-dump': (profile) => report('dump', profile),
  async 'read-logs'(file, lines) {
    if (file === OWN_LOG) return readLogs(file, lines);
    const { line, home } = await farProfile();
    const path = `${home}/logs/${knownLog(file)}`;
    return { content: await line.python<string>(TAIL, { path, count: logLineCount(lines) }), path };
  },
} satisfies Handlers<typeof installChannels>;
