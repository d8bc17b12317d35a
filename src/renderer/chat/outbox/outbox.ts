import type { ChatChoices } from '../../../shared/chat/open-tab.ts';
import type { KeptMessage, MessagePlace } from '../../../shared/chat/sent-message.ts';
import { type DraftBinding, hasContent, putInFront, type Returned, takeOut, withoutReturned } from '../drafts/index.ts';
import { type ChatAttachment, type ChatTurn, createTurn } from '../rows/index.ts';
import { type Fate, fateOf, type Traces } from './fate.ts';
import { keepMessage, releaseMessages } from './handing-over.ts';
import { findLost } from './lost-messages.ts';
import { wordsOf } from './stored.ts';

/** What was sent, in the user's words, and as the prompt that was made of them. */
export interface Sending {
  text: string;
  prompt?: string | undefined;
  attachments: readonly ChatAttachment[];
}

interface Kept extends Sending, Traces {
  sentAt: number;
  place: MessagePlace;
  /** Of the engine that it is for. They change with the chat's. */
  choices?: ChatChoices | undefined;
  /** The field that it was typed in, which another engine's takes the place of while that is connected. */
  draft?: DraftBinding | undefined;
  /** The conversation that an earlier page sent it to, and whether it had left that. */
  sentTo?: string | null;
  hasLeft?: KeptMessage['hasLeft'];
}

/** Only the store can tell whether the engine has them. */
const OPEN = ['in-doubt', 'stopped'] as const;
const UNDER_WAY = ['leaving', 'sent', 'begun', 'joined'] as const;

/** The chat that a message belongs to, as it is now. */
interface Place {
  profile: string;
  sessionId: string | null;
  /** What the user chose for it while it was new. */
  choices?: ChatChoices | undefined;
  /** The text field; none where nothing can come back. */
  draft?: DraftBinding | undefined;
  /** The conversations that the window lists. */
  known?: readonly string[];
}

export type Outbox = ReturnType<typeof createOutbox>;

/**
 * Keeps each message of one tab outside the page, from Enter until the engine has stored it, so that whatever ends
 * meanwhile doesn't take it along. Nothing waits for that: a message that can't be kept goes out all the same.
 */
export function createOutbox(runId: string, place: () => Place) {
  const kept = new Map<string, Kept>();
  /** The last question that was read from the store, and which words the engine has taken since, how often. */
  let lastRead = 0;
  const takenSince = new Map<string, number>();
  let onAdopted = () => {};

  function messageOf(
    id: string,
    { text, prompt, sentAt, place: at, choices = {}, attachments, sentTo, ...traces }: Kept,
  ): KeptMessage {
    const { profile, sessionId: present } = place();
    const sessionId = sentTo ?? present;
    const optional = {
      ...(prompt !== undefined && { prompt }),
      ...(Object.keys(choices).length > 0 && { choices: { ...choices } }),
      ...howItLeft(traces),
    };
    return { id, runId, profile, sessionId, sentAt, text, place: at, ...optional, attachments };
  }

  function write(id: string, message: Kept): void {
    const { attachments, ...words } = messageOf(id, message);
    const isBack = fateOf(message) === 'returned' && { isBack: true as const };
    keepMessage({ ...words, ...isBack }).catch(report);
  }

  function release(ids: readonly string[]): void {
    const known = ids.filter((id) => kept.delete(id));
    if (known.length > 0) releaseMessages(known).catch(report);
  }

  /** The engine has stored them. What is still on its way with the same words is looked for behind them. */
  function take(ids: readonly string[]): void {
    for (const id of ids) {
      const message = kept.get(id);
      if (!message) continue;
      const words = wordsOf(message);
      takenSince.set(words, (takenSince.get(words) ?? 0) + 1);
      for (const [otherId, other] of kept) {
        if (ids.includes(otherId) || wordsOf(other) !== words) continue;
        other.place = { ...other.place, taken: other.place.taken + 1 };
        write(otherId, other);
      }
    }
    release(ids);
  }

  function placeNow(message: Sending, known: readonly string[]): MessagePlace {
    return { after: lastRead, taken: takenSince.get(wordsOf(message)) ?? 0, known };
  }

  const where = (...fates: Fate[]): string[] =>
    [...kept].flatMap(([id, message]) => (fates.includes(fateOf(message)) ? [id] : []));
  const messagesOf = (ids: readonly string[]): Kept[] => ids.flatMap((id) => kept.get(id) ?? []);

  /** They stand in the field, and stay kept until the user goes on. */
  function noteReturned(ids: readonly string[]): void {
    for (const id of ids) {
      const message = kept.get(id);
      if (!message) continue;
      message.left = 'returned';
      write(id, message);
    }
  }

  function putBack(ids: readonly string[]): void {
    const { draft } = place();
    if (draft && ids.length > 0) putInFront(draft, messagesOf(ids));
    noteReturned(ids);
  }

  /** Asks the store which of what has left this tab it lacks. Each of its questions answers for one message. */
  async function findMissing(isHere: boolean, asked?: string): Promise<string[]> {
    const left = [...kept].flatMap(([id, message]) =>
      fateOf(message) !== 'waiting' || id === asked ? messageOf(id, message) : [],
    );
    // What came back from a chat without a name had never left.
    const isFree = ({ id, sessionId }: KeptMessage) => sessionId === null && where('returned').includes(id);
    const conversations = Map.groupBy(
      left.filter((message) => !isFree(message)),
      ({ sessionId }) => sessionId,
    );
    const lost = await Promise.all([...conversations.values()].map((sent) => findLost(sent, isHere)));
    return [...left.filter(isFree), ...lost.flatMap(({ messages }) => messages)].map(({ id }) => id);
  }

  return {
    /** From Enter on, and again when it comes back to wait for its turn. */
    keep(id: string, { text, prompt, attachments }: Sending): void {
      const before = kept.get(id);
      const isSame = before?.text === text && before.prompt === prompt && fateOf(before) !== 'returned';
      const { sessionId, known = [], draft, choices } = place();
      const at = isSame
        ? before.place
        : placeNow({ text, prompt, attachments }, before?.place.known ?? (sessionId === null ? known : []));
      const sentAt = before?.sentAt ?? Date.now() / 1000;
      const message = {
        sentAt,
        text,
        prompt,
        attachments,
        place: at,
        draft: before?.draft ?? draft,
        choices: before?.choices ?? choices,
      };
      kept.set(id, message);
      if (isSame) return;
      write(id, message);
      // Behind the message's own first steps: pictures take their time.
      if (!before && attachments.length > 0)
        queueMicrotask(() => window.ostrelAPI.keepMessageFiles(id, attachments).catch(report));
    },

    /** The turn that carries the message. */
    carry(id: string, turn: ChatTurn): void {
      const message = kept.get(id);
      if (!message) return;
      message.turn = turn;
      turn.onSent = () => kept.get(id) === message && write(id, message);
      turn.onBegun = () => {
        message.begun = true;
      };
    },

    /** The turn took it as a further word. Some engines store that with the turn's next step, which may never come. */
    join(id: string, turn: ChatTurn | null): void {
      const message = kept.get(id);
      if (!turn) take([id]);
      else if (message) write(id, Object.assign(message, { turn, joined: true }));
    },

    /** It was said to a running turn, and no receipt came. */
    doubt(id: string): void {
      const message = kept.get(id);
      if (message) Object.assign(message, { left: 'in-doubt', hasLeft: 'into-turn' });
    },

    /** Its sending is over. What no turn carries was no message, or stands in the field. */
    sent(id: string): void {
      if (where('waiting').includes(id)) release([id]);
    },

    release: (id: string): void => release([id]),

    /** A turn has ended. */
    releaseEnded: (): void => take(where('stored')),

    /**
     * The user goes on, or has emptied the field: what failed or came back before was seen. It goes only once this step
     * has kept what it sends, which may be the very same words.
     */
    releaseSeen(): void {
      queueMicrotask(() => {
        take(where('stored'));
        release(where('returned', 'failed'));
      });
    },

    /** A file that the user takes away from a message in the field doesn't come back with its words. */
    dropTakenAway(): void {
      for (const id of where('returned')) {
        const message = kept.get(id);
        const draft = message?.draft?.read();
        if (!message || !draft || !hasContent(draft)) continue; // all of it goes, by the message's own release
        const present = new Set(draft.attachments.map((file) => file.id));
        const left = message.attachments.filter((file) => present.has(file.id));
        if (left.length === message.attachments.length) continue;
        message.attachments = left;
        window.ostrelAPI.keepMessageFiles(id, left).catch(report);
      }
    },

    /** The user gives all of it up, with the conversation. */
    releaseAll(): void {
      release([...kept.keys()]);
      lastRead = 0;
      takenSince.clear();
    },

    /** The tab goes. Gives what nobody knows of whether the engine has it: that stays kept. */
    leave(): KeptMessage[] {
      release(where('stored', 'returned', 'waiting', ...UNDER_WAY, 'failed'));
      // A stop that closed the tab has withdrawn them.
      release(where('stopped').filter((id) => !kept.get(id)?.joined && kept.get(id)?.turn?.sentAt === undefined));
      return [...kept].map(([id, message]) => messageOf(id, message));
    },

    /** The engine has named the conversation, or it goes on under another name, or with another model or folder. */
    moved(): void {
      for (const [id, message] of kept) write(id, message);
    },

    /** The store was read up to this question. Of what is under way nobody knows whether that was in it. */
    noteRead(question: number): void {
      const isUnderWay = (message: Kept) => message.turn !== undefined && fateOf(message) !== 'returned';
      if (question < lastRead || [...kept.values()].some(isUnderWay)) return;
      lastRead = question;
      takenSince.clear();
    },

    /** Messages of an earlier page that stand in this tab's field, or whose fate it never learnt. */
    adopt(messages: readonly KeptMessage[], left: 'returned' | 'in-doubt' = 'returned'): void {
      const { choices, draft } = place();
      for (const { id, sentAt, text, prompt, attachments, place: at, sessionId: sentTo, hasLeft } of messages) {
        const message = { sentAt, text, prompt, attachments, place: at, choices, draft, sentTo, hasLeft, left };
        kept.set(id, message);
        write(id, message);
      }
      if (left === 'in-doubt') onAdopted();
    },

    /** Calls back when an earlier page's messages are in doubt here. */
    whenAdopted(listener: () => void): void {
      onAdopted = listener;
    },

    /** Those that no page shows yet, each as a turn whose end nobody heard. */
    takeUnseen(): { sending: Sending; turn: ChatTurn }[] {
      return messagesOf(where('in-doubt')).flatMap((message) => {
        if (message.turn || message.hasLeft !== 'alone') return [];
        message.turn = { ...createTurn('user'), status: 'failed', inDoubt: true, sentAt: message.sentAt };
        return [{ sending: message, turn: message.turn }];
      });
    },

    /**
     * What this turn carried stands in a field again; without a turn, a command of these words. Gives what was typed, and
     * the field that it is from.
     */
    returned(prompt: string, turn?: ChatTurn): Pick<Kept, 'text' | 'draft'> {
      const isMeant = (it: Kept) => it.turn === turn && (turn !== undefined || it.text === prompt);
      const [id, message] = [...kept].find(([, it]) => isMeant(it)) ?? [];
      if (id !== undefined) noteReturned([id]);
      return message ?? { text: prompt };
    },

    /** What the field holds besides what came back there and so is kept here. */
    addedTo: (draft: Returned): Returned => withoutReturned(draft, messagesOf(where('returned'))),

    /** What came back into the field as it is for the connected engine, be its words changed since. */
    inField(): string[] {
      const engine = place().draft?.target.connectionGeneration;
      return where('returned').filter((id) => kept.get(id)?.draft?.target.connectionGeneration === engine);
    },

    /** Whether a turn was sent that the engine hasn't begun, as far as is known. */
    hasUnbegun: (): boolean => where('leaving', 'sent').length > 0,

    /** The user stops: what hasn't left for the engine comes back. Gives its turns. */
    callBack(): ChatTurn[] {
      const unsent = where('leaving');
      const turns = messagesOf(unsent).flatMap(({ turn }) => turn ?? []);
      // The words of a picture that was to interrupt a turn never left the field.
      const inField = unsent.filter((id) => kept.get(id)?.turn?.onImageInterjectionAccepted);
      release(inField);
      putBack(unsent.filter((id) => !inField.includes(id)));
      return turns;
    },

    /** Whether the store holds this message. Fails when it can't be read. */
    isStored: async (id: string, isHere: boolean): Promise<boolean> => !(await findMissing(isHere, id)).includes(id),

    hasDoubts: (): boolean => where(...OPEN).length > 0,
    /** Whether nothing that is in doubt can still arrive once the engine rests: no line was lost under it, or only a page. */
    endsWithTurn(isHere: boolean): boolean {
      const open = messagesOf(where(...OPEN));
      return open.length > 0 && open.every((it) => fateOf(it) === 'stopped' || (isHere && it.sentTo !== undefined));
    },
    /** Whether what came back may still turn up in the conversation that it was sent to. */
    hasReturned: (): boolean =>
      messagesOf(where('returned')).some(({ sentTo }) => (sentTo ?? place().sessionId) !== null),

    /**
     * Asks the store about what nobody knows of. What it holds is settled, and leaves the field if it had come back
     * there; on the last look the rest comes back. Gives also how much it holds that this page didn't hear of. Fails
     * when the store can't be read.
     */
    async settle(isHere: boolean, isLast: boolean): Promise<{ news: number; back: readonly Kept[] }> {
      const isBusy = () => where(...UNDER_WAY).length > 0;
      const asked = where(...OPEN, 'returned');
      // Of two that say the same, the store can't tell which one it has.
      const missing = isBusy() ? [] : await findMissing(isHere);
      if (isBusy()) return { news: 0, back: [] };
      const open = asked.filter((id) => kept.has(id));
      const found = open.filter((id) => !missing.includes(id));
      const { draft } = place();
      const returned = messagesOf(found).filter((message) => fateOf(message) === 'returned');
      if (draft && returned.length > 0) takeOut(draft, returned);
      const news = messagesOf(found).filter((message) => fateOf(message) !== 'stopped').length;
      take(found);
      const back = isLast ? where(...OPEN).filter((id) => missing.includes(id)) : [];
      putBack(back);
      return { news, back: messagesOf(back) };
    },
  };
}

function howItLeft({ joined, turn, hasLeft }: Pick<Kept, 'joined' | 'turn' | 'hasLeft'>): Pick<KeptMessage, 'hasLeft'> {
  if (joined) return { hasLeft: 'into-turn' };
  if (turn?.sentAt !== undefined) return { hasLeft: 'alone' };
  return hasLeft && !turn ? { hasLeft } : {};
}

const report = (error: unknown): void => console.warn('[chat] a message could not be kept', error);
