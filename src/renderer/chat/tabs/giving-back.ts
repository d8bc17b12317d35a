import type { ChatChoices } from '../../../shared/chat/open-tab.ts';
import type { KeptMessage } from '../../../shared/chat/sent-message.ts';
import { pause } from '../../pause.ts';
import { hasContent, putInFront } from '../drafts/index.ts';
import { byTab, findLost, type LostMessages, takeOverMessages } from '../outbox/index.ts';
import { type ChatRun, ChatRunActivity, mintRun } from '../runs/index.ts';
import type { createArrival } from './arrival.ts';
import { isSessionOf, projectOf } from './selection.ts';
import type { TabsState } from './state.ts';
import type { ChatTabsDeps } from './types.ts';

/** How long the store is left alone after it couldn't be read; from then on, each time the last of these. */
const PAUSES_MS = [1000, 3000, 10_000, 60_000];
/** How long a message waits for a store that can be read, but not written to. */
const WRITE_PATIENCE_MS = 1000;

/** What was sent before this page began, and never reached the engine, is put back into its chat's field. */
export function createGivingBack(
  state: TabsState,
  deps: Pick<ChatTabsDeps, 'historyConnection'>,
  arrival: ReturnType<typeof createArrival>,
) {
  async function giveBackUnsent(): Promise<void> {
    const { mode, identity } = deps.historyConnection();
    // Nothing can be kept while the data root is locked, and then nothing is shown of it either.
    const left: KeptMessage[] = await takeOverMessages().catch(() => []);
    const given: ChatRun[] = [];
    let waiting = byTab(left);
    for (let attempt = 0; waiting.length > 0; attempt++) {
      const unread: KeptMessage[][] = [];
      const found = waiting.map((sent) => findLost(sent, mode === 'local').catch(() => undefined));
      for (const [index, lost] of (await Promise.all(found)).entries()) {
        if (identity !== deps.historyConnection().identity) return; // The next start with that engine gives them back.
        const sent = waiting[index] ?? [];
        if (!lost) unread.push(sent);
        else given.push(...(await giveBack(sent, lost)));
      }
      const last = given.at(-1);
      if (last) await arrival.show(last.runId, given);
      waiting = unread;
      if (waiting.length > 0) await pause(PAUSES_MS[attempt] ?? PAUSES_MS.at(-1) ?? 0);
    }
  }

  /** Gives the tab, if there is anything to give back. */
  async function giveBack(sent: readonly KeptMessage[], lost: LostMessages): Promise<ChatRun[]> {
    const { profile, conversation } = lost;
    const messages = lost.messages.filter((message) => !isOver(message));
    const left = new Set(messages.map(({ id }) => id));
    const taken = sent.map(({ id }) => id).filter((id) => !left.has(id));
    if (taken.length > 0) void window.ostrelAPI.releaseMessages(taken).catch(() => {}); // The next start does it.
    if (messages.length === 0) return [];
    // The engine may still be at it, and store it when it has answered. The chat's page finds out.
    const [open, unsent] = [messages.filter(isOpen), messages.filter((message) => !isOpen(message))];
    if (conversation && unsent.length > 0) {
      // The failure that an ending engine left of it would show it a second time.
      const prompts = unsent.map(({ text, prompt = text }) => prompt);
      const since = Math.min(...unsent.map(({ sentAt }) => sentAt));
      const withdrawn = window.ostrelAPI.withdrawSessionLocalErrors(conversation.id, prompts, since, profile);
      await Promise.race([withdrawn.catch(() => {}), pause(WRITE_PATIENCE_MS)]);
    }
    const run =
      messages.map(holderOf).find((holder) => holder !== undefined) ??
      (conversation ? tabOf(profile, conversation) : blankTab(profile, messages.at(-1)?.choices));
    const outbox = state.outboxOf(run.runId);
    outbox.adopt(open, 'in-doubt');
    outbox.adopt(unsent);
    if (unsent.length > 0)
      putInFront(
        state.draftOf(run),
        unsent.map((message) => (holderOf(message) ? { ...message, text: '' } : message)),
      );
    for (const { id } of messages) arrival.holders.delete(id);
    return [run];
  }

  const isOpen = ({ hasLeft, isBack }: KeptMessage) => hasLeft !== undefined && !isBack;

  const holderOf = ({ id }: KeptMessage) => state.find(arrival.holders.get(id)?.target.runId ?? '');

  /** Its words were sent or given up where they stood. */
  function isOver(message: KeptMessage): boolean {
    const holder = holderOf(message);
    return arrival.holders.has(message.id) && !(holder && hasContent(state.draftOf(holder).read()));
  }

  function tabOf(profile: string, session: NonNullable<LostMessages['conversation']>): ChatRun {
    const engine = deps.historyConnection();
    const open = state.view().runs.find((run) => isSessionOf(run, session.id, profile, engine));
    return (
      open ??
      arrival.add({
        ...mintRun(profile),
        sessionId: session.id,
        engine,
        closeUnknown: true,
        title: session.title || undefined,
        startedAt: session.startedAt,
        project: projectOf(session.contextFolder),
      })
    );
  }

  /** With the model and the folder that were chosen for the chat, which a page takes only at its beginning. */
  function blankTab(profile: string, choices?: ChatChoices): ChatRun {
    const blank = state.view().runs.find((run) => run.profile === profile && arrival.isBlank(run));
    if (blank && !choices) return blank;
    return arrival.add({ ...mintRun(profile), activity: new ChatRunActivity(choices) });
  }

  return { giveBackUnsent };
}
