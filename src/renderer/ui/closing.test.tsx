/*
 * Checks what is left behind when something closes or disappears: when its elements go, who has
 * the focus next, and what an unanswered question or a repeated notice comes to. The tests render
 * the real components and read the result from the document, mostly through visible texts and
 * `document.activeElement`. Notices are raised by calling `toast` from outside React and show up
 * in whichever `Toasts` is rendered. Where a result may come after the render, an awaited `act` or
 * `waitFor` stands before the check.
 */
import { act, cleanup, fireEvent, render, renderHook, screen, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { AfterChoiceContext } from './after-choice.ts';
import { KEEPS_FOCUS } from './keeps-focus.ts';
import { Menu, MenuItem } from './menu.tsx';
import { AppModal, AppModalTitle } from './modal.tsx';
import { PageFrame } from './page-frame.tsx';
import { Popover } from './popover.tsx';
import { Toasts, toast } from './toast.tsx';
import { useConfirm } from './use-confirm.tsx';

// Without this, the trees of earlier tests would stay in the document, and `getByText('Model')`
// would throw in the second run of the menu test because it finds two.
afterEach(cleanup);

test('a closed dialog goes when its fading ends, and waits for nothing that moves in it', async () => {
  const fading = Promise.withResolvers<void>();
  // This promise never settles, so a dialog that also waited for animations in its subtree would
  // never go.
  const inside = { finished: new Promise<void>(() => {}) };
  Element.prototype.getAnimations = vi.fn(
    (options) => [{ finished: fading.promise }, ...(options?.subtree ? [inside] : [])] as unknown as Animation[],
  );
  const dialog = (open: boolean) => (
    <AppModal open={open} onOpenChange={() => {}}>
      <AppModalTitle>Settings</AppModalTitle>
    </AppModal>
  );
  const { rerender } = render(dialog(true));
  rerender(dialog(false));
  // An empty `act` lets pending effects and promise callbacks run, so the dialog has had its
  // chance to go too early before the next line looks for it.
  await act(async () => {});
  expect(screen.queryByText('Settings')).not.toBeNull();
  await act(async () => fading.resolve());
  expect(screen.queryByText('Settings')).toBeNull();
});

test('a question that nobody can see any more is answered with no, and a notice says what wasn’t done', async () => {
  const { result, unmount } = renderHook(() => useConfirm());
  const [confirm] = result.current;
  // The hook's owner is gone before the question is put, so no dialog can show it; the notice
  // needs a `Toasts` of its own.
  unmount();
  render(<Toasts closeLabel="Close" />);
  const question = { title: 'Install?', text: '', confirmLabel: 'Yes', unasked: 'Not installed' };
  await act(async () => expect(await confirm(question)).toBe(false));
  expect(screen.queryByText('Not installed')).not.toBeNull();
});

test('a notice that comes again stands there once, unless each has its own way on', async () => {
  render(<Toasts closeLabel="Close" />);
  const action = { label: 'Retry', run: () => {} };
  await act(async () => {
    toast('No task is ready');
    toast('No task is ready');
    // These two share text and action and differ only in their `id`; both must stay, while the
    // plain text above, given twice, is shown once.
    for (const id of ['one', 'two']) toast('Not read', { id, action });
  });
  expect(screen.getAllByText('No task is ready')).toHaveLength(1);
  expect(screen.getAllByText('Retry')).toHaveLength(2);
});

test('a notice stays while it is pointed at, and goes when it only appeared under a resting mouse', () => {
  vi.useFakeTimers();
  // Registered before anything can fail, so that a failed check doesn't leave later tests with a
  // clock that stands still.
  onTestFinished(() => void vi.useRealTimers());
  render(<Toasts closeLabel="Close" />);
  // Gives `undefined`, not null, once the notice is gone, which is what the checks below compare
  // with.
  const shown = (text: string) => screen.queryByText(text)?.parentElement;
  act(() => void ['Resting', 'Pointed at'].map((text) => toast(text)));
  // Both notices get the enter event that a resting mouse also causes when something appears under
  // it. Only the second gets a move, and that alone must hold it past the 60 seconds.
  for (const text of ['Resting', 'Pointed at']) fireEvent.pointerEnter(shown(text) as Element);
  fireEvent.pointerMove(shown('Pointed at') as Element);
  act(() => void vi.advanceTimersByTime(60_000));
  expect([shown('Resting'), shown('Pointed at')]).toEqual([undefined, expect.anything()]);
  fireEvent.pointerLeave(shown('Pointed at') as Element);
  act(() => void vi.advanceTimersByTime(60_000));
  expect(shown('Pointed at')).toBeUndefined();
});

test('what is removed with its button hands the focus to the next row, and the last one to the page’s heading', async () => {
  const page = (names: string[]) => (
    <PageFrame title="Servers">
      <div className={KEEPS_FOCUS}>
        {names.map((name) => (
          <div key={name} className="row">
            <button type="button">{name}</button>
          </div>
        ))}
      </div>
    </PageFrame>
  );
  const { rerender } = render(page(['one', 'two']));
  // Focuses the button first, since only the loss of a focused element calls for an heir. The
  // calls build on each other: the second starts from the page that the first has left.
  const remove = async (name: string, left: string[]) => {
    screen.getByText(name).focus();
    rerender(page(left));
    await act(async () => {});
    return document.activeElement;
  };
  // The heir is the row around the button, not the button itself.
  expect(await remove('one', ['two'])).toBe(screen.getByText('two').parentElement);
  expect(await remove('two', [])).toBe(screen.getByRole('heading'));
});

test('where no heading is left either, as in a dialog, the part itself has the focus', async () => {
  const part = (busy: boolean) => (
    <section className={KEEPS_FOCUS}>{busy && <button type="button">Cancel</button>}</section>
  );
  const { rerender, container } = render(part(true));
  screen.getByText('Cancel').focus();
  rerender(part(false));
  await act(async () => {});
  expect(document.activeElement).toBe(container.firstChild);
});

/**
 * The menu's item needs no handler, as choosing it closes the menu; the popover's button has to
 * close its popover itself.
 */
function Picker({ kind }: { kind: string }) {
  const [open, setOpen] = useState(false);
  const given = { open, onOpenChange: setOpen, trigger: <button type="button">Model</button> };
  return kind === 'menu' ? (
    <Menu {...given}>
      <MenuItem>Choice</MenuItem>
    </Menu>
  ) : (
    <Popover {...given} label="Models">
      <button type="button" onClick={() => setOpen(false)}>
        Choice
      </button>
    </Popover>
  );
}

test.each(['menu', 'popover'])(
  'a %s leads to the field that it belongs to after a choice and for the mouse, and keys that chose nothing to its button',
  async (kind) => {
    render(
      <AfterChoiceContext value={() => screen.getByRole('textbox').focus()}>
        <textarea />
        <Picker kind={kind} />
      </AfterChoiceContext>,
    );
    const focused = () => document.activeElement?.tagName;
    const press = () => userEvent.click(screen.getByText('Model'));
    const enter = () => {
      screen.getByText('Model').focus();
      return userEvent.keyboard('{Enter}');
    };
    const giveUp = () => userEvent.keyboard('{Escape}');
    const choose = () => userEvent.click(screen.getByText('Choice'));
    // Each line is a way in, a way out and the element that must have the focus afterwards. Only a
    // menu opened by key and left by Escape goes back to its button; the last line closes it by a
    // second press on that button. All four run on one rendered tree, so each starts with the
    // focus where the one before left it.
    for (const [open, leave, heir] of [
      [press, giveUp, 'TEXTAREA'],
      [enter, giveUp, 'BUTTON'],
      [enter, choose, 'TEXTAREA'],
      [press, press, 'TEXTAREA'],
    ] as const) {
      await open();
      // Throws if nothing has opened; otherwise the check for a vanished choice could pass without
      // any opening.
      screen.getByText('Choice');
      await leave();
      await vi.waitFor(() => expect([screen.queryByText('Choice'), focused()]).toEqual([null, heir]));
    }
  },
);

/**
 * `remove` doesn't close the dialog, so the test can press its button several times in a row.
 */
function Row({ remove }: { remove(): void }) {
  const [asks, setAsks] = useState(false);
  return (
    <>
      <button type="button" onClick={() => setAsks(true)}>
        Delete…
      </button>
      <AppModal open={asks} onOpenChange={setAsks}>
        <AppModalTitle>Delete this chat?</AppModalTitle>
        <button type="button" onClick={remove}>
          Delete
        </button>
      </AppModal>
    </>
  );
}

test('the second press of a double click doesn’t count in the dialog that the first has opened', () => {
  const remove = vi.fn();
  render(<Row remove={remove} />);
  // `detail` is the browser's count of clicks in quick succession: 2 marks the second press of a
  // double click, 0 a click without a mouse.
  const press = (name: string, detail: number) => {
    const button = screen.getByText(name);
    for (const type of ['mouseDown', 'mouseUp', 'click'] as const) fireEvent[type](button, { detail });
  };
  press('Delete…', 1);
  // Ignored, because the first press of this pair fell on the button outside the dialog. The click
  // by key then makes one call, and the full pair that starts inside makes two more, three in all.
  press('Delete', 2);
  fireEvent.click(screen.getByText('Delete'), { detail: 0 }); // by a key
  expect(remove).toHaveBeenCalledTimes(1);
  press('Delete', 1);
  press('Delete', 2);
  expect(remove).toHaveBeenCalledTimes(3);
});

test('a notice can be closed beside a dialog that stays open', async () => {
  const close = vi.fn();
  render(
    <>
      <AppModal open onOpenChange={close}>
        <AppModalTitle>New task</AppModalTitle>
      </AppModal>
      <Toasts closeLabel="Close" />
    </>,
  );
  act(() => void toast('Backup created', { tone: 'ok' }));
  const notice = screen.getByText('Backup created').closest<HTMLElement>('.toast');
  // The lookup is limited to the notice, so a button of the same name elsewhere can't be hit. The
  // option turns off user-event's refusal to click where `pointer-events` is `none`.
  await userEvent.click(within(notice as HTMLElement).getByLabelText('Close'), { pointerEventsCheck: 0 });
  // Waits a little in real time, so that a dialog that closes with a delay would be noticed by the
  // last check.
  await act(() => new Promise((resolve) => setTimeout(resolve, 20)));
  expect(screen.queryByText('Backup created')).toBeNull();
  expect(close).not.toHaveBeenCalled();
});
