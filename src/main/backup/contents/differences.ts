/** Compares what a backup brings with what the agents here have. */
import { type Difference, IMPORT_LINES } from '../../../shared/engine/backup.ts';
import type { Thing } from './things/thing.ts';

interface ComparedProfile {
  profile: string;
  /** A new agent is compared with the default one, whose things it doesn't lose. */
  isNew: boolean;
  archived: readonly Thing[];
  present: readonly Thing[];
}

/** Each thing once, with the agents that it concerns; the gravest lines first, and on each what comes before what goes. */
export function differencesOf(profiles: readonly ComparedProfile[]): Difference[] {
  const found = new Map<string, Difference>();

  function note({ line, name, detail }: Thing, profile: string, isMissing: boolean): void {
    const key = JSON.stringify([line, name, detail || undefined, isMissing]);
    const known = found.get(key);
    if (!known) {
      const rest = { ...(detail && { detail }), ...(isMissing && { isMissing }) };
      found.set(key, { line, name, ...rest, agents: [profile] });
    } else if (!known.agents.includes(profile)) known.agents.push(profile);
  }

  for (const { profile, archived, present } of profiles) {
    const known = new Map(present.map((thing) => [thing.id, thing.content]));
    for (const thing of archived) if (known.get(thing.id) !== thing.content) note(thing, profile, false);
  }
  for (const { profile, isNew, archived, present } of profiles) {
    const kept = new Set(archived.map(({ id }) => id));
    for (const thing of present)
      if (!kept.has(thing.id) && thing.isMissed !== 'never' && (!isNew || thing.isMissed)) note(thing, profile, true);
  }
  return IMPORT_LINES.flatMap((line) => [...found.values()].filter((it) => it.line === line));
}
