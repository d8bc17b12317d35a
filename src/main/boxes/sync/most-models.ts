import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { fieldsOf } from '../../../shared/record.ts';
import type { ManagedBinding } from '../../box-manifest/index.ts';
import { fileBytes, openYaml } from '../../shared-files/index.ts';
import { exists } from '../disk.ts';
import { providerNames } from '../planner/entries.ts';
import { modelKey } from '../planner/models.ts';
import type { BoxHello, BoxModel, RawHello } from '../wire/hello.ts';

/** Each becomes a row that every engine reads and every picker shows. */
const MOST_MODELS = 500;

/** The hello with the box's first models, and those further down that the profile uses. */
export function withoutExcess(raw: RawHello, hello: BoxHello, profileDir: string, binding: ManagedBinding): RawHello {
  if (!Array.isArray(raw.models) || raw.models.length <= MOST_MODELS) return raw;
  const isUsed = usedIn(profileDir, binding, hello.serialNumber);
  const known = new Map<unknown, BoxModel>(hello.catalog.items.map((item) => [item.groupKey, item]));
  const models = raw.models.filter(
    (entry, index) => index < MOST_MODELS || isUsed(known.get(fieldsOf(entry).groupKey)),
  );
  return { ...raw, models };
}

/** Whether a setting or a scheduled job names the model's provider, or a conversation has run on the model. */
function usedIn(profileDir: string, binding: ManagedBinding, serial: string): (model?: BoxModel) => boolean {
  const { isNamed } = providersIn(profileDir);
  const ran = modelsThatRan(join(profileDir, 'state.db'));
  return (model) =>
    model !== undefined && (ran.has(model.modelName) || isNamed(modelKey(binding, serial, model.groupKey)));
}

/** Which providers a profile has rows for, and which ones its settings and jobs name. */
function providersIn(profileDir: string) {
  const read = (name: string) => fileBytes(join(profileDir, name))?.toString('utf8') ?? '';
  const config = openYaml(read('config.yaml'));
  const { custom_providers: _, ...settings } = fieldsOf(config.get([]));
  const naming = JSON.stringify(settings) + read('cron/jobs.json');
  const isNamed = (key: string) => ['"', ':'].some((before) => naming.includes(`${before}${key}"`));
  return { rows: providerNames(config), isNamed };
}

/** Whether the profile goes on naming a model of this box for which it has no row. */
export function lacksModel(profileDir: string, binding: ManagedBinding, { catalog, serialNumber }: BoxHello): boolean {
  const { rows, isNamed } = providersIn(profileDir);
  const keys = catalog.items.map(({ groupKey }) => modelKey(binding, serialNumber, groupKey));
  return keys.some((key) => !rows.includes(key) && isNamed(key));
}

function modelsThatRan(file: string): Set<unknown> {
  try {
    if (!exists(file)) return new Set();
    using store = new DatabaseSync(file, { readOnly: true, timeout: 1000 });
    return new Set(
      store
        .prepare('SELECT DISTINCT model FROM session_model_usage')
        .all()
        .map(({ model }) => model),
    );
  } catch {
    return new Set(); // An older store counts nothing, and a locked one is asked again at the next synchronisation.
  }
}
