/*
 * Tests the YAML editor with generated documents, paths and values. Each edit is compared with the
 * same change made on the plain value, and its text with the lines that had to stay. An edit may
 * also be refused, but only for the listed reasons and not too often.
 */
import { expect, test } from 'vitest';
import { parseYaml } from './document.ts';
import { editYamlNode } from './edit.ts';
import { atPath, lineEnd, parseNodes, type YamlPath } from './nodes.ts';
import { createRandom, pathsIn, randomDocument, randomValue } from './random-document.ts';

/** QUORVEL_YAML_DOCUMENTS=10000 makes a long run of it. */
const DOCUMENTS = Number(process.env.QUORVEL_YAML_DOCUMENTS ?? 400);

/** What can't be done without touching more than was asked. Every other refusal is a fault of the editor. */
const REFUSALS = ['流式容器撤回需人工确认', '不支持向非空 flow provider 序列追加'];

test('a random edit of a random document gives the document that was meant, and leaves all other lines alone', () => {
  let refused = 0;
  for (let seed = 1; seed <= DOCUMENTS; seed += 1) {
    // The seed decides the document, the path, the new value and the options, so a seed named in a
    // failure brings the same case back.
    const random = createRandom(seed);
    const { text, value } = randomDocument(random);
    const path = random.pick(pathsIn(value));
    // Undefined asks for the node to be removed.
    const next = random.chance(30) ? undefined : randomValue(random, 2);
    const options = { preserveCollectionLayout: random.chance(50), replaceInlineMapping: random.chance(50) };
    const about = () => `seed ${seed}, ${JSON.stringify(path)} = ${JSON.stringify(next)} in\n${text}`;
    let edited: string;
    try {
      edited = editYamlNode(text, path, next, options);
    } catch (error) {
      expect(REFUSALS, about()).toContain((error as Error).message);
      refused += 1;
      continue;
    }
    expect(parseYaml(edited).value, about()).toEqual(withValue(value, path, next));
    expect(untouched(text, edited, path), about()).toBe(true);
  }
  // Keeps the test from passing by refusals: of 400 documents 59 may be refused, 60 are too many.
  expect(refused / DOCUMENTS).toBeLessThan(0.15);
});

function withValue(value: unknown, path: YamlPath, next: unknown): unknown {
  const [key, ...rest] = path as [string | number, ...YamlPath];
  // Works on a copy, since the caller's value must stay as it was.
  const copy = structuredClone(value) as Record<string | number, unknown>;
  if (rest.length > 0) copy[key] = withValue(copy[key], rest, next);
  else if (next !== undefined) copy[key] = next;
  else if (Array.isArray(copy)) copy.splice(key as number, 1);
  else delete copy[key];
  return copy;
}

/** Whether all lines are the same but those of the collection that holds the node. */
function untouched(before: string, after: string, path: YamlPath): boolean {
  const root = parseNodes(before);
  // For a path of one key the parent is the root itself.
  const parent = atPath(root, path.slice(0, -1)) ?? root;
  const head = before.slice(0, parent?.from);
  // The tail starts after the parent's last line, because a change may touch the rest of that
  // line.
  const tail = before.slice(lineEnd(before, parent?.end ?? 0));
  return after.startsWith(head) && after.endsWith(tail);
}
