import { existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { memoryHandlers } from './handlers.ts';
import { addMemoryEntry, readMemory, removeMemoryEntry, updateMemoryEntry } from './memory.ts';
import { discoverMemoryProviders } from './memory-providers.ts';

const home = useTestHome();
const ask = memoryHandlers.local;

test('what the agent wrote while the user was editing stays', () => {
  for (const file of ['memories/MEMORY.md', 'memories/USER.md']) home.write(file, 'by the agent');
  expect(() => ask['update-memory-entry'](0, 'mine', 'default', 'old')).toThrow('changed-meanwhile');
  expect(() => ask['remove-memory-entry'](0, 'default', 'old')).toThrow('changed-meanwhile');
  expect(ask['write-user-profile']('mine', 'default', '')).toEqual({ success: false, error: 'changed-meanwhile' });
  expect(['memories/MEMORY.md', 'memories/USER.md'].map(home.read)).toEqual(Array(2).fill('by the agent'));
});

test('an entry that ends in the delimiter’s sign leaves the next one as it is', () => {
  for (const content of ['one\n§', 'two']) addMemoryEntry(content);
  expect(home.read('memories/MEMORY.md')).toBe('one\n§\ntwo');
});

test('no write brings back a deleted profile', () => {
  expect(() => ask['add-memory-entry']('a', 'gone')).toThrow('profile-not-found');
  expect(existsSync(home.path('profiles/gone'))).toBe(false);
});

test('memory entries keep their places', () => {
  home.write('memories/MEMORY.md', 'a\n§\n\n§\nb');
  expect(readMemory()).toMatchObject({
    memory: {
      exists: true,
      entries: [
        { index: 0, content: 'a' },
        { index: 2, content: 'b' },
      ],
      charLimit: 2200,
    },
    stats: { totalSessions: 0, totalMessages: 0 },
  });
  expect(updateMemoryEntry(1, 'x')).toBe(false);
  expect(updateMemoryEntry(2, 'b ')).toBe(true);
  expect(updateMemoryEntry(2, 'B')).toBe(true);
  expect(addMemoryEntry(' c ')).toBe(true);
  expect(removeMemoryEntry(0)).toBe(true);
  expect(home.read('memories/MEMORY.md')).toBe('B\n§\nc');
});

test('memory providers: the active one first, then what is installed', async () => {
  expect(await discoverMemoryProviders()).toEqual([]);
  home.write('config.yaml', 'memory:\n  provider: mem0\n');
  for (const file of ['mem0/readme', 'own/__init__.py', 'holographic/__init__.py', '_shared/__init__.py'])
    home.write(`ostrel-agent/plugins/memory/${file}`, '');
  const found = await discoverMemoryProviders();
  expect(found.map(({ name, installed, active }) => [name, installed, active])).toEqual([
    ['mem0', false, true],
    ['holographic', true, false],
    ['own', true, false],
  ]);
  expect(found[0]).toMatchObject({ description: 'memory.providers.mem0', envVars: ['MEM0_API_KEY'] });
  expect(found[2]).toMatchObject({ description: 'own', envVars: [] });

  home.write('active_profile', 'work');
  home.write('profiles/work/config.yaml', 'memory: {provider: own}');
  const active = async (profile?: string) => (await discoverMemoryProviders(profile)).find((it) => it.active)?.name;
  expect([await active(), await active('default')]).toEqual(['own', 'mem0']);
});
