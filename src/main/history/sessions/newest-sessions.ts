/**
 * Picks, from a stream of messages that begins with the newest, the sessions that began last, each with its oldest
 * message of the stream. No message is older than its session, so most of the stream needn't be read.
 */
export function createNewestSessions<Session extends { startedAt: number }, Message extends { timestamp: number }>(
  wanted: number,
) {
  const found = new Map<Session, Message>();
  /** When the wanted sessions so far began, the latest first. */
  let starts: number[] = [];

  return {
    add(session: Session, message: Message): void {
      if (!found.has(session)) starts = [...starts, session.startedAt].sort((a, b) => b - a).slice(0, wanted);
      found.set(session, message);
    },
    /** True once neither this message nor an older one can change the result. */
    isComplete({ timestamp }: Message): boolean {
      return starts.length >= wanted && timestamp < (starts.at(-1) ?? Number.POSITIVE_INFINITY);
    },
    result(): [Session, Message][] {
      return [...found].sort(([a], [b]) => b.startedAt - a.startedAt).slice(0, wanted);
    },
  };
}
