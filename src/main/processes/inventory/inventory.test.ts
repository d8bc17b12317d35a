import { execFileSync, spawn } from 'node:child_process';
import { copyFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { createInstallDesktopInventoryBudget, nativeDesktopInventoryResult } from './index.ts';
import type { InventoryMachine, InventoryObservation } from './types.ts';
import { windowsArgs, wmicRows } from './windows-output.ts';

describe('on this machine, with the application under its own name', () => {
  const folder = mkdtempSync(join(tmpdir(), 'quorvel-inventory-'));
  const quorvel = join(folder, 'quorvel');
  const probe = `
    const { gatewayOwnershipProbe } = await import(${JSON.stringify(join(import.meta.dirname, '../ownership-probe.ts'))});
    console.log(JSON.stringify(await gatewayOwnershipProbe.getDesktopInventoryResult({ remainingMs: 3000 })));`;
  const look = () => JSON.parse(execFileSync(quorvel, ['--input-type=module', '-e', probe], { encoding: 'utf8' }));

  beforeAll(() => copyFileSync(process.execPath, quorvel));
  afterAll(() => rmSync(folder, { recursive: true, force: true }));

  test('helpers are no instances, a second application is one', () => {
    const stay = 'setTimeout(() => {}, 60_000)';
    const helper = spawn(quorvel, ['-e', stay, '--', '--type=worker'], { stdio: 'ignore' });
    expect(look()).toEqual({ instances: [], cause: 'exclusive' });
    const other = spawn(quorvel, ['-e', stay], { stdio: 'ignore' });
    const now = Math.round(Date.now() / 10);
    const { instances, cause } = look();
    expect(cause).toBe('other-desktop-alive');
    expect(instances).toEqual([{ pid: other.pid, startTime: expect.any(Number) }]);
    expect(Math.abs(instances[0].startTime - now)).toBeLessThan(300);
    helper.kill();
    other.kill();
  });
});

const OWN = 'C:\\Apps\\Quorvel.exe';
const row = (pid: number, command = `"${OWN}"`, exe = OWN) => `PC,${command},20260102030405.678900+060,${exe},${pid}`;
const listing = (...rows: string[]) =>
  ['Node,CommandLine,CreationDate,ExecutablePath,ProcessId', ...rows].join('\r\r\n');

const fromScript = JSON.stringify([{ pid: 10, exe: OWN, command: 'q', started: '2026-01-02T03:04:05+01:00' }]);

/** Whoever gives a second answer has the script, too. */
function windows(outputs: (string | Buffer | null)[], given: Partial<InventoryMachine> = {}): InventoryMachine {
  return {
    platform: 'win32',
    pid: 10,
    executable: OWN,
    proc: '',
    systemRoot: 'C:\\Windows',
    script: outputs.length > 1 ? 'C:\\Apps\\resources\\list.wsf' : null,
    exists: () => true,
    realpath(path) {
      if (path.includes('?')) throw new Error('no such file');
      return path;
    },
    spawn: async () => {
      const output = outputs.shift() ?? null;
      return { status: output === null ? 1 : 0, stdout: Buffer.from(output ?? '') };
    },
    ...given,
  };
}

test.each([
  ['only itself', [listing(row(10))], 'exclusive'],
  ['itself and a helper', [listing(row(10), row(11, `"${OWN}" --type=gpu, and more`))], 'exclusive'],
  [
    'another instance, its path in other letters',
    [listing(row(10), row(11, 'q', 'c:\\apps\\QUORVEL.EXE'))],
    'other-desktop-alive',
  ],
  ['not even itself', [listing(row(11))], 'identity-unavailable'],
  ['a pid twice', [listing(row(10), row(10))], 'identity-unavailable'],
  ['an open quote', [listing(row(10), row(11, '"C:\\Apps'))], 'identity-unavailable'],
  ['a day that never was', [listing(row(10).replace('0102', '0230'))], 'invalid-output'],
  ['other columns', ['ProcessId,Node'], 'invalid-output'],
  ['a failed query, and no script', [null], 'query-failed'],
  ['the script after a failed query', [null, fromScript], 'exclusive'],
  ['the script after an answer in another code page', [Buffer.from([0xd5, 0xc5, 0xc8, 0xfd]), fromScript], 'exclusive'],
  [
    'the script after an answer whose letters were lost',
    [listing(row(10, 'q', 'C:\\Users\\??\\Quorvel.exe')), fromScript],
    'exclusive',
  ],
  ['nothing after two failures', [null, null], 'query-failed'],
])('Windows lists %s', async (_, outputs, cause) => {
  const result = await nativeDesktopInventoryResult(undefined, windows(outputs));
  expect(result.cause).toBe(cause);
  expect(result.instances === null).toBe(!['exclusive', 'other-desktop-alive'].includes(cause));
});

test('the script has time of its own when WMIC has used up all of its', async () => {
  const machine = windows([null, fromScript]);
  const answer = machine.spawn;
  const given: number[] = [];
  machine.spawn = async (command, args, limitMs) => {
    given.push(limitMs);
    if (given.length === 1) await new Promise((resolve) => setTimeout(resolve, limitMs + 20));
    return answer(command, args, limitMs);
  };
  const budget = { remainingMs: 200 };
  expect((await nativeDesktopInventoryResult(budget, machine)).cause).toBe('exclusive');
  expect(given[1]).toBeGreaterThan(100);
  expect(budget.remainingMs).toBe(0);
});

test('the budget of an installation runs out for good, and tells where the time went', async () => {
  const seen: InventoryObservation[] = [];
  const budget = createInstallDesktopInventoryBudget((observation) => seen.push(observation));
  const { remainingMs } = budget;
  await nativeDesktopInventoryResult(budget, windows([null, fromScript]));
  expect(seen[0]).toMatchObject({ cause: 'exclusive', transport: 'wmic-cscript', stage: 'rows' });
  expect(budget.remainingMs).toBeLessThan(remainingMs);
  budget.remainingMs = 0;
  expect((await nativeDesktopInventoryResult(budget, windows([listing(row(10))]))).cause).toBe('budget-exhausted');
});

test('WMIC tells the start by the wall clock and its distance from UTC', () => {
  expect(wmicRows(listing(row(7, 'a,b "c"')))).toEqual([
    { pid: 7, exe: OWN, command: 'a,b "c"', started: '2026-01-02T02:04:05.678Z' },
  ]);
});

test.each([
  [String.raw`"C:\a b\q.exe" --x="1 2" ""`, [String.raw`C:\a b\q.exe`, '--x=1 2', '']],
  [String.raw`a\\b c\" \\\"d "e\\"`, [String.raw`a\\b`, 'c"', String.raw`\"d`, 'e\\']],
])('Windows arguments: %s', (command, args) => expect(windowsArgs(command)).toEqual(args));
