/** The processes that a test leaves behind, and clears away. */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { endProcessTrees } from '../src/main/processes/index.ts';
import { pathThere } from './on-windows.ts';

function processes(): { pid: number; command: string }[] {
  return execFileSync('ps', ['-ww', '-ax', '-o', 'pid=,args='], { encoding: 'utf8', maxBuffer: 64 << 20 })
    .split('\n')
    .flatMap((line) => {
      const [, pid, command = ''] = /^\s*(\d+) (.*)$/.exec(line) ?? [];
      return pid ? [{ pid: Number(pid), command }] : [];
    });
}

/** The processes of the engines that are installed below a folder: servers, gateways and their workers. */
export const engineProcessesIn = (folder: string) =>
  processes().filter(({ command }) => command.startsWith(`${folder}/`));

/** Commands of those that were given this text, for instance a key, by their environment. */
export const enginesGiven = (text: string, folder: string): string[] =>
  engineProcessesIn(folder).flatMap(({ pid, command }) => {
    try {
      return readFileSync(`/proc/${pid}/environ`, 'latin1').includes(text) ? [command] : [];
    } catch {
      return []; // it has ended meanwhile, as its shorter runs do all the time
    }
  });

/** Also those that a program of the system runs. */
export const endProcessesNaming = (folder: string) =>
  endProcessTrees(() => processes().flatMap(({ pid, command }) => (command.includes(`${folder}/`) ? [pid] : [])));

/** Gateways outlive the application. They are told by their program, since one on its way up has no record yet. */
export const endProcessesIn = (folder: string) =>
  endProcessTrees(() =>
    processes().flatMap(({ pid, command }) =>
      [`${folder}/`, `${pathThere(folder)}\\`].some((start) => command.startsWith(start)) ? [pid] : [],
    ),
  );
