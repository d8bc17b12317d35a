/*
 * Renders rows into a test DOM and checks what a reader sees and can press: the text left after
 * its error is taken out, times, Markdown, approval and top-up buttons, file names, code blocks.
 * Two small builders feed nearly all cases: one makes an agent's message, the other puts it in a
 * row that is last and not loading. Tests of change rerender the same row, so they also check what
 * survives an update. Calls to the main API are answered by a stub, which also records what was
 * asked.
 */
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { stubApi } from '../../../api.fixture.ts';
import { setLocale } from '../../../i18n/index.ts';
import { ArtifactDistributionContext } from '../../../settings/index.ts';
import { raise } from '../../../window-events.ts';
import type { BubbleMessage } from '../../rows/index.ts';
import type { RowActions } from '../actions.ts';
import { ToolDisclosureProvider } from '../disclosure.tsx';
import { bubbleText } from './bubble-text.ts';
import { MessageRow } from './message-row.tsx';

// Each line of code becomes a single red piece, so a test can read the coloured pieces as lines.
// It still answers through a promise, so colours come after the first render and have to be waited
// for.
vi.mock('../markdown/highlight.ts', () => ({
  highlightCode: async (code: string) => code.split('\n').map((line) => [[line, 'red']]),
}));
// Buttons and notes are looked up by their English words below, so the locale has to be set before
// a row is drawn.
setLocale('en');

const answer = (content: string, more: Partial<BubbleMessage> = {}): BubbleMessage => ({
  id: 'a',
  role: 'agent',
  content,
  ...more,
});
/**
 * The key is the message's id: a rerender with the same id updates the mounted row, and two
 * messages can stand side by side in one array. The empty actions do as long as a test presses
 * nothing that needs them.
 */
const row = (msg: BubbleMessage, requestWaits = false) => (
  <MessageRow key={msg.id} msg={msg} isLast isLoading={false} requestWaits={requestWaits} actions={{} as RowActions} />
);

// The error is cut only where it is a paragraph of its own at the end, even with a line break
// behind it. Within a sentence or an open code fence it stays. A tool call written as tags goes
// too, unless it is quoted as inline code.
test.each([
  ['Half.\n\nNo key\n', 'Half.'],
  ['No key', ''],
  ['Half. No key', 'Half. No key'],
  ['```\nx\n\nNo key', '```\nx\n\nNo key'],
  ['A<skill_view>{"name":"x"}</skill_view> `<a_b>{}</a_b>`', 'A `<a_b>{}</a_b>`'],
])('%j with its error shows %j', (content, shown) =>
  expect(bubbleText(answer(content, { error: 'No key' }))).toBe(shown),
);

// Seconds, milliseconds, microseconds and nanoseconds all come down to 1.7e12 ms. Zero lies before
// the earliest accepted date, and 1e300 is still far beyond the last one after its division, so
// both draw no time element.
test('a time in any unit is the same time, and what no date can hold is none', () => {
  const times = [1.7e9, 1.7e12, 1.7e15, 1.7e18, 0, 1e300].map((timestamp) =>
    render(row(answer('x', { timestamp })))
      .container.querySelector('time')
      ?.getAttribute('datetime'),
  );
  expect(times).toEqual([...Array(4).fill('2023-11-14T22:13:20.000Z'), undefined, undefined]);
});

// The clock starts 30 seconds before midnight, and a minute later it is 00:00:30 of the next day.
// The row gets no new props in between, so the change must come from the row's own watch on the
// day.
test('from midnight on a time is told with its day', () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 1, 23, 59, 30) });
  // Registered before the first expectation, so real timers come back even if one fails; later
  // tests wait on real timeouts.
  onTestFinished(() => void vi.useRealTimers());
  const { container } = render(row(answer('x', { timestamp: Date.now() })));
  const shown = () => container.querySelector('time')?.textContent;
  expect(shown()).toBe('23:59');
  act(() => void vi.advanceTimersByTime(60_000));
  expect(shown()).toBe('Yesterday, 23:59');
});

// Cases where plain Markdown rules would misread Chinese text: a single tilde is a range and not a
// deletion, bold may end right after full-width punctuation, a bare link stops before a full-width
// comma while a written-out link keeps it, and lettered lines stay lines. A string need only occur
// in the paragraph's HTML.
test.each([
  ['白天10~20度，夜里5~10度', '白天10~20度，夜里5~10度'],
  ['~~旧~~新', '<del>旧</del>新'],
  ['**注意：**请先**备份**。', '<strong>注意：</strong>请先<strong>备份</strong>。'],
  [
    '见https://a.example/b，**再**试',
    /<a href="https:\/\/a.example\/b"[^>]*>https:\/\/a.example\/b<\/a>，<strong>再<\/strong>试/,
  ],
  ['[说明](https://a.example/甲，乙)', /<a href="https:\/\/a.example\/%E7%94%B2%EF%BC%8C%E4%B9%99"[^>]*>说明<\/a>/],
  ['`curl https://a.example，x`', '<code>curl https://a.example，x</code>'],
  ['A. 苹果\nB. 香蕉', /A. 苹果<br>\s*B. 香蕉/],
])('an answer reads as its writer meant it: %s', (text, html) => {
  expect(render(row(answer(text))).container.querySelector('.prose p')?.innerHTML).toMatch(html);
});

// A lone dash below a line of text is Markdown's underline for a heading. In a growing answer it
// may just be the start of a list, as the second render shows.
test('a line that has only begun makes no heading of the one above it', () => {
  // Both `grows` and `pending` are needed, since the row takes a text as growing only with the two
  // together. Spreading the props leaves the key behind, so each call updates the same row.
  const growing = (content: string) => (
    <MessageRow {...row(answer(content, { pending: true })).props} isLoading grows />
  );
  const { container, rerender } = render(growing('Buy:\n-'));
  expect(container.querySelector('h2')).toBeNull();
  rerender(growing('Buy:\n- milk'));
  expect(container.querySelector('li')?.textContent).toBe('milk');
});

test('a reply that asks for leave has its buttons only while no request waits', () => {
  const asking = answer('Do you want me to proceed?');
  const { rerender } = render(row(asking));
  expect(screen.queryByRole('button', { name: 'Approve' })).not.toBeNull();
  rerender(row(asking, true));
  expect(screen.queryByRole('button', { name: 'Approve' })).toBeNull();
});

test('a refusal for want of balance leads to the top-up, and says so no more once there is a balance', async () => {
  // The stub reads this variable at each call, so a new value counts from the next refresh on.
  let balanceYuan = 0;
  stubApi({
    orgCurrent: () => ({ ok: true, kind: 'personal' }),
    authStatus: () => ({ available: true, loggedIn: true, account: { accountId: '1' } }),
    billingBalance: () => ({ ok: true, balanceYuan }),
  });
  const onTopUp = vi.fn();
  const msg = answer('', { error: 'Your balance is used up.', errorAction: { kind: 'top-up' } });
  const refusal = (isLast: boolean) => (
    <MessageRow {...{ msg, isLast }} isLoading={false} requestWaits={false} actions={{ onTopUp } as never} />
  );
  const { rerender } = render(refusal(true));
  fireEvent.click(screen.getByRole('button', { name: 'Top up' }));
  expect(onTopUp).toHaveBeenCalled();
  balanceYuan = 50;
  raise('balance:refresh');
  await screen.findByText(/got no answer. Your balance is ¥50.00/);
  expect(screen.queryByText('Your balance is used up.')).toBeNull();

  // One yuan is not enough to count as a balance again: the refusal returns, though 50 had lifted
  // it.
  balanceYuan = 1;
  raise('balance:refresh');
  await screen.findByText('Your balance is used up.');
  // No longer the last message, the refusal speaks of the past instead of the present.
  rerender(refusal(false));
  screen.getByText(/was used up at the time/);
});

// `onTopUp` is passed here too, so it is the distribution, and not a lacking action, that keeps
// the button away.
test('where there are no accounts, a used-up balance is the provider’s, and no button offers to top it up', () => {
  const msg = answer('', { error: 'Your balance is used up.', errorAction: { kind: 'top-up' } });
  render(
    <ArtifactDistributionContext value="offline">
      <MessageRow msg={msg} isLast isLoading={false} requestWaits={false} actions={{ onTopUp() {} } as never} />
    </ArtifactDistributionContext>,
  );
  screen.getByText(/Your balance with the model’s provider is used up/);
  expect(screen.queryByRole('button', { name: 'Top up' })).toBeNull();
});

test('files stand inside of the Markdown, and other machines are asked only after a click', async () => {
  const { asked } = stubApi({ mediaFileExists: (path: string) => path.includes('__a__') });
  // The underscores and asterisks in these names would be emphasis to Markdown, so paths must be
  // found before it eats them. The second paragraph mixes a remote picture, a network share, a
  // link without a scheme and a plain web link whose query merely ends like a file.
  const text = [
    '| File |\n|---|\n| /tmp/__a__.pdf |\n| **/tmp/gone_*_.pdf** |',
    '![x](https://evil.example/a.png?secret) \\\\host\\share\\b.png [c](//host/c.pdf) https://a.org/?f=/d.png',
  ].join('\n\n');
  const { container } = render(row(answer(text)));
  expect((await screen.findByRole('button', { name: '__a__.pdf' })).closest('td')).not.toBeNull();
  expect(container.querySelector('td strong')?.textContent).toBe('/tmp/gone_*_.pdf');
  // `getByRole` throws if there are two, so this also proves that the address beginning with
  // `//host` became no link.
  expect(screen.getByRole('link').getAttribute('href')).toBe('https://a.org/?f=/d.png');
  expect(container.querySelector('img')).toBeNull();
  // Even asking whether a file on a share exists would reach the other machine, so no call may
  // name it before the click.
  expect(JSON.stringify(asked.mock.calls)).not.toContain('host');

  fireEvent.click(screen.getByRole('button', { name: /share/ }));
  expect(asked).toHaveBeenLastCalledWith('mediaFileExists', ['\\\\host\\share\\b.png']);
  fireEvent.click(screen.getByRole('button', { name: /evil/ }));
  expect(container.querySelector('img')).not.toBeNull();
});

// Two questions are out when the row goes. Their answers arrive only afterwards and must not start
// the next of the 200.
test('of many files only a few are asked about at a time, and none once the answer is out of sight', async () => {
  const found = Promise.withResolvers<boolean>();
  const { asked } = stubApi({ mediaFileExists: () => found.promise });
  const { unmount } = render(row(answer('/a.pdf '.repeat(200))));
  unmount();
  found.resolve(false);
  // A timeout runs after all promise callbacks that are already due, so a further question would
  // have been counted by now.
  await new Promise((resolve) => setTimeout(resolve));
  expect(asked.mock.calls.filter(([name]) => name === 'mediaFileExists')).toHaveLength(2);
});

test('code keeps its colours while it grows', async () => {
  const { container, rerender } = render(row(answer('```ts\nlet a;\nlet')));
  const coloured = () => [...container.querySelectorAll('code [style]')].map((piece) => piece.textContent);
  await waitFor(() => expect(coloured()).toEqual(['let a;', 'let']));
  rerender(row(answer('```ts\nlet a;\nlet b;\nmore')));
  // Checked at once, before new colours can arrive: the old pieces still colour the start they
  // match, and the added text follows uncoloured.
  expect([coloured(), container.querySelector('code')?.textContent]).toEqual([
    ['let a;', 'let'],
    'let a;\nlet b;\nmore',
  ]);
});

// Three equal blocks of 50 lines, two in one message and one in another. Opening the first must
// leave two folded, so neither the code nor the message's id alone can tell blocks apart.
test('unfolding long code unfolds no other', () => {
  const code = `\`\`\`\n${'line\n'.repeat(50)}\`\`\``;
  render(
    <ToolDisclosureProvider>
      {[row(answer(`${code}\n\n${code}`)), row(answer(code, { id: 'b' }))]}
    </ToolDisclosureProvider>,
  );
  fireEvent.click(screen.getAllByRole('button', { expanded: false })[0] as Element);
  expect(screen.getAllByRole('button', { expanded: false })).toHaveLength(2);
});

test('a paragraph of a megabyte stands as it was written', () => {
  // Nine UTF-16 units times 120,000 make 1,080,000. The asterisks show that no Markdown was
  // applied, and the emoji, a pair of units, would break if the text were cut between its halves.
  const text = '*word* 😀'.repeat(120_000);
  expect(render(row(answer(text))).container.querySelector('.plain')?.textContent).toBe(text);
});
