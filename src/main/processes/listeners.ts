import { nativeLinuxListeningPids } from './linux-listeners.ts';
import { PROBE_MS, runProbe } from './run-probe.ts';

/** The processes that listen on a TCP port; null when that can't be said for sure. `likely` is looked at first. */
export async function probeGatewayListeningPids(
  port: number,
  platform: NodeJS.Platform = process.platform,
  likely?: number,
): Promise<number[] | null> {
  if (!isPort(port)) return null;
  if (platform === 'linux') return nativeLinuxListeningPids(port, { likely, limitMs: PROBE_MS });
  if (platform === 'darwin') {
    const { status, output } = await run('/usr/sbin/lsof', ['-nP', '-a', `-iTCP:${port}`, '-sTCP:LISTEN', '-Fp']);
    if (status === 1) return []; // nothing matches
    return status === 0 ? parseLsofListenerPids(output) : null;
  }
  if (platform === 'win32') {
    const { status, output } = await run('netstat.exe', ['-ano', '-p', 'tcp']);
    return status === 0 ? parseNetstatListenerPids(output, port) : null;
  }
  return null;
}

const isPort = (port: number) => Number.isInteger(port) && port >= 1 && port <= 65535;

async function run(command: string, args: string[]): Promise<{ status: number | null; output: string }> {
  const { status, stdout } = await runProbe(command, args, PROBE_MS);
  return { status, output: stdout.toString() };
}

/** Reads one field a line; those with a pid begin with "p". */
export function parseLsofListenerPids(output: string): number[] | null {
  const pids = output
    .split(/\r?\n/)
    .filter((line) => line.startsWith('p'))
    .map((line) => (/^p\d+$/.test(line) ? Number(line.slice(1)) : Number.NaN));
  return pids.every(isPid) ? [...new Set(pids)] : null;
}

export function parseNetstatListenerPids(output: string, port: number): number[] {
  const pids = output.split(/\r?\n/).flatMap((line) => {
    const [protocol = '', local = '', remote = '', state = '', pid = ''] = line.trim().split(/\s+/);
    // Windows translates the state; whoever listens has nobody at the other end, in every language.
    const isListener = state.toUpperCase() === 'LISTENING' || remote.endsWith(':0');
    const listens = protocol.toUpperCase() === 'TCP' && isListener;
    // An IPv6 address holds colons of its own.
    const fits = listens && Number(local.slice(local.lastIndexOf(':') + 1)) === port;
    return fits && isPid(Number(pid)) ? [Number(pid)] : [];
  });
  return [...new Set(pids)];
}

const isPid = (value: number) => Number.isSafeInteger(value) && value > 0;
