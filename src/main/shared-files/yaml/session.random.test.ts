/*
 * Edits random YAML documents through a session and checks the result against a model, a plain
 * value to which withValue applies the same edits. Each seed gives a document and one or more
 * edits, and the edited text must parse to the model. After a lone edit, untouched also compares
 * the text around the changed collection.
 */
import { expect, test } from 'vitest';
import { parseYaml } from './document.ts';
import { lineEnd } from './lines.ts';
import { atPath, parseNodes, type YamlPath } from './nodes.ts';
import { createRandom, pathsIn, randomDocument, randomValue } from './random-document.fixture.ts';
import { openYaml } from './session.ts';

/** QUORVEL_YAML_DOCUMENTS=10000 makes a long run of it. */
const DOCUMENTS = Number(process.env.QUORVEL_YAML_DOCUMENTS ?? 400);

test('random edits of a random document give the document that was meant, and leave all other lines alone', () => {
  for (let seed = 1; seed <= DOCUMENTS; seed += 1) {
    const random = createRandom(seed);
    const { text, value } = randomDocument(random);
    const session = openYaml(text);
    const edits: [YamlPath, unknown][] = [];
    let meant: unknown = value;
    do {
      // Paths come from the model as it is now, so a later edit can hit what an earlier one put
      // in.
      const path = random.pick(pathsIn(meant));
      const next = random.chance(30) ? undefined : randomValue(random, 2);
      edits.push([path, next]);
      session.set(path, next);
      meant = withValue(meant, path, next);
    } while (random.chance(60));

    const about = `seed ${seed}, ${JSON.stringify(edits)} in\n${text}`;
    let edited = '';
    expect(() => {
      edited = session.text();
    }, about).not.toThrow();
    // A text whose last key is gone may parse to nothing, which counts as an empty mapping, as in
    // the session.
    expect(parseYaml(edited).value ?? {}, about).toEqual(meant);
    if (edits.length === 1) expect(untouched(text, edited, edits[0]?.[0] ?? []), about).toBe(true);
  }
});

function withValue(value: unknown, path: YamlPath, next: unknown): unknown {
  const [key, ...rest] = path as [string | number, ...YamlPath];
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
  const parent = atPath(root, path.slice(0, -1)) ?? root;
  const head = before.slice(0, parent?.from);
  // For the path a.b, only the text from where a's value begins to the end of its last line may
  // differ.
  const tail = before.slice(lineEnd(before, parent?.end ?? 0));
  return after.startsWith(head) && after.endsWith(tail);
}
