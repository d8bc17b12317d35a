/** A network that is nobody's: a desk and its boxes in two namespaces, joined by a cable. Nothing leads out of it. */
import { type ChildProcessWithoutNullStreams, execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { connect, createServer, type NetConnectOpts, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pipeline } from 'node:stream';
import type { Box } from '../peers/box/record.ts';
import { root } from '../scripts/build.ts';

/** Needs Linux, and leave to make namespaces. */
export const canMakeNetworks =
  spawnSync('unshare', ['-rn', 'ip', 'link', 'add', 'desk', 'type', 'veth', 'peer', 'name', 'rack']).status === 0;

type Words = [program: string, words: string[]];

/** A socket in a file can be reached from every network. */
const DOOR = `import { connect, createServer } from 'node:net';
import { pipeline } from 'node:stream';
const [from, to] = process.argv.slice(1).map((it) => JSON.parse(it));
createServer((caller) => {
  const server = connect(to);
  pipeline(caller, server, caller, () => {});
}).listen(from, () => console.log('open'));
process.stdin.resume().on('end', () => process.exit());`;

/** The desk is 10.77.0.10; boxes take other addresses of 10.77.0.0/24. */
export async function createOfficeNetwork() {
  const started: ChildProcessWithoutNullStreams[] = [];
  const doors: Server[] = [];

  /** All of them end with their input, so also with this process. */
  async function begin([program, words]: Words) {
    const child = spawn(program, words);
    started.push(child);
    await once(child.stdout, 'data');
    return child;
  }

  const inside = ({ pid }: { pid?: number }, ...words: string[]): Words => [
    'nsenter',
    ['-t', String(pid), '-U', '-n', '--preserve-credentials', ...words],
  ];
  const configure = (side: { pid?: number }, ...lines: string[]) =>
    execFileSync(...inside(side, 'ip', '-batch', '-'), { input: `${lines.join('\n')}\n` });

  const hold = ['sh', '-c', 'echo; exec cat'];
  const desk = await begin(['unshare', ['-rn', ...hold]]);
  const rack = await begin(inside(desk, 'unshare', '-n', ...hold));
  configure(desk, 'link set lo up', `link add desk type veth peer name rack netns ${rack.pid}`);
  configure(rack, 'link set lo up', 'link set rack up');
  configure(desk, 'address add 10.77.0.10/24 dev desk', 'link set desk up', 'route add default dev desk');

  const door = (side: { pid?: number }, from: object, to: object) =>
    begin(
      inside(side, process.execPath, '--input-type=module', '-e', DOOR, ...[from, to].map((it) => JSON.stringify(it))),
    );
  async function openHere(from: object, to: NetConnectOpts): Promise<void> {
    const server = createServer((caller) => pipeline(caller, connect(to), caller, () => {}));
    await once(server.listen(from), 'listening');
    doors.push(server);
  }
  const host = '127.0.0.1';
  let deskAddress = 10;

  return {
    /** The command line that runs these words at the desk. */
    atDesk: (...words: string[]) => inside(desk, ...words),
    /** Answers once the program has said something. */
    startAtDesk: (...words: string[]) => begin(inside(desk, ...words)),
    /** Leads from this port here to the same one at the desk. */
    async openDoor(port: number): Promise<void> {
      const path = join(tmpdir(), `quorvel-desk-${process.pid}-${port}`);
      await door(desk, { path }, { port, host });
      await openHere({ port, host }, { path });
    },
    /** Leads from this port of 10.77.0.2 to a server here. */
    async openFarDoor(port: number, server: { port: number; host: string }): Promise<void> {
      const path = join(tmpdir(), `quorvel-rack-${process.pid}-${port}`);
      configure(rack, 'address replace 10.77.0.2/24 dev rack');
      await openHere({ path }, server);
      await door(rack, { port, host: '10.77.0.2' }, { path });
    },
    /** As with a computer that is carried elsewhere: what was connected hears nothing any more, and is not told so. */
    moveDesk(): void {
      const before = deskAddress++;
      configure(desk, `address del 10.77.0.${before}/24 dev desk`, `address add 10.77.0.${deskAddress}/24 dev desk`);
      configure(desk, 'route replace default dev desk');
    },
    async startBox(address: string, serial: string) {
      configure(rack, `address replace ${address}/24 dev rack`);
      const box = await begin(
        inside(rack, process.execPath, join(root, 'peers/box/server.ts'), '--address', address, '--serial', serial),
      );
      return {
        /** Answers the paths that it was asked since the last change. */
        async change(news: Partial<Box>): Promise<string[]> {
          box.stdin.write(`${JSON.stringify(news)}\n`);
          const [paths] = await once(box.stdout, 'data');
          return JSON.parse(String(paths));
        },
        stop: () => once(box.stdin.end() && box, 'exit'),
      };
    },
    close() {
      for (const door of doors) door.close();
      for (const child of started) child.stdin.end();
    },
  };
}
