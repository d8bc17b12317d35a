import { ifText, isRecord } from '../../../shared/record.ts';
import { cmpSemver } from '../../../shared/semver.ts';
import type { BundleMarker, InstalledSkill, PlazaCatalogItem, PlazaEntry } from '../../../shared/skills/records.ts';
import { skillsPath } from './layout.ts';
import { type Claim, findSkillBundleOwner, isOwnMarker } from './ownership.ts';

interface OwnedSkill {
  skill: InstalledSkill;
  owner: BundleMarker;
}

export type PlazaPlan =
  | ({ kind: 'update' } & OwnedSkill)
  /** `leftover` is the marker of an earlier installation, whose skill was deleted by hand. */
  | { kind: 'install'; leftover?: BundleMarker }
  | { kind: 'blocked' };

/** The factory bundles whose skills the marketplace may update, by the category of those skills. */
const FACTORY_BUNDLES = new Map([
  ['gov-it-sales', 'gov-it-sales'],
  ['bid-writer', 'bid-suite'],
]);

/** The entries of an index, without those that lack a name or a version. Nothing when it is no index. */
export function indexEntries(index: unknown): PlazaEntry[] | undefined {
  if (!isRecord(index) || !Array.isArray(index.entries)) return undefined;
  const entries = index.entries.filter(isRecord).map((entry) => ({
    name: ifText(entry.name) ?? '',
    version: ifText(entry.version) ?? '',
    description: ifText(entry.description) ?? '',
    displayName: ifText(entry.displayName),
    publisher: ifText(entry.publisher),
    category: ifText(entry.category),
    url: ifText(entry.url) ?? '',
    sha256: ifText(entry.sha256),
  }));
  return entries.filter(({ name, version }) => name && version);
}

export function isTrustedCdnUrl(url: string, bases: string[]): boolean {
  const host = URL.parse(url)?.host;
  return Boolean(host) && bases.some((base) => URL.parse(base)?.host === host);
}

/** The installed skill that the entry is a version of, with its marker. A skill that only has the same name isn't. */
export function plazaInstalledTarget(
  { name, category = '' }: PlazaEntry,
  home: string,
  installed: InstalledSkill[],
  claims: Claim[],
): OwnedSkill | undefined {
  const found = installed.flatMap((skill) => {
    const owner = skill.name === name ? findSkillBundleOwner(skill.path, claims) : undefined;
    if (!owner) return [];
    const isFactory = owner.source === 'factory' && FACTORY_BUNDLES.get(category) === owner.name;
    const isOurs =
      owner.source === 'plaza-skill'
        ? owner.name === name && isOwnMarker(owner, skill, home)
        : isFactory && skill.path === skillsPath(home, category, name);
    return isOurs ? [{ skill, owner }] : [];
  });
  return found.length === 1 ? found[0] : undefined;
}

/** The entry as the page lists it. */
export function mergeInstalled(entry: PlazaEntry, plan: PlazaPlan): PlazaCatalogItem {
  if (plan.kind !== 'update')
    return {
      ...entry,
      installed: false,
      updateAvailable: false,
      ...(plan.kind === 'blocked' && { installBlocked: true }),
    };
  return {
    ...entry,
    displayName: entry.displayName ?? plan.skill.displayName,
    publisher: entry.publisher ?? plan.skill.publisher,
    installed: true,
    installedVersion: plan.skill.version,
    updateAvailable: cmpSemver(entry.version, plan.skill.version) === 1,
  };
}
