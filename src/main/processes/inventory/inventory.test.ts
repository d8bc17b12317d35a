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

function windows(outputs: (string | null)[], given: Partial<InventoryMachine> = {}): InventoryMachine {
  return {
    platform: 'win32',
    pid: 10,
    executable: OWN,
    proc: '',
    systemRoot: 'C:\\Windows',
    script: 'C:\\Apps\\resources\\list.wsf',
    exists: () => true,
    realpath: (path) => path,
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
  ['a failed query, and no script', [null, null], 'query-failed'],
  [
    'the script after a failed query',
    [null, JSON.stringify([{ pid: 10, exe: OWN, command: 'q', started: '2026-01-02T03:04:05+01:00' }])],
    'exclusive',
  ],
])('Windows lists %s', async (_, outputs, cause) => {
  const result = await nativeDesktopInventoryResult(undefined, windows(outputs));
  expect(result.cause).toBe(cause);
  expect(result.instances === null).toBe(!['exclusive', 'other-desktop-alive'].includes(cause));
});

test('the budget of an installation runs out for good, and tells where the time went', async () => {
  const seen: InventoryObservation[] = [];
  const budget = createInstallDesktopInventoryBudget((observation) => seen.push(observation));
  const answer = JSON.stringify([{ pid: 10, exe: OWN, command: 'q', started: '2026-01-02T03:04:05Z' }]);
  await nativeDesktopInventoryResult(budget, windows([null, answer]));
  expect(seen[0]).toMatchObject({ cause: 'exclusive', transport: 'wmic-cscript', stage: 'rows' });
  expect(budget.remainingMs).toBeLessThan(3000);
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
