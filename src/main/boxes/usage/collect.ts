/** Reads what the engine has counted in each profile. It writes nothing and follows no link. Not for the main thread. */
import { lstatSync, readdirSync } from 'node:fs';
import { basename, isAbsolute, join, relative, resolve } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { textWhenFree } from '../../../platform/files/index.ts';
import { fieldsOf, isRecord } from '../../../shared/record.ts';
import { profileOwnership } from '../../box-manifest/index.ts';
import { parseYaml } from '../../shared-files/index.ts';
import { exists, isLink, subfolders } from '../disk.ts';
import { readSharedSkillList, skillsFolder } from '../skills/state.ts';
import { check } from '../wire/fields.ts';
import { COUNTING_COLUMNS, NAMING_COLUMNS, type UsageRow, type UsageSample } from './accumulate.ts';
import { isCount, usageAddress } from './document.ts';

/**
 * Thrown for content of the wrong form; inside fill it costs that profile the fields not yet set.
 */
const INVALID = 'usage-source-invalid';
/**
 * Bounds one run of personalNames: the skills folder and the external ones draw on the same count.
 */
const MOST_FOLDERS = 10_000;

/** A piece that can't be read is left out of the sample, and counted by a later one. */
function ifReadable<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined; // Its baseline stays.
  }
}

function unlinked(path: string): string {
  check(!isLink(path), 'usage-source-link');
  return path;
}

function mapping(value: unknown): Record<string, unknown> {
  check(isRecord(value), INVALID);
  return value;
}

export function collectUsageProfiles(root: string): UsageSample[] {
  // A folder is taken for a profile when its name has 1 to 64 lower-case letters, digits, _ or -,
  // and doesn't begin with -. One called default is passed over, because that name stands for the
  // root itself.
  const names = subfolders(unlinked(join(root, 'profiles'))).filter(
    (name) => /^[a-z0-9_][a-z0-9_-]{0,63}$/.test(name) && name !== 'default',
  );
  const shared = readSharedSkillList(root);
  /** One list for all samples. */
  const excludedAddresses: string[] = [];
  const samples: UsageSample[] = [];
  for (const profile of ['default', ...names]) {
    const home = profile === 'default' ? root : join(root, 'profiles', profile);
    const folder = lstatSync(home);
    check(folder.isDirectory(), 'profile-source-invalid');
    const store = lstatSync(join(home, 'state.db'), { throwIfNoEntry: false });
    // The instance tells a folder from another that takes its place under the same name, and the
    // inode does so for state.db. Without that file, store is undefined.
    const sample = {
      profile,
      instance: [folder.dev, folder.ino, folder.birthtimeMs].join(':'),
      store: store && String(store.ino),
      routes: [],
      skills: [],
      excludedAddresses,
    };
    // Listed before it is filled: when fill throws, the sample stays with what was set so far. The
    // checks above this line end the whole collection instead.
    samples.push(sample);
    ifReadable(() => fill(sample, root, home, shared));
  }
  return samples;
}

function fill(sample: UsageSample, root: string, home: string, shared: ReturnType<typeof readSharedSkillList>): void {
  const file = unlinked(join(home, 'config.yaml'));
  // A missing or empty config reads as an empty mapping and gives no routes; a list or plain text
  // throws.
  const config = mapping((exists(file) ? parseYaml(textWhenFree(file)).value : undefined) ?? {});
  const { models } = profileOwnership(root, home);
  const providers = config.custom_providers ?? [];
  check(Array.isArray(models) && Array.isArray(providers), INVALID);
  const addressOf = (baseUrl: string) => {
    const address = usageAddress(baseUrl);
    check(address, 'usage-address-invalid');
    return address;
  };
  // mapping runs over the whole list first, so one entry that is no record ends fill before a
  // route is added.
  for (const { name, base_url: baseUrl } of providers.map(mapping)) {
    if (typeof baseUrl !== 'string' || !baseUrl) continue;
    const owner = models.find(({ key }) => key === name);
    // A provider named by the key of an owned model is a route to that box. One without such an
    // owner goes into the list that the samples share, so it is excluded for the other profiles
    // too.
    if (owner) sample.routes.push({ address: addressOf(baseUrl), serial: owner.boxSerialNumber });
    else sample.excludedAddresses.push(addressOf(baseUrl));
  }
  const { provider, base_url: baseUrl } = fieldsOf(config.model);
  // The model may name its provider bare or with a prefix: the key b1 is met by b1 and by
  // custom:b1.
  if (baseUrl && !models.some(({ key }) => provider === key || provider === `custom:${key}`))
    sample.excludedAddresses.push(addressOf(String(baseUrl)));

  // Undefined after a failed walk marks each shared skill as a conflict, since a personal skill of
  // the same name can't be ruled out.
  const personal = shared.length > 0 ? ifReadable(() => personalNames(root, home, config)) : undefined;
  sample.skills = shared.map(({ id, name, boxSerialNumber: serial }) => ({
    id,
    name,
    serial,
    conflict: !personal || personal.has(name) || shared.some((other) => other.name === name && other.id !== id),
  }));
  // What the engine hasn't made yet has counted nothing: without that baseline its first uses would be lost.
  const store = join(home, 'state.db');
  // Undefined stands for a link or a store that couldn't be read, an empty list for a store that
  // doesn't exist.
  sample.usage = isLink(store) ? undefined : exists(store) ? ifReadable(() => usageRows(store)) : [];
  sample.skillCounts = ifReadable(() => skillCounts(join(home, 'skills', '.usage.json')));
}

const isRow = (row: Record<string, unknown>): row is UsageRow =>
  NAMING_COLUMNS.every((column) => typeof row[column] === 'string') &&
  COUNTING_COLUMNS.every((column) => isCount(row[column]));

/** One bad row gives nothing. */
function usageRows(file: string): UsageRow[] | undefined {
  // The store is closed on return and on a throw alike. A locked database is waited for up to one
  // second; then the query throws, and ifReadable makes that undefined.
  using store = new DatabaseSync(file, { readOnly: true, timeout: 1000 });
  const columns = [...NAMING_COLUMNS, ...COUNTING_COLUMNS].join(', ');
  const rows: Record<string, unknown>[] = store.prepare(`SELECT ${columns} FROM session_model_usage`).all();
  return rows.every(isRow) ? rows : undefined;
}

function skillCounts(file: string): Map<string, number> {
  const entries = exists(unlinked(file)) ? Object.entries(mapping(JSON.parse(textWhenFree(file)))) : [];
  return new Map(
    entries.map(([name, entry]) => {
      // An entry without use_count counts 0. A negative or fractional one throws, and the sample
      // then has no skill counts.
      const count = mapping(entry).use_count ?? 0;
      check(isCount(count), INVALID);
      return [name, count];
    }),
  );
}

function personalNames(root: string, home: string, config: Record<string, unknown>): Set<string> {
  const names = new Set<string>();
  let visits = 0;
  function visit(folder: string): void {
    visits += 1;
    check(visits <= MOST_FOLDERS, 'skill-inventory-too-large');
    // For a folder on another Windows drive relative returns an absolute path, not one with dots,
    // so both forms are refused.
    const path = relative(root, folder);
    check(!path.startsWith('..') && !isAbsolute(path), 'skill-source-outside-root');
    // Without this skip the shared skills would be found as personal ones and conflict with
    // themselves.
    if (folder === resolve(skillsFolder(root)) || !exists(folder)) return;
    const entries = readdirSync(unlinked(folder), { withFileTypes: true });
    if (entries.some(({ name }) => name === 'SKILL.md')) {
      // With the m flag ^ also matches at later lines, hence the test for index 0. Without front
      // matter, or a name in it, the folder's name counts: skills/own gives own.
      const front = /^---\r?\n([\s\S]*?)^---/m.exec(textWhenFree(unlinked(join(folder, 'SKILL.md'))));
      const { name } = front?.index === 0 ? mapping(parseYaml(front[1] ?? '').value) : {};
      names.add(typeof name === 'string' && name ? name : basename(folder));
      return;
    }
    for (const entry of entries) {
      // The throw ends the whole walk, not just this branch, so the profile's shared skills become
      // conflicts.
      check(!entry.isSymbolicLink(), 'skill-source-link');
      if (entry.isDirectory()) visit(join(folder, entry.name));
    }
  }
  const external = (isRecord(config.skills) && config.skills.external_dirs) || [];
  check(Array.isArray(external), INVALID);
  // Relative entries start from the profile's home and absolute ones stay as they are; visit
  // refuses both when they lead out of the root.
  for (const folder of ['skills', ...external]) visit(resolve(home, folder));
  return names;
}
