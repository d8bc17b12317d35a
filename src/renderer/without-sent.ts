/**
 * What a field keeps once `sent` has arrived: only what was typed behind it. A text that was changed otherwise since
 * stays whole, since nobody can tell which words of it went out.
 */
export function withoutSent(now: string, sent: string): string {
  return now.startsWith(sent) ? now.slice(sent.length).trimStart() : now;
}
