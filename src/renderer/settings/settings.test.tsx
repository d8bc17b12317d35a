/*
 * Tests the settings dialog through its provider and service, and the behaviour of the shared
 * dialogs it builds on. Page stands for the app behind: it hands the service to the tests and
 * offers a button whose focus can be followed. The language pane is replaced by a small one that
 * fails or holds the closing back as the variables broken and held tell it. The last two tests
 * render AppModal directly, beside the provider that beforeEach has put up.
 */
import { act, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useEffect, useState } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import { stubApi } from '../api.fixture.ts';
import { setLocale } from '../i18n/index.ts';
import { AppModal, AppModalBlockedContext, AppModalTitle, ConfirmDialog } from '../ui/index.ts';
import { type CloseInterceptor, useSettingsCloseGuard } from './close-guard.ts';
import { resolveSection } from './navigation.ts';
import { SettingsModalProvider, type SettingsService, useSettingsModal } from './service.tsx';
import './settings-modal.tsx'; // loaded ahead: the first test would wait for all panes

let service: SettingsService;
/**
 * Read at the moment of closing and not when the pane mounts, so a test may set it before or after
 * opening.
 */
let held: CloseInterceptor | undefined;
/**
 * beforeEach leaves this one alone: a test that sets it has to set it back.
 */
let broken = false;

// Vitest hoists this call above the imports, so the dialog gets the replaced pane. The factory
// touches held and broken only when the pane renders or closes, after both are initialised.
vi.mock('./panes/language.tsx', () => ({
  LanguagePane() {
    if (broken) throw new Error('a pane that fails');
    const { setInterceptor } = useSettingsCloseGuard();
    useEffect(() => {
      setInterceptor((proceed) => held?.(proceed) ?? false);
      // Takes the interceptor away as the pane unmounts; without it, a pane that was left would
      // still hold the dialog open.
      return () => setInterceptor();
    }, [setInterceptor]);
    return <p>Language pane</p>;
  },
}));

function Page() {
  service = useSettingsModal();
  return <button type="button">Behind</button>;
}

/**
 * The async act lets the promises and effects that opening sets off settle before the test goes
 * on.
 */
const open = (section?: string) => act(async () => service.openSettings(section));
const title = () => screen.queryByRole('heading', { level: 3 })?.textContent;

beforeEach(() => {
  setLocale('en');
  stubApi();
  held = undefined;
  render(
    <SettingsModalProvider>
      <Page />
    </SettingsModalProvider>,
  );
});

// Names are trimmed and their case ignored. 'toString' is there because a plain object lookup
// would find the inherited method, and 7 because a caller may pass something other than a string.
test.each([
  [undefined, 'appearance'],
  ['  LANGUAGE ', 'language'],
  ['toString', 'appearance'],
  [7, 'appearance'],
])('%s opens %s', (name, section) => expect(resolveSection(name)).toBe(section));

test('a second request turns the open dialog to its section; Escape gives the focus back', async () => {
  // Focused before opening, as this is the element that the focus must return to.
  screen.getByText('Behind').focus();
  await open();
  await vi.waitFor(() => expect(title()).toBe('Appearance'));
  await open('language');
  expect(title()).toBe('Language');
  await userEvent.keyboard('{Escape}');
  await vi.waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  expect(document.activeElement).toBe(screen.getByText('Behind'));
});

test('the entry of the section that was asked for takes the keys', async () => {
  await open('language');
  // The text is that of the row in the list; the replaced pane would read 'Language pane'.
  await vi.waitFor(() => expect(document.activeElement?.textContent).toBe('Language'));
});

test('opened again while it fades out, it still gives the focus back to where it was', async () => {
  const fading = Promise.withResolvers<Animation>();
  // The fade lasts until the test resolves the promise, so the second opening is sure to fall
  // within the first closing.
  Element.prototype.getAnimations = () => [{ finished: fading.promise }] as Animation[];
  screen.getByText('Behind').focus();
  await open();
  await userEvent.keyboard('{Escape}');
  await open();
  await userEvent.keyboard('{Escape}');
  await act(async () => fading.resolve({} as Animation));
  await vi.waitFor(() => expect(document.activeElement).toBe(screen.getByText('Behind')));
  // Takes the stub off the prototype, so that it doesn't reach later tests.
  Reflect.deleteProperty(Element.prototype, 'getAnimations');
});

test('a pane that fails leaves the window standing and can be tried again', async () => {
  // React logs an error that a boundary catches; this keeps it out of the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  broken = true;
  await open('language');
  await vi.waitFor(() => expect(screen.getByRole('dialog').textContent).toContain('Something went wrong'));
  expect(screen.getByText('Behind')).toBeDefined();
  // Has to come before the click, since trying again renders the pane at once.
  broken = false;
  await userEvent.click(screen.getByText('Try again'));
  expect(title()).toBe('Language');
});

test('a pane can hold the closing back, until it is left', async () => {
  let proceed = () => {};
  held = (next) => {
    proceed = next;
    return true;
  };
  await open('language');
  await userEvent.keyboard('{Escape}');
  expect(title()).toBe('Language');
  // What was kept is the dialog's own onClose, so calling it closes without asking the interceptor
  // a second time.
  await act(async () => proceed());
  await vi.waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());

  // held still answers true here. Only leaving the language pane, which clears its interceptor,
  // lets Escape through.
  await open('language');
  await userEvent.click(screen.getByRole('button', { name: 'Appearance' }));
  await userEvent.keyboard('{Escape}');
  await vi.waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
});

/**
 * The outer dialog stays open whatever happens, so a request to close it shows only as a call of
 * onClose.
 */
function Asking({ onClose }: { onClose(open: boolean): void }) {
  const [asking, setAsking] = useState(true);
  return (
    <AppModal open onOpenChange={onClose}>
      <AppModalTitle>Account</AppModalTitle>
      <ConfirmDialog
        open={asking}
        title="Discard?"
        confirmLabel="Discard"
        cancelLabel="Keep"
        onConfirm={() => {}}
        onCancel={() => setAsking(false)}
      >
        Nothing is kept.
      </ConfirmDialog>
    </AppModal>
  );
}

test('one Escape closes the question only, not the dialog that asked it', async () => {
  const closed = vi.fn();
  render(<Asking onClose={closed} />);
  await userEvent.keyboard('{Escape}');
  expect(screen.queryByRole('alertdialog')).toBeNull();
  expect(closed).not.toHaveBeenCalled();
  await userEvent.keyboard('{Escape}');
  expect(closed).toHaveBeenCalledWith(false);
});

test('dialogs give way to the sign-in gate and don’t come back by themselves', async () => {
  const closed = vi.fn();
  // The same tree each time, so rerender changes the props of one mounted dialog and doesn't make
  // a new one.
  const screenWith = (blocked: boolean, isOpen: boolean) => (
    <AppModalBlockedContext value={blocked}>
      <AppModal open={isOpen} onOpenChange={closed}>
        <AppModalTitle>Skills</AppModalTitle>
      </AppModal>
    </AppModalBlockedContext>
  );
  const { rerender } = render(screenWith(false, true));
  rerender(screenWith(true, true));
  expect(screen.queryByText('Skills')).toBeNull();
  expect(closed).toHaveBeenCalledExactlyOnceWith(false);
  // The owner has followed the request to close by now, so lifting the block shows nothing; only
  // the next opening does.
  rerender(screenWith(false, false));
  expect(screen.queryByText('Skills')).toBeNull();
  rerender(screenWith(false, true));
  expect(screen.getByText('Skills')).toBeDefined();
});
