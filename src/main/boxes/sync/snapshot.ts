/*
 * Builds what the interface shows of one box from its hello, the plan made of it and the outcome
 * of its skills. Models and services are held against the plan: its manifest tells what this box
 * owns in the profile, its issues tell what was left out and why. modelRows yields the rows that
 * modelsState sums up, while serviceState answers both for a single service and for a feature that
 * several services can stand behind. Entries that couldn't be read come after the good ones, with
 * a code of their own.
 */
import {
  type BoxFeature,
  type BoxMcpRow,
  type BoxModelRow,
  type BoxQuestion,
  type BoxSnapshot,
  type FailedSkill,
  FEATURE_SERVICES,
} from '../../../shared/boxes/snapshot.ts';
import { modelPart, servicePart } from '../consent/offers.ts';
import { serviceKey } from '../planner/entries.ts';
import { modelKey } from '../planner/models.ts';
import { CONSENT_NEEDED, type ManagedPlan } from '../planner/types.ts';
import type { SharedSkillEntry, SkillInstallResult } from '../skills/state.ts';
import type { BoxHello } from '../wire/hello.ts';
import type { BoxMcpServer } from '../wire/mcp-servers.ts';
import { ENTRY_INVALID, type OddEntry } from '../wire/odd-entries.ts';
import { addressOfOrigin, BOX_CLIENT_VERSION, older } from '../wire/protocol.ts';

interface SnapshotSource {
  hello: BoxHello;
  address: string;
  plan: Pick<ManagedPlan, 'manifest' | 'issues'>;
  /** What waits for the user's yes, by its part. */
  questions?: ReadonlyMap<string, BoxQuestion>;
  /** Missing while only the models are applied, and for a box that lists none. */
  servers?: BoxMcpServer[];
  skills: { installed: Omit<SharedSkillEntry, 'sha256' | 'files'>[]; installResults: SkillInstallResult[] };
  currentVersion?: string;
  /** How many models were left out for their number. */
  excess?: number;
  /** The entries of the other lists that can't be used. */
  odd?: { servers: OddEntry[]; skills: OddEntry[] };
}

/**
 * Build metadata may follow the three numbers, a pre-release may not: '0.10.0' and '1.2.0+a.3'
 * pass, '1.2' and '1.2.0-beta' don't.
 */
const RELEASE = /^\d+\.\d+\.\d+(\+[A-Za-z0-9.-]+)?$/;

/** What the interface shows of a box, once the engines use all that is saved. */
export function buildBoxSnapshot(source: SnapshotSource): BoxSnapshot {
  const { hello, address, servers, skills, odd, excess = 0, currentVersion = BOX_CLIENT_VERSION } = source;
  const { serialNumber, site, consoleVersion } = hello;
  const models = modelRows(source);
  const own = skills.installed.filter(({ boxSerialNumber }) => boxSerialNumber === serialNumber);
  // Two entries with the same id count once: the Map keeps the place of the first and the values
  // of the last.
  const installed = [...new Map(own.map(({ id, name, version }) => [id, { id, name, version }])).values()];
  // An id can be here and among the installed skills at once, when an update failed and the old
  // version stayed.
  const failedSkills: FailedSkill[] = [
    ...skills.installResults.map(({ id, attemptedVersion, code }) => ({ id, version: attemptedVersion, code })),
    ...(odd?.skills.map(({ key, name }) => ({ id: key ?? name, version: '', code: ENTRY_INVALID })) ?? []),
  ];
  // Without a list there are no rows at all, whereas an empty list gives an empty array. An odd
  // entry with a key may have been set up by an earlier run, so its state is looked up; without a
  // key there is nothing to look up.
  const mcpServers = servers && [
    ...servers.map(({ name, displayName, type }) => ({ name, displayName, type, ...serviceState(source, [name]) })),
    ...(odd?.servers.map(({ key, name }) => ({
      name: key ?? name,
      displayName: name,
      type: 'unknown' as const,
      ...(key ? serviceState(source, [key]) : { state: 'unavailable' as const, code: ENTRY_INVALID }),
    })) ?? []),
  ];
  return {
    box: { address, serialNumber, siteName: site.name, siteLocation: site.location, consoleVersion },
    models,
    ...(excess > 0 && { excessModels: excess }),
    ...(mcpServers && { mcpServers }),
    features: {
      models: modelsState(models),
      video: serviceState(source, FEATURE_SERVICES.video),
      knowledgeBase: serviceState(source, FEATURE_SERVICES.knowledgeBase),
      skills: failedSkills.length > 0 ? { state: 'partial', code: 'skill-install-failed' } : { state: 'configured' },
    },
    skillCount: installed.length,
    skills: installed,
    ...(failedSkills.length > 0 && { failedSkills }),
    notices: structuredClone(hello.notices),
    ...(hello.odd.notices.length > 0 && { oddNotices: hello.odd.notices.length }),
    client: clientUpdate(hello.client, address, currentVersion),
  };
}

/**
 * An issue outweighs ownership: a model that has a provider from earlier but an issue now keeps
 * its providerKey and is not configured.
 */
function modelRows({ hello: { serialNumber, catalog, odd }, plan, questions }: SnapshotSource): BoxModelRow[] {
  const owners = new Map(
    plan.manifest.models.flatMap((it) => (it.boxSerialNumber === serialNumber ? [[it.groupKey, it.key]] : [])),
  );
  const codes = new Map(plan.issues.flatMap(({ kind, key, code }) => (kind === 'model' ? [[key, code]] : [])));
  const unusable = { state: 'unavailable', supportsImages: false, baseUrl: '', configured: false } as const;
  const oddRows = odd.models.map(({ key, name }) => ({
    ...unusable,
    groupKey: key ?? null,
    displayName: name,
    modelName: name,
    code: ENTRY_INVALID,
  }));
  // Renaming the two fields keeps them out of the row and leaves the imported modelKey free for
  // the lookup below.
  const rows = catalog.items.map(({ modelKey: _, kind: __, ...model }) => {
    const providerKey = owners.get(model.groupKey);
    const code = codes.get(modelKey(plan.manifest, serialNumber, model.groupKey));
    // A model that waits for consent carries its question in place of a code, so modelsState
    // doesn't take it for an issue.
    const reason = code === CONSENT_NEEDED ? { question: questions?.get(modelPart(model.groupKey)) } : { code };
    return {
      ...model,
      ...(providerKey && { providerKey }),
      configured: Boolean(providerKey) && !code,
      ...(code && reason),
    };
  });
  return [...rows, ...oddRows];
}

/** What was left out says so itself; it takes nothing from the others. */
function modelsState(models: BoxModelRow[]): BoxFeature {
  // The first code found speaks for the whole list. Of two models, one configured and one in
  // conflict, the result is 'partial' with the conflict's code; the one in conflict alone gives
  // 'unavailable'.
  if (models.length === 0) return { state: 'unavailable', code: 'not-published' };
  const code = models.find((model) => model.code)?.code;
  if (!code) return { state: 'configured' };
  return { state: models.some(({ configured }) => configured) ? 'partial' : 'unavailable', code };
}

/**
 * The order of the checks matters, as the first that fits decides: no list, nothing published, an
 * issue in the plan, and last whether the published names are owned. Names that the box doesn't
 * publish don't count against a feature.
 */
function serviceState(
  { hello, plan, servers, questions, odd }: SnapshotSource,
  names: readonly string[],
): BoxFeature & Pick<BoxMcpRow, 'stage' | 'question'> {
  const isOwned = (name: string) =>
    plan.manifest.mcpServers.some((it) => it.name === name && it.boxSerialNumber === hello.serialNumber);
  if (!servers) return { state: names.some(isOwned) ? 'retained' : 'unavailable', code: 'mcp-list-unavailable' };
  // An odd entry counts as listed, so that it isn't reported as 'not-published'.
  const isListed = (name: string) =>
    servers.some((server) => server.name === name) || odd?.servers.some(({ key }) => key === name);
  const published = names.filter(isListed);
  if (published.length === 0) return { state: 'unavailable', code: 'not-published' };
  const issue = plan.issues.find(({ key }) => published.some((name) => serviceKey(plan.manifest, name) === key));
  if (issue?.code === CONSENT_NEEDED) {
    const question = published.map((name) => questions?.get(servicePart(name))).find(Boolean);
    return { state: 'pending', stage: 'awaiting-consent', question };
  }
  if (issue?.code === 'mcp-config-conflict') return { state: 'conflict', code: issue.code };
  // Its earlier settings go on.
  if (issue) return { state: published.some(isOwned) ? 'retained' : 'unavailable', code: issue.code };
  // Without an issue, each published name should be in the manifest; one that is missing makes the
  // whole answer a failure.
  return published.every(isOwned) ? { state: 'configured' } : { state: 'unavailable', code: 'mcp-config-failed' };
}

/**
 * updateAvailable is null, not false, when either version can't be compared. The download link is
 * passed on only if its origin is the box's own address.
 */
function clientUpdate({ latestVersion, downloadUrl }: BoxHello['client'], address: string, currentVersion: string) {
  const areComparable = latestVersion !== null && RELEASE.test(latestVersion) && RELEASE.test(currentVersion);
  return {
    latestVersion,
    downloadUrl: downloadUrl && addressOfOrigin(downloadUrl) === address ? new URL(downloadUrl).href : null,
    currentVersion,
    updateAvailable: areComparable ? older(currentVersion, latestVersion) : null,
  };
}
