/** What the engine's and the application's JSON files keep: models, sign-ins, tasks, jobs, contacts. */
import { fieldsOf, textOf } from '../../../../shared/record.ts';
import { isMapping } from '../../../shared-files/index.ts';
import { BOX_RECORD } from '../names.ts';
import { addressesIn, each, type Fields, item, messengerOf, named, others } from './described.ts';
import { addressOf, contentOf } from './secrets.ts';
import type { Thing } from './thing.ts';

type Things = Generator<Thing>;

/** Of a document that is a list and no record. */
export const ROWS = '';
/** What the engine notes of a job's runs. */
const RUNS = /^(?:next_run_at|last_.*|latest_execution)$/;

/**
 * Rows are there only if the file was a list, which the caller has put under `ROWS`; a record goes
 * to `others` field by field.
 */
export function* savedModels({ [ROWS]: models, ...rest }: Fields): Things {
  yield* each('models.json', { [ROWS]: models }, (row) => {
    const { id, name, baseUrl, model, provider: from } = fieldsOf(row);
    const host = addressOf(textOf(baseUrl))?.host;
    const title = host ?? [name, model, id].map(textOf).find(Boolean) ?? '';
    // Known by provider, address and model: under a new id or name it remains the same thing with
    // other content.
    return item('models.json', host ? 'addresses' : 'settings', title, [from, baseUrl, model], row);
  });
  yield* others('models.json', rest);
}

/** The sign-ins, by provider. */
export function* logins(document: Fields): Things {
  for (const [part, held] of Object.entries(document)) {
    yield* each('auth.json', { [part]: held }, (login, name) => item('auth.json', 'keys', name, [part, name], login));
    // Logins stand under `keys`, which says nothing of where requests go, so addresses inside them
    // are told once more on their own line.
    yield* addressesIn('auth.json', held);
  }
}

/**
 * Tasks and boards are told apart by id, else slug, else title or name, as `named` picks the key.
 */
export function* boards({ tasks, boards: all, ...rest }: Fields): Things {
  yield* each('kanban.json', { tasks }, (task) => named('kanban.json', 'schedules', 'title', task));
  yield* each('kanban.json', { boards: all }, (board) => named('kanban.json', 'settings', 'name', board));
  yield* others('kanban.json', rest);
}

export function* jobs({ jobs: all, ...rest }: Fields): Things {
  yield* each('cron/jobs.json', { jobs: all }, (job) => {
    if (!isMapping(job)) return named('cron/jobs.json', 'schedules', 'name', job);
    // Notes of past runs would make a job differ from its own backup as soon as it has run.
    const { repeat, ...kept } = Object.fromEntries(Object.entries(job).filter(([name]) => !RUNS.test(name)));
    const { completed: _, ...planned } = fieldsOf(repeat);
    // `{ times: 5, completed: 2 }` is compared as `{ times: 5 }`. A `repeat` that is no mapping
    // stays as it is, and an undefined one vanishes from the content.
    return named('cron/jobs.json', 'schedules', 'name', { ...kept, repeat: isMapping(repeat) ? planned : repeat });
  });
  yield* others('cron/jobs.json', rest);
}

export function* contacts({ approved, pending, ...rest }: Fields): Things {
  // The state is part of the id, so someone pending here and approved in an archive makes two
  // things, not one that changed.
  for (const [state, list] of Object.entries({ approved, pending }))
    yield* each('pairing.json', { [state]: list }, (entry) => {
      const { platform, user_id: id, user_name: name } = fieldsOf(entry);
      const messenger = messengerOf(textOf(platform)) ?? String(platform);
      const who = item('pairing.json', 'orders', textOf(name) || String(id), [state, platform, id], entry);
      // Replaces the detail made from the entry's fields; an unknown platform shows as it is
      // written.
      return { ...who, detail: `${messenger}: ${id}` };
    });
  yield* others('pairing.json', rest);
}

/** What an appliance owns in the agent's files, and where it was. */
export function* box(record: Fields): Things {
  // A record without an active serial whose parts are empty, 1 or `[]` tells of nothing.
  if (!record.activeBoxSerial && Object.values(record).every((part) => !part || part === 1 || contentOf(part) === '[]'))
    return;
  const address = textOf(record.boxAddress) || textOf(fieldsOf(record.remembered).address);
  const host = addressOf(address)?.host ?? (address || String(record.activeBoxSerial));
  // The key is fixed, so another appliance shows up as a change of the same thing.
  yield { ...item(BOX_RECORD, 'addresses', host, ['box'], record), detail: String(record.activeBoxSerial) };
}
