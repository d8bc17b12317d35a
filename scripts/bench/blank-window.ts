/** The floor for the application's start: a Node process that opens a browser window over the debugging pipe, no more. */
import { spawn } from 'node:child_process';
import type { Readable } from 'node:stream';

const [program = '', ...flags] = process.argv.slice(2);
const browser = spawn(program, flags, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] });
(browser.stdio[4] as Readable).resume();
browser.on('exit', () => process.exit());
