import { EVENT_ID, type Event } from 'js-yaml';

/** More than any file of settings holds. */
const MOST_NODES = 100_000;

/** Whether a document stays within reach once each alias stands for its whole node: a few hundred bytes can mean billions. */
export function staysWalkable(text: string, events: readonly Event[]): boolean {
  /** The nodes below each anchor. A node that holds itself has no end. */
  const anchored = new Map<string, number>();
  const open: { nodes: number; anchor: string }[] = [];
  let total = 0;
  for (const event of events) {
    const anchor =
      'anchorStart' in event && event.anchorStart >= 0 ? text.slice(event.anchorStart, event.anchorEnd) : '';
    let nodes = 1;
    if (event.type === EVENT_ID.ALIAS) nodes = anchored.get(anchor) ?? 1;
    else if (event.type === EVENT_ID.SCALAR) anchored.set(anchor, 1);
    else if (event.type === EVENT_ID.POP) {
      const closed = open.pop();
      nodes = closed?.nodes ?? 0;
      if (closed) anchored.set(closed.anchor, nodes);
    } else {
      anchored.set(anchor, Number.POSITIVE_INFINITY);
      open.push({ nodes: 1, anchor });
      continue;
    }
    const holder = open.at(-1);
    if (holder) holder.nodes += nodes;
    else total += nodes;
    if ((holder?.nodes ?? total) > MOST_NODES) return false;
  }
  return true;
}
