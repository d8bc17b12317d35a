import { existsSync, statSync } from 'node:fs';
import { expect, test } from 'vitest';
import type { OpenTab } from '../../shared/chat/open-tab.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { createDrafts } from './index.ts';

const home = useTestHome();
const FILE = 'desktop-drafts.json';
const draft = (text: string): OpenTab => ({ profile: 'default', sessionId: null, draft: text });

/** A Quorvel of this data root, until it ends. */
function launch() {
  let leaves = true;
  const drafts = createDrafts(() => leaves);
  const kept = drafts.handlers['kept-drafts'] as () => OpenTab[];
  return {
    type: (...texts: string[]) => drafts.note(undefined, texts.map(draft)),
    sees: () => kept().map((tab) => tab.draft),
    leave: () => drafts.close(),
    quit() {
      leaves = false;
      drafts.close();
    },
  };
}

test('what was typed when the root is left comes back once, and is nobody else’s to read', () => {
  const first = launch();
  first.type('Half a th');
  first.leave();
  first.type('Half a thought'); // the window is still there
  expect(statSync(home.path(FILE)).mode & 0o777).toBe(0o600);

  const next = launch();
  expect([next.sees(), next.sees()]).toEqual([['Half a thought'], ['Half a thought']]);
  next.type('Half a thought', 'and another');
  expect([next.sees(), existsSync(home.path(FILE))]).toEqual([[], false]);
  next.quit();
  expect(launch().sees()).toEqual([]);
});

test('a start in which nobody could see them loses none', () => {
  const first = launch();
  first.type('Mine');
  first.leave();
  const locked = launch();
  locked.leave();
  const again = launch();
  again.type('More');
  again.leave();
  expect(launch().sees()).toEqual(['Mine', 'More']);
});
