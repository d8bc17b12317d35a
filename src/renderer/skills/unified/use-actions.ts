import { useState } from 'react';
import type { BundleInstallResult, SkillCliResult } from '../../../shared/skills/outcomes.ts';
import { whileBusy } from '../../../shared/while-busy.ts';
import { useI18n } from '../../i18n/index.ts';
import { createStore, useStore } from '../../store.ts';
import { toast } from '../../ui/index.ts';
import { useLatest } from '../../use-latest.ts';
import { failureText, rejection } from '../failure-text.ts';
import { lateActions } from './use-skill-lists.ts';

export interface Action {
  verb: 'installed' | 'updated' | 'removed';
  /** What it is about; an import learns that from the reply. */
  name?: string;
  version?: string;
  /** Undefined when the user has thought better of it. */
  request(): Promise<BundleInstallResult | SkillCliResult | undefined>;
}

export const isImport = (action?: Action) => action !== undefined && action.name === undefined;

export interface Messages {
  notice?: string;
  /** The notice offers the way to the chat. */
  canUseInstalled?: boolean;
  error?: string;
  importError?: string;
}

/** What each profile is at. It goes on when the page is left, and the next showing says so. */
const running = createStore<Record<string, Action | undefined>>({});

/** Installs, updates, removes and imports, one at a time. An action is over when the lists show its result. */
export function useActions(profile: string, afterSuccess: () => Promise<void>) {
  const { t } = useI18n();
  const busy = useStore(running)[profile];
  const [messages, setMessages] = useState<Messages>({});
  const begin = useLatest();
  const say = (changes: Messages) => setMessages((before) => ({ ...before, ...changes }));

  async function run(action: Action): Promise<void> {
    if (running.get()[profile]) return; // a chooser may answer long after the page that opened it was drawn
    const mark = (now: boolean) => running.update((all) => ({ ...all, [profile]: now ? action : undefined }));
    await whileBusy(mark, () => perform(action));
  }

  async function perform(action: Action): Promise<void> {
    const isCurrent = begin();
    const place = isImport(action) ? 'importError' : 'error';
    say({ canUseInstalled: false, error: undefined, [place]: undefined });
    const reply = await action.request().catch((failure) => ({ success: false as const, ...rejection(failure) }));
    if (!isCurrent()) {
      lateActions.update((count) => count + 1);
      if (reply?.success === false) toast(failureText(reply), { tone: 'bad' });
    } else if (reply?.success) {
      const { verb, version } = action;
      const name = ('name' in reply && reply.name) || action.name;
      const restart = 'needsRestart' in reply && reply.needsRestart ? ` ${t('skills.restartRequired')}` : '';
      const notice = t(`skills.${verb}Notice`, { name, profile: profile || 'default', version }) + restart;
      say({ notice, canUseInstalled: verb === 'installed' });
      toast(notice, { tone: 'ok', id: 'skills' });
      await afterSuccess();
    } else if (reply) {
      say({ [place]: failureText(reply) });
    }
  }

  return { busy, run, messages, say };
}
