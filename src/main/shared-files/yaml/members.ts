import { isDeepStrictEqual } from 'node:util';
import { isMapping } from './document.ts';
import type { YamlNode } from './nodes.ts';

/** A field or an item as it stands in the text, and what is to become of it. */
export interface OldMember {
  /** Its key, or what stands behind its dash. */
  start: number;
  node: YamlNode;
  stays: boolean;
  wanted?: unknown;
}

export interface NewMember {
  /** An item has none. */
  key?: string;
  value: unknown;
}

/** The members of a collection in the order they will have, with those that go still in their places. */
export type MemberPlan = (OldMember | NewMember)[];

export const isOld = (member: OldMember | NewMember): member is OldMember => 'node' in member;

export function planFields(mapping: YamlNode, wanted: Record<string, unknown>): MemberPlan {
  const old = mapping.value as Record<string, unknown>;
  const written = new Set<string>();
  const plan: MemberPlan = [];
  for (let at = 0; at < mapping.children.length; at += 2) {
    const [key, node] = mapping.children.slice(at, at + 2) as [YamlNode, YamlNode];
    const name = String(key.value);
    written.add(name);
    // A merge is no field of the value: it stays as it is.
    if (!Object.hasOwn(old, name)) plan.push({ start: key.start, node, stays: true, wanted: node.value });
    else plan.push({ start: key.start, node, stays: Object.hasOwn(wanted, name), wanted: wanted[name] });
  }
  for (const [key, value] of Object.entries(wanted)) {
    const isInherited = Object.hasOwn(old, key) && isDeepStrictEqual(old[key], value);
    if (!written.has(key) && !isInherited) plan.push({ key, value });
  }
  return plan;
}

/** Items that are in both lists stay where they are, and so do the comments beside them. */
export function planItems(list: YamlNode, wanted: readonly unknown[]): MemberPlan {
  const nodes = list.children;
  const plan: MemberPlan = [];
  let [from, wantedFrom] = [0, 0];
  for (const [at, wantedAt] of [...commonItems(nodes, wanted), [nodes.length, wanted.length] as const]) {
    plan.push(...planGap(nodes.slice(from, at), wanted.slice(wantedFrom, wantedAt)));
    const node = nodes[at];
    if (node) plan.push({ start: node.start, node, stays: true, wanted: node.value });
    [from, wantedFrom] = [at + 1, wantedAt + 1];
  }
  return plan;
}

/** Between two items that stay: what looks like a changed item is changed, the rest goes or comes. */
function planGap(nodes: readonly YamlNode[], values: readonly unknown[]): MemberPlan {
  let paired = nodes.length === values.length ? nodes.length : 0;
  while (isAkin(nodes[paired]?.value, values[paired])) paired += 1;
  return [
    ...nodes.map((node, at) => ({ start: node.start, node, stays: at < paired, wanted: values[at] })),
    ...values.slice(paired).map((value) => ({ value })),
  ];
}

function isAkin(one: unknown, other: unknown): boolean {
  return isMapping(one) && isMapping(other) && Object.keys(one).some((key) => isDeepStrictEqual(one[key], other[key]));
}

/** The longest run of equal items in the same order, as pairs of their places. */
function commonItems(nodes: readonly YamlNode[], values: readonly unknown[]): (readonly [number, number])[] {
  const width = values.length + 1;
  const lengths = new Uint32Array((nodes.length + 1) * width);
  const length = (old: number, next: number) => lengths[old * width + next] as number;
  const equal = (old: number, next: number) => isDeepStrictEqual(nodes[old]?.value, values[next]);
  for (let old = nodes.length - 1; old >= 0; old -= 1) {
    for (let next = values.length - 1; next >= 0; next -= 1) {
      lengths[old * width + next] = equal(old, next)
        ? length(old + 1, next + 1) + 1
        : Math.max(length(old + 1, next), length(old, next + 1));
    }
  }
  const pairs: [number, number][] = [];
  for (let [old, next] = [0, 0]; old < nodes.length && next < values.length; ) {
    if (equal(old, next)) pairs.push([old++, next++]);
    else if (length(old + 1, next) >= length(old, next + 1)) old += 1;
    else next += 1;
  }
  return pairs;
}
