/*
 * Reads the text of a `.env` both as single statements and as the resulting values, and yields one
 * thing per value, leaving out the computer's own variables. Broken statements follow last, as one
 * unreadable thing.
 */
import { envStatements, parseEnv } from '../../../engine-files/index.ts';
import { isComputersVariable } from '../computer.ts';
import { said, unreadable } from './described.ts';
import { lineOfVariable } from './lines.ts';
import { contentOf } from './secrets.ts';
import type { Thing } from './thing.ts';

/** The variables of a `.env`, as the engine reads them. */
export function* thingsInEnv(text: string): Generator<Thing> {
  const statements = envStatements(text);
  const filled = parseEnv(text, {});
  // A later statement for the same key replaces the earlier. The content holds this beside the
  // parsed value, so either one differing counts as a change.
  const written = new Map(statements.map(({ key = '', value }) => [key, value]));
  for (const [name, value] of Object.entries(filled)) {
    if (isComputersVariable(name)) continue;
    yield {
      ...said(lineOfVariable(name, value), name, value, name.split('_')[0]),
      id: `.env ${name}`,
      content: contentOf([written.get(name), value]),
    };
  }
  // The engine skips these, but others may not.
  const broken = statements.filter((statement) => statement.broken).map(({ source }) => source);
  if (broken.length > 0) yield unreadable('.env', broken.join(''));
}
