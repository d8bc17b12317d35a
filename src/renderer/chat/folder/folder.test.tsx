/*
 * Checks the hook that keeps a chat's folder, the worktree panel, the picker for far folders and
 * the path helpers, all against a stubbed window API. `openStored` mounts the hook for a stored
 * session and hands back its state and the recorded writes, which the tests compare after applying
 * choices. Where the order of answers matters, a promise is held open and resolved by hand. Some
 * tests stub the API again after mounting and spread the current one, to keep the other stubs.
 */
import { act, cleanup, fireEvent, render, renderHook, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import { stubApi } from '../../api.fixture.ts';
import { t } from '../../i18n/index.ts';
import { raise } from '../../window-events.ts';
import { mintRun } from '../runs/index.ts';
import { WorktreePanel } from './panel.tsx';
import { folderLabel, linkedFile, parentPath } from './paths.ts';
import { RemoteFolderPicker } from './remote-picker.tsx';
import { useContextFolder } from './use-context-folder.ts';

afterEach(cleanup);

/**
 * An empty async act lets promises that are already resolved run on and applies the state they
 * set, before anything is compared.
 */
const settled = () => act(async () => {});
/**
 * An engine that accepts every switch of folder, so that a choice can fail only for other reasons.
 */
const engine = { switchContextFolder: async () => ({ ok: true as const }) };

/**
 * The session has the id 's' from the start, so the hook treats the chat as stored. '/gone' is the
 * one path that can't be read.
 */
function openStored(getSessionContextFolder: () => unknown, mode: ConnectionMode = 'local') {
  const setSessionContextFolder = vi.fn();
  stubApi({ getSessionContextFolder, setSessionContextFolder, canReadDirectory: (path: string) => path !== '/gone' });
  const { activity } = mintRun('default');
  const { result } = renderHook(() =>
    useContextFolder({ profile: 'default', activity, initialSessionId: 's', sessionId: 's', mode }),
  );
  // This is the mock's own array, so calls made after the return show up in `written` too.
  return { result, written: setSessionContextFolder.mock.calls };
}

// Neither the failed reading nor the refused '/gone' may write anything, for a write would replace
// the link that is still stored. '/new' then gives exactly one write.
test('a folder that could not be read is not unlinked; the next choice is stored', async () => {
  const { result, written } = openStored(() => Promise.reject(new Error('busy')));
  await settled();
  await act(() => result.current.applyContextFolderSelection('/gone', engine));
  expect(written).toEqual([]);
  await act(() => result.current.applyContextFolderSelection('/new', engine));
  expect(written).toEqual([['s', '/new', 'default']]);
});

test('a recent folder that the SSH host no longer has is not taken', async () => {
  const { result } = openStored(() => null, 'ssh');
  // Null stands for a folder that can't be listed; an empty list is a folder that exists and has
  // nothing in it.
  stubApi({ ...window.ostrelAPI, readDirectory: (path: string) => (path === '/gone' ? null : []) });
  await act(() => result.current.applyContextFolderSelection('/gone', engine));
  expect(result.current.path).toBeNull();
  await act(() => result.current.applyContextFolderSelection('/there', engine));
  expect(result.current.path).toBe('/there');
});

test('a chat that isn’t stored keeps its folder with its tab, and stores it with its conversation', async () => {
  // Called for its stubs and its record of writes; the hook that it mounts has an activity of its
  // own.
  const { written } = openStored(() => null);
  // Both renderings below share this activity. The first is unmounted before the second begins, so
  // the path has to outlive the component.
  const { activity } = mintRun('default');
  const open = (sessionId: string | null) =>
    renderHook((id) => useContextFolder({ profile: 'default', activity, initialSessionId: null, sessionId: id }), {
      initialProps: sessionId,
    });
  const first = open(null);
  await act(() => first.result.current.applyContextFolderSelection('/new', engine));
  first.unmount();
  const second = open(null);
  expect(second.result.current.path).toBe('/new');
  // The chat gets its id only now, and the folder kept until then must be written under it, once.
  second.rerender('t');
  await settled();
  expect(written).toEqual([['t', '/new', 'default']]);
});

test('a folder that was chosen for a new chat stays with its engine, and comes back with it', async () => {
  openStored(() => null);
  const { activity } = mintRun('default');
  const chat = { profile: 'default', activity, initialSessionId: null, sessionId: null };
  const { result, rerender } = renderHook(() => useContextFolder(chat));
  await act(() => result.current.applyContextFolderSelection('/new', engine));
  // Goes from connection 0 to 1 and back. On 1 the path is null, on 0 '/new' again; the hook is
  // rendered after each change, as `result.current` holds the last rendering.
  const paths = [1, 0].map((to) => {
    activity.changeConnection(1 - to, to);
    rerender();
    return result.current.path;
  });
  expect(paths).toEqual([null, '/new']);
});

test('a choice wins over a reading that answers late', async () => {
  // The reading stays open while the choice is made; '/old' arrives afterwards and must not
  // replace '/new'.
  const late = Promise.withResolvers<string>();
  const { result } = openStored(() => late.promise);
  await act(() => result.current.applyContextFolderSelection('/new', engine));
  await act(async () => late.resolve('/old'));
  expect(result.current.path).toBe('/new');
});

test('of two folders the one chosen last counts, however slow the drive of the first', async () => {
  const slow = Promise.withResolvers<boolean>();
  const { result } = openStored(() => null);
  stubApi({ ...window.ostrelAPI, canReadDirectory: (path: string) => (path === '/slow' ? slow.promise : true) });
  // Not awaited, since its check hangs on `slow`. It is later told that '/slow' can be read, so
  // only the newer choice can be the reason to drop it.
  const first = result.current.applyContextFolderSelection('/slow', engine);
  await act(() => result.current.applyContextFolderSelection('/new', engine));
  slow.resolve(true);
  await act(() => first);
  expect(result.current.path).toBe('/new');
});

test('a restored folder that is gone is marked, until the sidebar moves the conversation', async () => {
  // The getter reads this variable at each call, so changing it moves the stored folder without a
  // write by the hook.
  let stored = '/gone';
  const { result, written } = openStored(() => stored);
  await waitFor(() => expect(result.current.unavailable).toBe(true));
  stored = '/moved';
  // The event names 'a' while the chat is 's', and the hook must read its folder again all the
  // same.
  await act(async () => void raise('ostrel-session-context-folder-changed', { sessionId: 'a' }));
  expect(result.current).toMatchObject({ path: '/moved', unavailable: false });
  // Following a move is reading only; writing the path back is not expected.
  expect(written).toEqual([]);
});

test('a share that a chat names is left alone until its user wants something of it', async () => {
  const { result } = openStored(() => '\\\\host\\share');
  const canReadDirectory = vi.fn();
  // Set before anything is awaited, so a check made once the stored path is known would land on
  // this mock.
  stubApi({ ...window.ostrelAPI, canReadDirectory });
  await settled();
  expect(result.current).toMatchObject({ path: '\\\\host\\share', unavailable: false });
  expect(canReadDirectory).not.toHaveBeenCalled();
});

test('a folder that has come back holds nobody up', async () => {
  const { result } = openStored(() => '/gone');
  await waitFor(() => expect(result.current.unavailable).toBe(true));
  // The folder still can't be read here, which shows that focus leads to a new check and doesn't
  // just clear the mark.
  await act(async () => void fireEvent.focus(window));
  expect(result.current.unavailable).toBe(true);
  stubApi({ ...window.ostrelAPI, canReadDirectory: () => true });
  await act(async () => void fireEvent.focus(window));
  expect(result.current.unavailable).toBe(false);
});

test('the watch is the active panel’s, and a hidden one that goes leaves it alone', async () => {
  // Models a single watch: a new one replaces the old, and `unwatchDirectory` clears it whoever
  // calls. A hidden panel that unwatched on leaving would therefore leave null here.
  let watched: string | null = null;
  stubApi({
    readDirectory: () => [],
    watchDirectory: (path: string) => (watched = path),
    unwatchDirectory: () => (watched = null),
  });
  // Keyed by path, so a rerender keeps the panels that are still listed and unmounts the one left
  // out.
  const panels = (active: string, ...paths: string[]) =>
    paths.map((path) => (
      <WorktreePanel
        key={path}
        folderPath={path}
        refreshToken={null}
        connectionMode="local"
        active={path === active}
        onClose={() => {}}
      />
    ));
  const { rerender, unmount } = render(panels('/b', '/a', '/b'));
  await settled();
  rerender(panels('/a', '/a', '/b'));
  await settled();
  // '/b' is hidden by now and goes; the watch on '/a' must survive that.
  rerender(panels('/a', '/a'));
  expect(watched).toBe('/a');
  unmount();
  expect(watched).toBeNull();
});

/**
 * The root holds 'srv', '/srv' is empty, and every other path gives null, as '/srv/ap' does.
 */
const farFolders = (path: string) => ({ '/': [{ name: 'srv', isDirectory: true }], '/srv': [] })[path] ?? null;
const cannotList = () => null;

// Each row has the listing, the typed text, and either the path handed on or the key of the fault.
// '//srv/ap' is refused because other folders can be listed; where nothing can, '/srv/app' can't
// be proved missing and is taken.
test.each([
  ['that is listed', farFolders, '/srv ', '/srv', undefined],
  ['with stray slashes', farFolders, '//srv/', '/srv', undefined],
  ['that is missing among folders that are listed', farFolders, '//srv/ap', undefined, 'panels.folderMissing'],
  ['where nothing can be listed', cannotList, '/srv/app', '/srv/app', undefined],
  ['that is no whole path', cannotList, 'srv', undefined, 'panels.pathNotAbsolute'],
])('the far picker and a typed folder %s', async (_, readDirectory, typed, taken, fault) => {
  stubApi({ readDirectory });
  const onSelect = vi.fn();
  render(<RemoteFolderPicker initialPath={null} onCancel={() => {}} onSelect={onSelect} />);
  const field = screen.getByLabelText(t('panels.folderPath'));
  fireEvent.change(field, { target: { value: typed } });
  fireEvent.click(screen.getByText(t('chat.folderPicker.select')));
  await settled();
  expect(onSelect.mock.calls).toEqual(taken ? [[taken]] : []);
  // Without a fault both sides are undefined: no alert is found, and `fault && t(fault)` stops at
  // the missing key.
  expect(screen.queryByRole('alert')?.textContent).toBe(fault && t(fault));
  // Typing again must take the alert away at once, before another try.
  fireEvent.change(field, { target: { value: '/srv' } });
  expect(screen.queryByRole('alert')).toBeNull();
});

test('the far picker begins at home, unless one has typed by then', async () => {
  // Both pickers wait for this one promise, and the second is typed into before it resolves. The
  // first then begins at '/srv', the folder above '/srv/.ostrel', while the second keeps '/s'.
  const home = Promise.withResolvers<string>();
  stubApi({ readDirectory: farFolders, getOstrelHome: () => home.promise });
  render(<RemoteFolderPicker initialPath={null} onCancel={() => {}} onSelect={() => {}} />);
  render(<RemoteFolderPicker initialPath={null} onCancel={() => {}} onSelect={() => {}} />);
  const [one, other] = screen.getAllByLabelText<HTMLInputElement>(t('panels.folderPath'));
  fireEvent.change(other as HTMLInputElement, { target: { value: '/s' } });
  await act(async () => home.resolve('/srv/.ostrel'));
  await settled();
  expect([one?.value, other?.value]).toEqual(['/srv', '/s']);
});

test('the far picker walks what can be listed, and from a folder that is gone to the one above it', async () => {
  stubApi({ readDirectory: farFolders });
  // '/gone' can't be listed, so the picker reports it and shows the root, where 'srv' can be
  // clicked.
  render(<RemoteFolderPicker initialPath="/gone" onCancel={() => {}} onSelect={() => {}} />);
  await screen.findByText(t('panels.folderMissing'));
  fireEvent.click(screen.getByText('srv'));
  await screen.findByText(t('chat.folderPicker.empty'));
  expect(screen.getByLabelText<HTMLInputElement>(t('panels.folderPath')).value).toBe('/srv');
});

// A root has nothing above it and gives itself, and a share counts as a root. 'C:\' keeps its
// backslash, as 'C:' alone means the current folder of that drive on Windows.
test.each([
  ['/a/b/', '/a'],
  ['/a', '/'],
  ['/', '/'],
  ['C:\\a', 'C:\\'],
  ['\\\\host\\share', '\\\\host\\share'],
])('above %s lies %s', (path, parent) => expect(parentPath(path)).toBe(parent));

// The machine is added only for a path that leads to one. Dots are resolved first:
// '/home/../net/other/Documents' is '/net/other/Documents' and so names 'other'.
test.each([
  ['C:\\work\\Offers\\', 'Offers'],
  ['\\\\fileserver01\\Sales\\Offers', 'Offers · \\\\fileserver01'],
  ['/net/fileserver01/Offers', 'Offers · /net/fileserver01'],
  ['/home/../net/other/Documents', 'Documents · /net/other'],
])('the folder %s shows as %s', (path, label) => expect(folderLabel(path)).toBe(label));

// Line marks such as ':12:3' and '#L4-L9' are cut while the '#' of 'C#' stays, and a '%' that
// can't be decoded is kept. '/%2Fhost/share/x' decodes to '//host/share/x', another machine, and
// gives nothing. Climbing out of a share stops at its root, so three steps up from
// '\\host\share\docs' still end in '\\host\share'.
test.each([
  ['src/app.ts', '/work', '/work/src/app.ts'],
  ['./src/my%20app.ts:12:3', 'C:\\work', 'C:\\work\\src/my app.ts'],
  ['/etc/100%.txt#L4', null, '/etc/100%.txt'],
  ['src/app.ts', null, undefined],
  ['/home/C#/Program.cs#L4-L9', null, '/home/C#/Program.cs'],
  ['../a/./b.md', '/work/docs', '/work/a/b.md'],
  ['/%2Fhost/share/x', null, undefined],
  ['\\\\host\\share\\x', '/work', undefined],
  ['/C:/work/a.ts', null, 'C:/work/a.ts'],
  ['~/a.ts', '/work', undefined],
  ['#below', '/work', undefined],
  ['/a//b/../../../c.md', null, '/c.md'],
  ['../../../other/a.md', '\\\\host\\share\\docs', '\\\\host\\share\\other/a.md'],
  ['//HOST/share/a.md', '\\\\host\\share\\docs', '//HOST/share/a.md'],
  ['\\\\host\\other\\a.md', '\\\\host\\share\\docs', undefined],
  ['/net/other/a.md', '/net/host/docs', undefined],
])('the link %s in an answer means a file', (link, folder, file) => expect(linkedFile(link, folder)).toBe(file));

test.each([null, '/work', 'C:\\work\\docs', '\\\\mine\\docs\\a', '/net/mine/docs'])(
  'no link leads from the folder %s to another machine, whichever system reads it',
  (folder) => {
    // Beginnings that shrink to nothing or climb to the root: dropping '/a/..' from
    // '/a/..//HOST/share' would leave '//HOST/share'.
    const ways = ['', '/.', '/./.', '/a/..', '/a/b/../..', '/..', '.', '..', '../..', '../../..', 'a/..', '/C:/..'];
    const hosts = ['//HOST/share', '/\\HOST/share', '\\\\HOST\\share', '\\\\?\\UNC\\HOST\\share', '/net/HOST'];
    const links = ways.flatMap((way) =>
      hosts.flatMap((host) => {
        // Twelve beginnings and five spellings of the host make 60 links, each tried in four
        // forms, plain, with backslashes and in two encodings: 240 for each folder.
        const link = `${way}${host}/notes.log`;
        return [link, link.replaceAll('/', '\\'), link.replaceAll('\\', '%5C'), encodeURIComponent(link)];
      }),
    );
    // A refused link becomes an empty string, which neither pattern below matches.
    const files = links.map((link) => linkedFile(link, folder) ?? '');
    // Where no dots are left, all systems read the same.
    expect(files.filter((file) => /(?:^|[\\/])\.{1,2}(?:[\\/]|$)/.test(file))).toEqual([]);
    // Two leading slashes of either kind are allowed only before 'mine\docs\', and '/net/' only
    // before 'mine/': the folder's own machine may be reached, no other.
    expect(files.filter((file) => /^(?:[\\/]{2}(?!mine\\docs\\)|\/net\/(?!mine\/))/.test(file))).toEqual([]);
  },
);
