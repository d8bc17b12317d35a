import { useEffect, useLayoutEffect, useRef } from 'react';
import { isRecord } from '../../../shared/record.ts';
import { useSettingsModal } from '../../settings/index.ts';
import { all } from '../../window-events.ts';
import type { CommandHost } from '../commands/index.ts';
import { subscribeChatReadinessInvalidation } from '../readiness/index.ts';
import type { ChatPage } from './page.ts';

interface CommandsInput extends Pick<CommandHost, 'profile' | 'mode' | 'setFastMode' | 'onNewChat' | 'onClear'> {
  active: boolean;
  /** The dashboard is this chat's road. */
  enabled: boolean;
}

/** Gives a page's commands what they act on, and keeps the engine's list of them fresh while the page is in front. */
export function useCommands(page: ChatPage, { active, enabled, ...host }: CommandsInput): void {
  const { openSettings } = useSettingsModal();
  const selected = useRef('');
  useLayoutEffect(() => {
    page.commandHost.current = {
      ...host,
      usage: () => page.store.get().usage,
      selectedText: () => selected.current,
      openSettings: (section) => openSettings(section, { profile: host.profile }),
    };
  });

  useEffect(() => {
    if (!active) return;
    // Typing the command takes the selection away, so it is remembered.
    function remember() {
      const selection = document.getSelection();
      const inTranscript = selection?.anchorNode?.parentElement?.closest('.transcript');
      if (inTranscript && !selection?.isCollapsed) selected.current = String(selection);
    }
    document.addEventListener('selectionchange', remember);
    return () => document.removeEventListener('selectionchange', remember);
  }, [active]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another road or profile has other commands.
  useEffect(() => {
    if (!active) return;
    const refresh = () => void page.catalog.load(false);
    refresh();
    return all(
      subscribeChatReadinessInvalidation(window.ostrelAPI, refresh),
      window.ostrelAPI.onBackendUpdate((status) => isRecord(status) && status.state === 'done' && refresh()),
    );
  }, [page, active, enabled, host.profile]);
}
