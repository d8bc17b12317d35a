import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createInstallationOrigin, type InstallationMachine } from './installation-origin.ts';

let home: string;
let machine: InstallationMachine;
let claimFile: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'quorvel-origin-'));
  const localAppData = join(home, 'local');
  machine = { platform: 'win32', home, userData: join(home, 'user'), localAppData, env: {} };
  mkdirSync(join(localAppData, 'QuorvelInstall'), { recursive: true });
  claimFile = join(localAppData, 'QuorvelInstall', 'first-install-claim.json');
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

const RECEIPT = { v: 1, event: 'setup-1', completed: true, bindingVersion: 1, newInstallation: true };
function installed(receipt: object = RECEIPT): void {
  writeFileSync(join(home, 'local', 'QuorvelInstall', 'first-install.json'), `\uFEFF${JSON.stringify(receipt)}`);
}

function launch(root = join(home, '.quorvel'), lease = () => true) {
  const origin = createInstallationOrigin();
  origin.captureInstallationOrigin(machine);
  return { claim: origin.consumeInstallationOrigin(root, lease), origin };
}

test('a new installation is claimed once, for one root', () => {
  installed();
  const { claim, origin } = launch();
  expect(claim).toBe(true);
  expect(origin.getInstallationOrigin(join(home, '.quorvel'))).toBe(true);
  expect(origin.getInstallationOrigin(join(home, 'other'))).toBeNull();
  expect(launch(join(home, 'other')).claim).toBe(false);

  mkdirSync(join(home, '.quorvel'));
  expect(launch().claim).toBe(true);
  installed({ ...RECEIPT, event: 'setup-2' });
  expect(launch().claim).toBe(false);
});

test('once it has got its first model, it is new no more', () => {
  installed();
  const { origin } = launch();
  expect(origin.markInstallationDefaultApplied(join(home, 'other'))).toBe(false);
  expect(origin.markInstallationDefaultApplied(join(home, '.quorvel'))).toBe(true);
  expect([origin.getInstallationOrigin(join(home, '.quorvel')), launch().claim]).toEqual([false, false]);
});

test.each<[string, { receipt?: object | null; machine?: Partial<InstallationMachine>; old?: string }, boolean | null]>([
  ['no receipt', { receipt: null }, false],
  ['an update', { receipt: { newInstallation: false } }, false],
  ['an event with an underscore', { receipt: { event: 'a_b' } }, null],
  ['an unfinished installation', { receipt: { completed: false } }, null],
  ['old data', { old: '.quorvel' }, false],
  ['an engine home from outside', { machine: { env: { OSTREL_HOME: '/engine' } } }, false],
  ['macOS', { machine: { platform: 'darwin' } }, null],
  ['the superuser on Linux', { machine: { platform: 'linux', uid: 0 } }, null],
])('%s: nothing is claimed', (_, given, expected) => {
  if (given.receipt !== null) installed({ ...RECEIPT, ...given.receipt });
  if (given.old) mkdirSync(join(home, given.old));
  Object.assign(machine, given.machine);
  expect(launch().claim).toBe(expected);
  expect(existsSync(claimFile)).toBe(false);
});

test('a quit while claiming leaves the question open', () => {
  installed();
  let answers = 1;
  expect(launch(undefined, () => answers-- > 0).claim).toBeNull();
  expect(existsSync(claimFile)).toBe(false);
});
