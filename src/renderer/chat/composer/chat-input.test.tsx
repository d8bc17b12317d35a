/*
 * Drives the rendered text field of a chat with keys, pastes, clicks and its handle, then checks
 * what reached `onSubmit` and what the draft and the field still hold. `open` renders the field
 * over a new draft and gives back what a test needs to type, to render again and to look at the
 * draft. Where reading a file, ending a dictation or handing over a picture takes time, a test
 * keeps that promise pending, goes on typing or pressing keys, and settles it afterwards, which
 * fixes the order of events. Files go through `stubApi`, whose answers decide what becomes of
 * them.
 */
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import type { ComponentType, PropsWithChildren } from 'react';
import { expect, test, vi } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import { setLocale } from '../../i18n/index.ts';
import { AfterChoiceContext } from '../../ui/index.ts';
import { DraftRuntime, hasOwnContent, putInFront } from '../drafts/index.ts';
import type { ChatAttachment } from '../rows/index.ts';
import { ChatRunActivity } from '../runs/index.ts';
import { ChatInput, type ChatInputProps } from './chat-input.tsx';
import type { ComposerHandle } from './index.ts';

/**
 * `vi.mock` is lifted above the imports, so its factory can only use what `vi.hoisted` has made
 * before them.
 */
const openSettings = vi.hoisted(() => vi.fn());
vi.mock('../../settings/index.ts', () => ({ useSettingsModal: () => ({ openSettings }) }));

const picture: ChatAttachment = {
  id: 'p',
  kind: 'image',
  name: 'p.png',
  mime: 'image/png',
  size: 1,
  dataUrl: 'data:image/png;base64,AA==',
};

/**
 * Later spreads win: `props` replaces the defaults for the whole test, `more` replaces both for
 * one rendering. The `draftBinding` and `onSubmit` handed back are those made here, so a test that
 * passes its own has to look at its own.
 */
function open(props: Partial<ChatInputProps> = {}, wrapper?: ComponentType<PropsWithChildren>) {
  setLocale('en');
  const draftBinding = new DraftRuntime().bindRun('r', 'default');
  const onSubmit = vi.fn();
  const handle: { current: ComposerHandle | null } = { current: null };
  const given = { draftBinding, onSubmit, readiness: { ok: true }, isLoading: false, ...props };
  const input = (more: Partial<ChatInputProps> = {}) => (
    <ChatInput ref={handle} canSubmit={() => true} onAbort={() => {}} {...given} {...more} />
  );
  const { rerender } = render(input(), { wrapper });
  const field = screen.getByRole<HTMLTextAreaElement>('textbox');
  return {
    draftBinding,
    onSubmit,
    handle,
    field,
    // A key given as `undefined` counts too: it takes away what `open` was given, as with
    // `secretAsked` below.
    show: (more: Partial<ChatInputProps>) => rerender(input(more)),
    // Replaces the whole text instead of adding to it, so each call names everything that the
    // field should hold.
    type: (value: string) => fireEvent.change(field, { target: { value } }),
  };
}

test('Enter sends, but not while an input method composes, and not with Shift', () => {
  const { field, type, onSubmit } = open();
  type('  nihao ');
  // These three presses must leave the text alone: two belong to an input method, which tells of
  // itself by `isComposing` or by the key code 229, and one carries Shift.
  fireEvent.keyDown(field, { key: 'Enter', isComposing: true });
  fireEvent.keyDown(field, { key: 'Enter', keyCode: 229 });
  fireEvent.keyDown(field, { key: 'Enter', shiftKey: true });
  expect(onSubmit).not.toHaveBeenCalled();
  fireEvent.keyDown(field, { key: 'Enter' });
  // The second Enter meets a field that the first has emptied, hence a single call. The spaces
  // around the text are gone by then.
  fireEvent.keyDown(field, { key: 'Enter' });
  expect(onSubmit.mock.calls).toEqual([['nihao', []]]);
  expect(field.value).toBe('');
});

// A press by key arrives as a click whose `detail` is 0, a press by mouse as one with 1 or more.
// The toolbar tells them apart by this, and hands the focus on only after the mouse. `isLoading`
// is needed for "Stop" to be there.
test('whoever presses a control under the field types on, and keys stay with theirs', async () => {
  const goOnTyping = vi.fn();
  open({ isLoading: true }, ({ children }) => <AfterChoiceContext value={goOnTyping}>{children}</AfterChoiceContext>);
  const stop = screen.getByRole('button', { name: 'Stop' });
  stop.focus();
  await userEvent.keyboard('{Enter}');
  expect(goOnTyping).not.toHaveBeenCalled();
  await userEvent.click(stop);
  expect(goOnTyping).toHaveBeenCalledOnce();
});

test('what can’t go out stays in the field, with the reason below it', () => {
  const { field, type, onSubmit } = open({
    readiness: { ok: false, code: 'MISSING_API_KEY', message: '', expectedEnvKey: 'ATLAS_KEY' },
  });
  type('hello');
  // Enter reaches `submit` without passing the disabled button, so the refusal has to come from
  // submitting itself.
  fireEvent.keyDown(field, { key: 'Enter' });
  expect([onSubmit.mock.calls.length, field.value]).toEqual([0, 'hello']);
  expect(screen.getByRole('status').textContent).toContain('ATLAS_KEY');
  expect(screen.getByRole('button', { name: 'Send' })).toHaveProperty('disabled', true);
});

test('what didn’t go out comes back in front of what was typed since', () => {
  const { handle, type, draftBinding } = open();
  type('newer');
  handle.current?.putBack('unsent', [picture]);
  expect(draftBinding.read()).toMatchObject({ text: 'unsent\n\nnewer', attachments: [picture] });
});

test('a draft that was there before its field is gone on with at its end', () => {
  const draftBinding = new DraftRuntime().bindRun('r', 'default');
  draftBinding.update({ text: 'half a' }, 0);
  // 6 is the length of "half a". The text differs from the empty one that the field starts out
  // knowing, so the caret is put at its end on the first rendering.
  expect(open({ draftBinding }).field.selectionStart).toBe(6);
});

test('whoever must sign in is offered that, and a model of their own', () => {
  open({ readiness: { ok: false, code: 'LOGIN_REQUIRED', message: '', fixLocation: 'setup' } });
  fireEvent.click(screen.getByRole('button', { name: 'Sign in' }));
  expect(openSettings).toHaveBeenCalledWith('account');
  expect(screen.queryByRole('button', { name: 'Configure a model' })).not.toBeNull();
});

const shot = () => new File(['png'], 'shot.png', { type: 'image/png' });

/**
 * Gives false when the field prevented the paste, and true when the browser would insert the text
 * itself. The clipboard is made by hand, and has a text item only if a text is given.
 */
function paste(field: Element, file: File, text?: string) {
  const items = [{ kind: 'file', getAsFile: () => file }, ...(text ? [{ kind: 'string', type: 'text/plain' }] : [])];
  return fireEvent.paste(field, { clipboardData: { items, getData: () => text } });
}

// Each row holds the end of the title, what the inspection answers, and how many messages go out.
// `Array(sent).fill(…)` makes that an empty list for 0.
test.each([
  ['goes with the message', null, 1],
  ['keeps the message back when it can’t be read', { path: '/gone.png', kind: 'unavailable' }, 0],
])('a file that is still being read at Enter %s', async (_, inspected, sent) => {
  const look = Promise.withResolvers();
  stubApi({ inspectAttachmentFile: () => look.promise });
  const activity = new ChatRunActivity();
  const { field, type, onSubmit } = open({ activity });
  paste(field, shot());
  type('see this');
  fireEvent.keyDown(field, { key: 'Enter' });
  // Pressed again while the first still waits for the file; even so, one message at most may go
  // out.
  fireEvent.keyDown(field, { key: 'Enter' });
  expect(activity.holdsPage).toBe(1);
  look.resolve(inspected);
  await waitFor(() => expect(document.querySelector('.spinner')).toBeNull());
  // The count has to return to 0 in both rows, whether the message went or was kept.
  await waitFor(() => expect(activity.holdsPage).toBe(0), { timeout: 5000 });
  expect(onSubmit.mock.calls).toMatchObject(Array(sent).fill(['see this', [{ kind: 'image', name: 'shot.png' }]]));
  expect(field.value).toBe(sent ? '' : 'see this');
});

test.each([
  ['goes with the message', true, 1],
  ['keeps the message back when it is lost', false, 0],
])('what is dictated at Enter %s', async (_, written, sent) => {
  // The field is empty when "Send" is pressed, and the button works because `dictating` is set.
  // The text comes afterwards and still goes out, so it has to be taken once `endDictation` has
  // answered, not at the press.
  const spoken = Promise.withResolvers<boolean>();
  const voice = { buttons: null, bar: null, notice: null, dictating: true, endDictation: () => spoken.promise };
  const { field, type, onSubmit } = open({ voice });
  fireEvent.click(screen.getByRole('button', { name: 'Send' }));
  fireEvent.keyDown(field, { key: 'Enter' });
  expect(onSubmit).not.toHaveBeenCalled();
  type('Typed and said');
  await act(async () => spoken.resolve(written));
  expect(onSubmit.mock.calls).toEqual(Array(sent).fill(['Typed and said', []]));
  expect(field.value).toBe(sent ? '' : 'Typed and said');
});

test('while the agent waits for a key, what is typed goes out only once that is confirmed, and stays otherwise', async () => {
  const { field, type, onSubmit } = open({ secretAsked: 'secret' });
  expect(field.placeholder).toContain('Not here');
  type('sk-123');
  // "Cancel" has to come first, as it leaves the text for the second round. In both rounds Enter
  // by itself sends nothing and only brings up the question.
  for (const [answer, sent] of [
    ['Cancel', []],
    ['Send as message', [['sk-123', []]]],
  ] as const) {
    fireEvent.keyDown(field, { key: 'Enter' });
    expect([onSubmit.mock.calls, field.value]).toEqual([[], 'sk-123']);
    await act(async () => fireEvent.click(screen.getByRole('button', { name: answer })));
    expect(onSubmit.mock.calls).toEqual(sent);
  }
});

// Typing while a key is asked for marks the draft with `mayBeSecret`. The mark stays with the
// draft when the request ends and when another text is put in front of it. The next change made in
// the field sets it anew from `secretAsked`, so "a message" goes out without a question.
test('what was kept back from the agent that waited for a key is still asked about when that is over, until it is changed', async () => {
  const { field, type, onSubmit, draftBinding, show } = open({ secretAsked: 'secret' });
  const enter = () => fireEvent.keyDown(field, { key: 'Enter' });
  type('sk-123');
  show({ secretAsked: undefined });
  enter();
  await act(async () => fireEvent.click(screen.getByRole('button', { name: 'Cancel' })));
  act(() => void putInFront(draftBinding, [{ text: 'came back', attachments: [] }]));
  enter();
  await act(async () => fireEvent.click(screen.getByRole('button', { name: 'Cancel' })));
  expect([onSubmit.mock.calls, field.value]).toEqual([[], 'came back\n\nsk-123']);
  type('a message');
  enter();
  expect(onSubmit.mock.calls).toEqual([['a message', []]]);
});

test('while the agent waits for a key, a command goes its way', () => {
  // `isCommand` knows "/status" without the space that is typed after it, so it has to be asked
  // about the trimmed text.
  const { field, type, onSubmit } = open({ secretAsked: 'secret', isCommand: (text) => text === '/status' });
  type('/status ');
  fireEvent.keyDown(field, { key: 'Enter' });
  expect(onSubmit.mock.calls).toEqual([['/status', []]]);
});

// Each Enter claims what was added since the one before. The first takes "see this" with the
// picture, the second "and that" without any file, and ", too" stays, as no Enter followed it.
// Both wait for the picture, and go out in their order.
test('what is typed while a picture is read stays, or goes with its own Enter', async () => {
  const look = Promise.withResolvers();
  stubApi({ inspectAttachmentFile: () => look.promise });
  const { field, type, onSubmit } = open();
  paste(field, shot());
  for (const text of ['see this', 'see this and that']) {
    type(text);
    fireEvent.keyDown(field, { key: 'Enter' });
  }
  type('see this and that, too');
  look.resolve(null);
  await waitFor(() => expect(onSubmit).toHaveBeenCalledTimes(2));
  expect(onSubmit.mock.calls).toMatchObject([
    ['see this', [{ name: 'shot.png' }]],
    ['and that', []],
  ]);
  expect(field.value).toBe(', too');
});

test('cells of a spreadsheet are text, not their picture', async () => {
  stubApi({ inspectAttachmentFile: () => null });
  const { field, draftBinding } = open();
  // True: the browser is left to insert the text. The picture that came along is dropped as a mere
  // rendering of it.
  expect(paste(field, shot(), 'a\tb')).toBe(true);
  await waitFor(() => expect(document.querySelector('.spinner')).toBeNull());
  expect(draftBinding.read()?.attachments).toEqual([]);
});

// Both lengths are beyond what the field takes as typed text. The shorter text is carried in the
// attachment itself, the longer one is staged and referred to by its path.
test.each([
  [150_000, { kind: 'text-file', text: 'x'.repeat(150_000) }],
  [2_000_000, { kind: 'path-ref', path: '/staged', size: 2_000_000 }],
])('%i pasted characters would stall the field, and become a file', async (length, file) => {
  stubApi({ inspectAttachmentFile: () => null, stageAttachment: () => '/staged' });
  const { field, draftBinding } = open();
  const items = [{ kind: 'string', type: 'text/plain' }];
  const clipboardData = { items, files: [], types: [], getData: () => 'x'.repeat(length) };
  // The second paste doesn't wait for the first, and still needs a name of its own:
  // "pasted-text-2.txt".
  for (const _ of [1, 2]) expect(fireEvent.paste(field, { clipboardData })).toBe(false);
  const attachments = ['pasted-text.txt', 'pasted-text-2.txt'].map((name) => ({ ...file, name }));
  await waitFor(() => expect(draftBinding.read()).toMatchObject({ text: '', attachments }));
});

test('a paste on a full disk says so', async () => {
  // The error has no code, so the full disk has to be recognized by the message.
  const stageAttachment = () => Promise.reject(new Error('ENOSPC: no space left on device, write'));
  stubApi({ inspectAttachmentFile: () => null, stageAttachment });
  paste(open().field, new File(['%PDF'], 'a.pdf'));
  expect((await screen.findByRole('alert')).textContent).toContain('a.pdf: the disk is full');
});

// Both files have the same name and no type, and the second ends in the very bytes of the first,
// so the content must decide. A refusal is given back as an error and leaves no attachment.
test.each([
  ['of a Chinese Windows goes as its text', [0xd6, 0xd0, 0xce, 0xc4], { text: '中文' }],
  ['that is a film is refused', [0x47, 0x40, 0x00, 0xd6, 0xd0, 0xce, 0xc4], undefined],
])('for an engine elsewhere, a file %s', async (_, bytes, file) => {
  stubApi({ inspectAttachmentFile: () => ({ path: '/a.ts', kind: 'file' }) });
  const { handle, draftBinding } = open({ remoteMode: true });
  const errors = await handle.current?.addFiles([new File([new Uint8Array(bytes)], 'a.ts')]);
  expect(errors).toEqual(file ? [] : [{ code: 'remote-mode-binary', filename: 'a.ts' }]);
  expect(draftBinding.read()?.attachments[0]).toEqual(file && expect.objectContaining(file));
});

// What a file is called or claims to be doesn't settle its kind: "photos.png" turns out to be a
// folder, and "a.ts" is text in spite of its video type.
test('each file goes its own way, and two batches together keep to the limit', async () => {
  const inspectAttachmentFile = ({ name }: File) =>
    name === 'photos.png' ? { path: '/photos.png', kind: 'directory' } : null;
  stubApi({ inspectAttachmentFile, stageAttachment: (_: string, name: string) => `/staged/${name}` });
  const { handle, draftBinding } = open();
  const first = handle.current?.addFiles([
    new File([], 'photos.png', { type: 'image/png' }),
    new File(['%PDF'], 'a.pdf', { type: 'application/pdf' }),
    new File(['let a'], 'a.ts', { type: 'video/mp2t' }),
    new File([new Uint8Array([0xd6, 0xd0, 0xce])], 'gbk.csv'),
  ]);
  // Begun before the first batch is done. Four files of the first and six of the second make ten,
  // so one of the seven is refused.
  const second = handle.current?.addFiles(Array.from({ length: 7 }, shot));
  expect([await first, await second]).toEqual([[], [{ code: 'too-many', filename: 'shot.png' }]]);
  const kinds = draftBinding.read()?.attachments.map((one) => one.kind);
  expect(kinds).toEqual(['folder-ref', 'path-ref', 'text-file', 'path-ref', ...Array(6).fill('image')]);
});

// The draft stays whole until the turn has answered. If it takes "look" and the picture, just
// these leave, and "and more" remains of "look and more"; if not, nothing is lost.
test.each([
  [true, 'and more'],
  [false, 'look and more'],
])(
  'pictures sent into a running turn leave the draft, with their words, only if it takes them: %s',
  async (is, left) => {
    const taken = Promise.withResolvers<boolean>();
    const onImageInterjection = vi.fn(() => taken.promise);
    const { field, handle, type, draftBinding } = open({ isLoading: true, onImageInterjection });
    handle.current?.putBack('look', [picture]);
    fireEvent.keyDown(field, { key: 'Enter' });
    type('look and more');
    await act(async () => taken.resolve(is));
    expect(onImageInterjection).toHaveBeenCalledExactlyOnceWith('look', [picture]);
    expect(draftBinding.read()).toMatchObject({ text: left, attachments: is ? [] : [picture] });
  },
);

test('a double click takes away one file, not the next one, too', async () => {
  const { draftBinding } = open();
  const attachments = ['a', 'b', 'c'].map((id) => ({ ...picture, id, name: `${id}.png` }));
  // An update has to name the revision that it builds on, hence the reading just before.
  act(() => void draftBinding.update({ attachments }, draftBinding.read()?.revision ?? 0));
  const [first] = screen.getAllByRole('button', { name: /^Remove / });
  await userEvent.click(first as HTMLElement);
  // The buttons are looked up again because "b" has moved to the place of "a". This click comes
  // within the settling time of the `ChangeGuard`, and must not remove it.
  await userEvent.click(screen.getAllByRole('button', { name: /^Remove / })[0] as HTMLElement);
  expect(draftBinding.read()?.attachments.map(({ id }) => id)).toEqual(['b', 'c']);
});

test('the arrows bring back what was sent, but never over the user’s own words', () => {
  const { field, type, draftBinding } = open({ sentBefore: () => ['stored'] });
  // `fireEvent` gives false for a key that the field took, and then the text follows. For a key
  // left alone the result is `true`, not a text.
  const press = (key: string) => fireEvent.keyDown(field, { key }) || field.value;
  type('sent');
  press('Enter');
  // The walk runs over "", "sent", "stored", newest first: two steps back and two forth end at the
  // empty field.
  expect(['ArrowUp', 'ArrowUp', 'ArrowDown', 'ArrowDown'].map(press)).toEqual(['sent', 'stored', 'sent', '']);
  press('ArrowUp');
  // A recalled text is committed as a copy, so it doesn't count as the user's own until it is
  // edited.
  expect(hasOwnContent(draftBinding.read())).toBe(false);
  type('mine');
  expect(hasOwnContent(draftBinding.read())).toBe(true);
  press('ArrowUp');
  expect(field.value).toBe('mine');
});

test('a long text that comes back is shown at its end, and stays where one types in it', () => {
  const { field, type } = open({ sentBefore: () => ['long\ntext'] });
  // The test's DOM lays nothing out, so the height needs a made-up value. The caret goes to 9, the
  // length of the text with its line break.
  vi.spyOn(field, 'scrollHeight', 'get').mockReturnValue(500);
  fireEvent.keyDown(field, { key: 'ArrowUp' });
  expect([field.value, field.selectionStart, field.scrollTop]).toEqual(['long\ntext', 9, 500]);
  field.scrollTop = 0;
  // Typing notes the new text as known before the draft changes, so the field isn't scrolled to
  // its end again.
  type('a long\ntext');
  expect(field.scrollTop).toBe(0);
});
