/*
 * Tests that `useVoice` ties a voice to its tab's life, with the loaded module replaced by a small
 * fake whose calls can be counted.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { setLocale, t } from '../i18n/index.ts';
import { createStore } from '../store.ts';
import type { VoiceHost } from './host.ts';
import { useVoice } from './use-voice.tsx';

const detach = vi.fn();
const voice = { mode: createStore('none'), attach: () => detach, follow() {}, toggleDictation: vi.fn() };
// `voice` is read only when `loadVoice` is called, so the mock may be hoisted above its
// definition.
vi.mock('./screen/load.tsx', () => ({ loadVoice: () => ({ voice, chooser: () => null }) }));

const Tab = () => useVoice({} as VoiceHost).buttons;
function dictateInNewTab() {
  const tab = render(<Tab />);
  fireEvent.click(screen.getByRole('button', { name: t('chat.voiceInput') }));
  return tab;
}

test('a tab that closes while its voice loads starts nothing; one that closes later ends what it started', async () => {
  setLocale('en');
  dictateInNewTab().unmount();
  // Without this wait the check below would pass merely because the import hadn't finished.
  await vi.dynamicImportSettled();
  expect(voice.toggleDictation).not.toHaveBeenCalled();

  const tab = dictateInNewTab();
  await vi.waitFor(() => expect(voice.toggleDictation).toHaveBeenCalledOnce());
  tab.unmount();
  // Once in all: the first tab never attached.
  expect(detach).toHaveBeenCalledOnce();
});
