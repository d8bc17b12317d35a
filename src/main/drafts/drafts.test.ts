import { existsSync, mkdirSync, statSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import type { OpenTab } from '../../shared/chat/open-tab.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { createDrafts } from './index.ts';

const home = useTestHome();
const FILE = 'desktop-drafts.json';
const draft = (text: string): OpenTab => ({ profile: 'default', sessionId: null, draft: text });

const forgetReturned = vi.fn();

/** A Quorvel of this data root, until it ends; a guest's, if `account` is the root that a sign-in leads to. */
function launch(account?: string) {
  let leaves = true;
  const drafts = createDrafts(
    () => leaves,
    () => account,
    forgetReturned,
  );
  const kept = drafts.handlers['kept-drafts'] as () => OpenTab[];
  return {
    drafts,
    kept,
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

test('what a guest typed into new chats waits in the account that they sign in to, and nowhere else', () => {
  const account = home.path('account');
  mkdirSync(account);
  const open = () => {
    vi.stubEnv('OSTREL_HOME', account);
    return launch();
  };
  const guest = process.env.OSTREL_HOME;
  const before = open();
  before.type('Of the account');
  before.leave();

  vi.stubEnv('OSTREL_HOME', guest);
  const { drafts, leave } = launch(account);
  const managed = { provider: 'zai', model: 'glm-5', baseUrl: '' };
  const own = { provider: 'custom', model: 'mine', baseUrl: 'http://localhost/v1' };
  const typed = [
    { ...draft('Write to Anna'), choices: { folder: '/letters', route: managed } },
    { ...draft('And to Ben'), profile: 'research', choices: { route: own } },
    { ...draft('Go on'), sessionId: 'of-the-guest' },
    { ...draft('It came back'), returned: ['sent'] },
  ];
  drafts.note(undefined, typed.slice(1));
  leave();
  leave();
  drafts.note(undefined, typed); // the window is still there
  expect(launch().sees()).toEqual(['Go on']);
  expect(forgetReturned).toHaveBeenCalledWith(['sent']);

  expect(statSync(home.path('account', FILE)).mode & 0o777).toBe(0o600);
  expect(open().kept()).toEqual([
    draft('Of the account'),
    typed[0],
    { ...draft('And to Ben'), choices: {} },
    { ...draft('It came back'), choices: {} },
  ]);
});

test.each(['guest', 'account'])('a guest’s text goes along to no other engine, as the %s’s elsewhere', (whose) => {
  mkdirSync(home.path('account'));
  home.write(whose === 'guest' ? 'desktop.json' : 'account/desktop.json', '{"connectionMode":"ssh"}');
  const guest = launch(home.path('account'));
  guest.type('Write to Anna');
  guest.leave();
  expect(existsSync(home.path('account', FILE))).toBe(false);
  expect(launch().sees()).toEqual(['Write to Anna']);
});

test('a guest’s text stays where it was typed if the account’s root can’t take it', () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const guest = launch(home.path('gone'));
  guest.type('Write to Anna');
  guest.leave();
  expect(launch().sees()).toEqual(['Write to Anna']);
});
