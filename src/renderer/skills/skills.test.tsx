/*
 * Tests the skills page, mostly by rendering `Discover` over a stubbed `ostrelAPI` and reading the
 * screen, and in a few places by calling `listsOf`, `managedSkillView` and `failureText` directly.
 * `show` supplies default answers that a test overrides by name. Answers are functions, so a test
 * can change a variable they read, or hold back a promise, to play out a change while the page is
 * open.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { beforeEach, expect, test } from 'vitest';
import { type ManagedSkillView, managedSkillView } from '../../shared/boxes/managed-skill-view.ts';
import type { PlazaCatalogItem, SkillCatalogEntry } from '../../shared/skills/records.ts';
import { stubApi } from '../api.fixture.ts';
import { setLocale } from '../i18n/index.ts';
import Discover from './discover.tsx';
import { failureText } from './failure-text.ts';
import { listsOf } from './unified/lists.ts';

/**
 * The path is built from category and name, so two skills of one name stay two rows only if their
 * categories differ.
 */
const skill = (name: string, category: string, sourceKind: SkillCatalogEntry['sourceKind']): SkillCatalogEntry => ({
  name,
  category,
  sourceKind,
  path: `/skills/${category}/${name}`,
  description: '',
  version: '1.0.0',
  hasPlugins: false,
});
/**
 * An installed offer also counts as having an update, which is what `listsOf` needs to offer one.
 */
const offer = (name: string, installed = false): PlazaCatalogItem => ({
  name,
  version: '2.0.0',
  description: '',
  url: name,
  installed,
  updateAvailable: installed,
});
/**
 * Only the context varies between calls; a test that returns another one plays a box that has been
 * replaced under the open page.
 */
const boxStatus = (contextId: string) => ({
  phase: 'ready',
  profile: 'default',
  needsAddress: false,
  contextId,
  sharedSkills: [{ id: '7f', name: 'shared', version: '1' }],
});

// Some tests switch to Chinese, so each starts again from English. `void` keeps the result from
// the hook, since Vitest would take a returned function for a cleanup.
beforeEach(() => void setLocale('en'));

/**
 * Renders the page for a local connection with no box, nothing installed and one offer, "poem",
 * unless `answers` says otherwise.
 */
function show(answers: Parameters<typeof stubApi>[0], activeTab = 'plaza') {
  const stub = stubApi({
    getConnectionConfig: () => ({ mode: 'local', identityRevision: 'r1' }),
    getIntranetStatus: () => ({ phase: 'disabled' }),
    getSkillCatalog: () => [],
    // The spread comes after the defaults, so a test's own answer replaces the one of the same
    // name.
    getPlazaCatalog: () => ({ items: [offer('poem')] }),
    ...answers,
  });
  // Rerendering the same element with another `visible` keeps the component's state, which the
  // test on hiding relies on.
  const page = (visible: boolean) => <Discover profile="default" visible={visible} activeTab={activeTab} />;
  const { rerender } = render(page(true));
  return { ...stub, setVisible: (visible: boolean) => rerender(page(visible)) };
}

// "twin" is there twice from sources that both count as personal, "one" is unique and came from
// the plaza, and "x" is unique but belongs to a bundle.
test('the three sources stay apart, and only a unique name is updated or removed', () => {
  const installed = [
    skill('twin', 'twin', 'plaza'),
    skill('twin', 'own', 'local'),
    skill('one', 'one', 'plaza'),
    skill('x', 'x', 'bundle'),
  ];
  const loaded = {
    installed,
    catalog: [offer('twin', true), offer('one', true), offer('x'), offer('x')],
    loading: false,
    catalogError: false,
  };
  const managed: ManagedSkillView = { state: 'partial', rows: [{ id: 'a', name: 'one', version: '1' }] };
  const all = listsOf(loaded, managed, 'all', '');
  // Both twins get the last two parts of their path as a hint and lose update and removal, because
  // those go by name. "x" is unique, yet a bundle's skill cannot be removed singly, and its offer
  // isn't marked as installed, so there is no update.
  expect(all.installedRows.map(({ hint, update, removable }) => [hint, update?.name, removable])).toEqual([
    ['twin/twin', undefined, false],
    ['own/twin', undefined, false],
    [undefined, 'one', true],
    [undefined, undefined, false],
  ]);
  // Four installed rows and one managed row make 5, and the partial managed state leaves the count
  // incomplete. Of the four offers two are installed, and the two for "x" share name and address,
  // so 1 remains.
  expect([all.installed, all.curated]).toEqual([
    { shown: 5, total: 5, complete: false },
    { shown: 1, total: 1, complete: true },
  ]);
  // The personal source drops "x" and the managed row, leaving 3, of which the trimmed,
  // lower-cased query matches one. Without managed rows the partial state no longer matters, so
  // the count is complete.
  expect(listsOf(loaded, managed, 'personal', ' ONE ').installed).toEqual({ shown: 1, total: 3, complete: true });
});

// The columns are the title, the status and the expected state for the profile in the status and
// for another one.
test.each([
  ['a box', { ...boxStatus('c1'), otherSkills: [] }, 'ready', 'ready'],
  ['no box', { ...boxStatus('1'), phase: 'idle', needsAddress: true, sharedSkills: [] }, 'none', 'none'],
])('with %s, the view of the active profile and of another one', (_, status, own, other) => {
  expect([managedSkillView(status, 'default').state, managedSkillView(status, 'work').state]).toEqual([own, other]);
});

test('hiding the page drops the reply under way, but not what it changed, and keeps the search', async () => {
  // Held back by hand, so that the page can be hidden and shown again while the install is still
  // running.
  const reply = Promise.withResolvers();
  let isThere = false;
  const { setVisible } = show({
    installFromPlaza: () => reply.promise,
    getSkillCatalog: () => (isThere ? [skill('poem', 'poem', 'plaza')] : []),
  });
  fireEvent.click(await screen.findByRole('button', { name: 'Install' }));
  fireEvent.change(screen.getByRole('searchbox'), { target: { value: 'po' } });
  setVisible(false);
  setVisible(true);
  // The filled-in search still applies after the page returns.
  await screen.findByText('Available · 1 matches / 1 total');
  expect(screen.getByRole('button', { name: /Installing/ })).toBeDefined();
  // Set before the reply is released, so that a reading of the catalog after the install finds the
  // skill.
  isThere = true;
  await act(async () => reply.resolve({ success: true, needsRestart: false }));
  await screen.findByText('Installed · 1 matches / 1 total');
  expect(screen.queryByText(/Installed “poem”/)).toBeNull();
});

test('an announced connection wins over the first reading', async () => {
  const first = Promise.withResolvers();
  // The first reading stays open until the announcement has arrived, which forces the order under
  // test.
  const { tell } = show({ getConnectionConfig: () => first.promise });
  act(() => tell('onConnectionConfigChanged', { mode: 'remote' }));
  await act(async () => first.resolve({ mode: 'local', identityRevision: 'r1' }));
  screen.getByText('Skill management is unavailable for this connection.');
});

test('a box’s skill is copied under a new name, but not once the box is another', async () => {
  let context = 'c1';
  const { asked } = show({
    getIntranetStatus: () => boxStatus(context),
    copyIntranetSkill: () => ({ ok: false, code: 'skill-name-conflict' }),
  });
  await userEvent.click(await screen.findByRole('button', { name: 'More actions for shared' }));
  await userEvent.click(screen.getByRole('menuitem', { name: 'Create personal copy' }));
  await userEvent.click(await screen.findByRole('button', { name: 'Create copy' }));
  await screen.findByText(/already uses this name/);
  // The suggested name is the skill's own with "-personal" added, and the context is the one the
  // box had when the dialog opened.
  expect(asked).toHaveBeenCalledWith('copyIntranetSkill', ['7f', 'shared-personal', 'c1']);
  context = 'c2';
  // Nothing announces the new context here; the page sees it only when it asks for the status
  // again, hence the polling.
  await expect.poll(() => screen.queryByRole('dialog')).toBeNull();
});

test('single skills are no bundles', async () => {
  // The three markers differ only in their source and the name taken from it, so the one article
  // left must come from telling sources apart.
  const markers = ['user', 'plaza-skill', 'imported-skill'].map((source) => ({
    name: source,
    source,
    version: '1.0.0',
  }));
  show({ listInstalledBundles: () => markers }, 'extensions');
  expect(await screen.findAllByRole('article')).toHaveLength(1);
});

test('a code is told in the user’s language, an engine’s words as they come', () => {
  setLocale('zh-CN');
  expect(failureText({ error: 'skill-name-conflict', values: { name: 'a', source: 'plaza' } })).toContain(
    '“a”（来源：精选）',
  );
  // No translation exists under this text as a key, so `failureText` gets the key back and returns
  // the error unchanged.
  expect(failureText({ error: 'Error: no network.' })).toBe('Error: no network.');
});

test('what ships with Quorvel speaks the language of the window, and somebody else’s of that name its own', async () => {
  setLocale('zh-CN');
  const own = { description: 'In English', bundleName: 'Write a skill' };
  const others = { description: 'By others', bundleName: 'Others' };
  // The bundle name doubles as the category to give the two skills different paths; with equal
  // ones the list would keep a single row.
  const getSkillCatalog = () =>
    [own, others].map((is) => ({ ...skill('write-skill', is.bundleName, 'bundle'), ...is }));
  show({ getSkillCatalog });
  await screen.findByText('By others');
  // The name stays in both rows, since a skill is run by it; only the description of the shipped
  // one is translated.
  expect([screen.getAllByText('write-skill').length, screen.queryByText('In English')]).toEqual([2, null]);
  screen.getByText(/把你反复做的任务/);
});
