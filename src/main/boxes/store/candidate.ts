import { join } from 'node:path';
import {
  type AllowedOffer,
  boxProfileKey,
  checkedManifest,
  connectedBox,
  type DeviceBox,
  type ManagedBinding,
  manifestBytes,
  manifestFile,
  parseManifest,
  profileOwnership,
  rootOwnership,
} from '../../box-manifest/index.ts';
import { type FileImage, fileBytes, openYaml, settledBytes } from '../../shared-files/index.ts';
import { followBox } from '../consent/moved.ts';
import { removeRefused, serviceRefusal } from '../consent/refusals.ts';
import { textOf } from '../disk.ts';
import type { Artifact } from '../distribution.ts';
import { isServiceKeyTaken, serviceKey } from '../planner/entries.ts';
import { planManagedConfig } from '../planner/plan.ts';
import { type BoxSecrets, planSecretStage } from '../planner/secret-stage.ts';
import { CONSENT_NEEDED, type ManagedPlan, type McpDeferral, type Publication } from '../planner/types.ts';
import { sameJson } from '../same-json.ts';
import type { SkillUpdate } from '../skills/update.ts';
import { check } from '../wire/fields.ts';
import { type BoxMcpServer, oddServers, parseMcp } from '../wire/mcp-servers.ts';
import { ENTRY_INVALID } from '../wire/odd-entries.ts';

export interface ManagedApplyInput extends Publication {
  /** Becomes the box that the data root is connected to. */
  deviceBox?: DeviceBox;
  /** Where the box is. */
  address?: string;
  /** Becomes what this box may do. */
  allowed?: AllowedOffer[];
  sourceDigest?: string;
  /** With it, `.env` is planned too. */
  secrets?: BoxSecrets;
  skills?: SkillUpdate;
}

/** Why no plan came about: at which stage, and with a code that tells nothing of the files. */
export interface StoreRejection {
  origin: 'secret-plan' | 'plan-guard' | 'candidate';
  code: 'mcp-config-conflict' | 'mcp-config-failed' | 'unknown';
}

export interface ProfilePlace {
  root: string;
  profileDir: string;
}

interface FileChange {
  file: string;
  before: FileImage;
  after: Uint8Array;
}

/** `env.after` is missing when `.env` keeps its bytes. */
export interface Changes {
  env: Omit<FileChange, 'after'> & { after?: Uint8Array };
  config: FileChange;
  manifest: FileChange;
}

type Candidate = { plan?: ManagedPlan; rejection?: StoreRejection; changes?: Changes };

/** Reads a profile's files and works out what they would become. Without `changes`, nothing may be written. */
export function buildCandidate(place: ProfilePlace, artifact: Artifact, input: ManagedApplyInput): Candidate {
  const trace: Pick<StoreRejection, 'origin'> = { origin: 'candidate' };
  try {
    return build(place, artifact, input, trace);
  } catch (error) {
    const { message } = error as Error;
    const { origin } = trace;
    if (message === 'mcp-config-conflict' && origin === 'secret-plan') return { rejection: { origin, code: message } };
    return {
      rejection: { origin, code: message === 'mcp-config-failed' && origin !== 'candidate' ? message : 'unknown' },
    };
  }
}

function build(
  { root, profileDir }: ProfilePlace,
  { distribution }: Artifact,
  input: ManagedApplyInput,
  trace: Pick<StoreRejection, 'origin'>,
): Candidate {
  const read = (file: string) => ({ file, before: settledBytes(file) });
  const [env, config] = [read(join(profileDir, '.env')), read(join(profileDir, 'config.yaml'))];
  const manifest = { file: manifestFile(root), before: fileBytes(manifestFile(root)) };
  const stored = parseManifest(manifest.before);
  const serial = String(input.hello.serialNumber);
  const oldEnv = textOf(env.before, env.file);
  const { old, configYaml, envText } = putRight(
    { old: profileOwnership(root, profileDir), configYaml: textOf(config.before, config.file), envText: oldEnv },
    serial,
    connectedBox(stored)?.address,
    input.address,
  );

  let secrets: ReturnType<typeof planSecretStage> | undefined;
  if (input.secrets && Object.hasOwn(input.hello, 'mcpServers')) {
    const consumers = parseMcp(input.hello.mcpServers);
    const deferred = [
      ...deferrals(configYaml, old, consumers, input.deferredMcp),
      ...oddServers(input.hello.mcpServers).flatMap(({ key: name }) => (name ? { name, code: ENTRY_INVALID } : [])),
    ];
    trace.origin = 'secret-plan';
    secrets = planSecretStage({
      ...input.secrets,
      env: envText,
      recorded: old.secrets,
      consumers,
      deferred,
      serial,
    });
  }

  const deferredMcp = secrets?.deferred ?? input.deferredMcp ?? [];
  const readySecrets = secrets?.owners.map(({ variable }) => variable);
  const plan = planManagedConfig({ ...input, distribution, configYaml, manifest: old, deferredMcp, readySecrets });
  if (plan.status !== 'planned') return { plan };
  trace.origin = 'plan-guard';
  if (secrets) check(leavesOutOnly(plan, deferredMcp), 'mcp-config-failed');
  trace.origin = 'candidate';

  const document = rootOwnership(stored);
  if (input.deviceBox) document.deviceBox = input.deviceBox;
  if (input.allowed) document.allowed = { boxSerialNumber: serial, offers: input.allowed };
  document.profileBindings[boxProfileKey(root, profileDir)] = nextBinding(plan, input, deferredMcp, secrets?.owners);
  const newEnv = secrets?.env ?? envText;
  const changes = {
    env: { ...env, after: newEnv === oldEnv ? undefined : Buffer.from(newEnv) },
    config: { ...config, after: Buffer.from(plan.configYaml) },
    manifest: {
      ...manifest,
      after: manifest.before && sameJson(stored, document) ? manifest.before : manifestBytes(document),
    },
  };
  return { plan, changes };
}

interface Present {
  old: ManagedBinding;
  configYaml: string;
  envText: string;
}

/** What holds whatever the plan leaves as it was: nothing forbidden stays, and nothing leads to where the box has been. */
function putRight({ old, configYaml, envText }: Present, serial: string, wasAt = '', isAt = wasAt): Present {
  const config = openYaml(configYaml);
  const binding = checkedManifest(old);
  const env = removeRefused(config, binding, envText);
  followBox(config, binding, serial, binding.boxAddress ?? wasAt, isAt);
  return { old: binding, configYaml: config.text(), envText: env };
}

/** Known before the secrets are planned, so that none is written for a service that won't be. The last reason counts. */
function deferrals(
  configYaml: string,
  binding: ManagedBinding,
  servers: BoxMcpServer[],
  given: McpDeferral[] = [],
): McpDeferral[] {
  const config = openYaml(configYaml);
  const because = (name: string, code: string | undefined) => (code ? { name, code } : []);
  return [
    ...given.filter(({ code }) => code === CONSENT_NEEDED),
    ...servers.flatMap(({ name }) =>
      because(name, isServiceKeyTaken(config, binding, name) ? 'mcp-config-conflict' : undefined),
    ),
    ...given.filter(({ code }) => code !== CONSENT_NEEDED),
    ...servers.flatMap((server) => because(server.name, serviceRefusal(server))),
  ];
}

/** `.env` was planned for all services but the deferred ones, so no other may stay behind. */
function leavesOutOnly({ issues, pending, manifest }: ManagedPlan, deferred: McpDeferral[]): boolean {
  const isExpected = ({ kind, key, code }: ManagedPlan['issues'][number]) =>
    kind === 'model' || deferred.some((it) => serviceKey(manifest, it.name) === key && it.code === code);
  return pending.length === 0 && issues.every(isExpected);
}

function nextBinding(
  plan: ManagedPlan,
  input: ManagedApplyInput,
  deferred: McpDeferral[],
  secrets: ManagedBinding['secrets'],
): ManagedBinding {
  const binding = { ...plan.manifest, ...(input.address && { boxAddress: input.address }) };
  if (input.sourceDigest && deferred.length === 0) binding.sourceDigest = input.sourceDigest;
  if (secrets) binding.secrets = secrets;
  if (input.skills || input.deviceBox) delete binding.remembered;
  if (!input.prepared) return binding;

  const isLeftOut = (name: string) =>
    plan.pending.some((it) => it.name === name) || plan.issues.some(({ key }) => key === serviceKey(binding, name));
  const accepted = input.prepared.filter(
    ({ name, boxSerialNumber }) =>
      !isLeftOut(name) && binding.mcpServers.some((it) => it.name === name && it.boxSerialNumber === boxSerialNumber),
  );
  binding.packages = [
    ...(binding.packages ?? []).filter(({ name }) => deferred.some((it) => it.name === name)),
    ...accepted.map((it) => ({
      boxSerialNumber: it.boxSerialNumber,
      name: it.name,
      packageDir: it.packageDir,
      package: it.package,
    })),
  ];
  return binding;
}
