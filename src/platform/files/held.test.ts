import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { moveInPlace, moveWhenFree, removeWhenFree, textWhenFree } from './index.ts';

const held = vi.hoisted(() => ({ until: 0, attempts: 0, isReadable: false }));
/** As Windows answers while another program has a file open. */
const asHeld = vi.hoisted(() => <Words extends unknown[]>(step: (...words: Words) => unknown, code = 'EPERM') => {
  return (...words: Words) => {
    held.attempts += 1;
    if (performance.now() < held.until) throw Object.assign(new Error('held'), { code });
    return step(...words);
  };
});
vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  return {
    ...fs,
    renameSync: asHeld(fs.renameSync),
    readFileSync: (...words: Parameters<typeof fs.readFileSync>) =>
      (held.isReadable ? fs.readFileSync : asHeld(fs.readFileSync, 'EBUSY'))(...words),
    unlinkSync: asHeld(fs.unlinkSync, 'EBUSY'),
  };
});
vi.mock('node:fs/promises', async (original) => {
  const fs = await original<typeof import('node:fs/promises')>();
  return { ...fs, rename: asHeld(fs.rename) };
});

function hold(ms: number, isReadable = false): void {
  Object.assign(held, { until: performance.now() + ms, attempts: 0, isReadable });
}

let folder = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'quorvel-held-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
});
const at = (name: string) => join(folder, name);

test('a settings file that is held for a moment is still replaced', () => {
  writeFileSync(at('new'), 'new');
  writeFileSync(at('settings'), 'old');
  hold(300);
  moveInPlace(at('new'), at('settings'), 'win32');
  expect(readFileSync(at('settings'), 'utf8')).toBe('new');
});

test('one that is held is neither empty nor there for good: it is read, and removed once', () => {
  writeFileSync(at('settings'), 'old');
  hold(300);
  expect(textWhenFree(at('settings'))).toBe('old');
  hold(300);
  expect(removeWhenFree(at('settings'), 'win32')).toBe(true);
  expect(removeWhenFree(at('settings'), 'win32')).toBe(false);
});

test('the application stands still once, and not again for the same file until it was written', () => {
  for (const name of ['new', 'settings']) writeFileSync(at(name), name);
  hold(1500, true);
  const began = performance.now();
  const move = () => moveInPlace(at('new'), at('settings'), 'win32');
  expect(move).toThrow('held');
  for (let time = 0; time < 20; time += 1) {
    expect(textWhenFree(at('settings'))).toBe('settings');
    expect(move).toThrow('held');
  }
  expect(performance.now() - began).toBeLessThan(1200);
});

test('a folder is waited for without blocking', async () => {
  mkdirSync(at('new'));
  hold(1500);
  await moveWhenFree(at('new'), at('agent'), 'win32');
  expect(existsSync(at('agent'))).toBe(true);
});

test('nobody waits where a folder stands in the way, nor where no file is ever held', async () => {
  for (const name of ['new', 'taken']) mkdirSync(at(name));
  hold(60_000);
  await expect(moveWhenFree(at('new'), at('taken'), 'win32')).rejects.toThrow('held');
  await expect(moveWhenFree(at('new'), at('free'), 'linux')).rejects.toThrow('held');
  expect(held.attempts).toBe(2);
});
