import type { ContinuationItem } from '../../../shared/history/items.ts';

/** The tab's conversation in the engine's store. All changes are the functions below; each gives a new record. */
export interface Conversation {
  /** Null until the engine has named one. */
  readonly storedId: string | null;
  /** The engine has taken no work for it yet, so its store may never have heard of it, or has lost it: it may be made anew. */
  readonly unused: boolean;
  /** What was shown of the conversation in whose place this one was made, still to be recorded. */
  readonly inherited: readonly ContinuationItem[];
  /** In whose place it was made: the engine lost them before it had stored anything. */
  readonly inPlaceOf: readonly string[];
  /** Under which ids it went before: what it had until then is stored there. */
  readonly earlierIds: readonly string[];
}

/** The conversation that the page names; none for a new chat. */
export function named(storedId: string | null): Conversation {
  return { storedId, unused: false, inherited: [], inPlaceOf: [], earlierIds: [] };
}

/** The engine made a conversation, which goes on from `inherited`. */
export function created(
  storedId: string,
  inherited: readonly ContinuationItem[] = [],
  inPlaceOf: readonly string[] = [],
): Conversation {
  return { ...named(storedId), unused: true, inherited, inPlaceOf };
}

/** The engine no longer has it, and had stored nothing of it. */
export function lost(conversation: Conversation): Conversation {
  const { storedId, inPlaceOf, earlierIds } = conversation;
  return { ...named(null), inPlaceOf: [...inPlaceOf, ...earlierIds, ...(storedId === null ? [] : [storedId])] };
}

/** The engine no longer has it, and the user has been told or misses nothing: the next try makes it anew, with what is shown of it. */
export function gone(conversation: Conversation): Conversation {
  return { ...conversation, unused: conversation.storedId !== null };
}

/** The engine says under which id the conversation goes on: after a compression or a branch it is another. */
export function continuedAs(conversation: Conversation, storedId: string): Conversation {
  if (storedId === conversation.storedId) return conversation;
  const earlierIds = [...conversation.earlierIds, ...(conversation.storedId === null ? [] : [conversation.storedId])];
  return { ...conversation, storedId, unused: false, earlierIds };
}

/** Whether it was once known by this id, or stands in the place of the one that was. */
export const isSameConversation = ({ storedId, inPlaceOf, earlierIds }: Conversation, id: string): boolean =>
  id === storedId || inPlaceOf.includes(id) || earlierIds.includes(id);

/** The engine took work for it, and so has stored it. That it can be resumed proves nothing: it may only be alive. */
export function used(conversation: Conversation): Conversation {
  return conversation.unused ? { ...conversation, unused: false } : conversation;
}

export function inheritanceRecorded(conversation: Conversation): Conversation {
  return { ...conversation, inherited: [] };
}
