/*
 * Loads the module afresh for each platform and checks that one modifier counts as held and that
 * the written shortcut matches it.
 */
import { afterEach, expect, test, vi } from 'vitest';

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['MacIntel', 'metaKey', '⌘ N'],
  ['Linux x86_64', 'ctrlKey', 'Ctrl N'],
])('on %s a shortcut is pressed with %s', async (platform, key, written) => {
  vi.stubGlobal('navigator', { platform });
  // The platform is read once, as the module loads; a cached copy would keep the earlier row's
  // answer.
  vi.resetModules();
  const { holdsCommand, shortcut } = await import('./keys.ts');
  const held = (name: string) => holdsCommand({ ctrlKey: false, metaKey: false, [name]: true });
  expect([held('ctrlKey'), held('metaKey'), shortcut('N')]).toEqual([key === 'ctrlKey', key === 'metaKey', written]);
});
