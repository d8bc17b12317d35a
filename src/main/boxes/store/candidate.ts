import { join } from 'node:path';
import {
  boxProfileKey,
  type DeviceBox,
  type ManagedBinding,
  manifestBytes,
  manifestFile,
  parseManifest,
  profileOwnership,
  rootOwnership,
} from '../../box-manifest/index.ts';
import { type FileImage, fileBytes, openYaml, settledBytes } from '../../shared-files/index.ts';
import { textOf } from '../disk.ts';
import type { Artifact } from '../distribution.ts';
import { isServiceKeyTaken, serviceKey } from '../planner/entries.ts';
import { planManagedConfig } from '../planner/plan.ts';
import { type BoxSecrets, planSecretStage } from '../planner/secret-stage.ts';
import type { ManagedPlan, McpDeferral, Publication } from '../planner/types.ts';
import { sameJson } from '../same-json.ts';
import type { SkillUpdate } from '../skills/update.ts';
import { check } from '../wire/fields.ts';
import { parseMcp } from '../wire/mcp-servers.ts';

export interface ManagedApplyInput extends Publication {
  /** Becomes the box that the data root is connected to. */
  deviceBox?: DeviceBox;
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
  const old = profileOwnership(root, profileDir);
  const configYaml = textOf(config.before, config.file);

  let secrets: ReturnType<typeof planSecretStage> | undefined;
  if (input.secrets && Object.hasOwn(input.hello, 'mcpServers')) {
    const consumers = parseMcp(input.hello.mcpServers);
    const deferred = [...nameConflicts(configYaml, old, consumers), ...(input.deferredMcp ?? [])];
    const serial = String(input.hello.serialNumber);
    trace.origin = 'secret-plan';
    secrets = planSecretStage({
      ...input.secrets,
      env: textOf(env.before, env.file),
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
  document.profileBindings[boxProfileKey(root, profileDir)] = nextBinding(plan, input, deferredMcp, secrets?.owners);
  const changesEnv = secrets && secrets.env !== textOf(env.before, env.file);
  const changes = {
    env: { ...env, after: changesEnv ? Buffer.from(secrets?.env ?? '') : undefined },
    config: { ...config, after: Buffer.from(plan.configYaml) },
    manifest: {
      ...manifest,
      after: manifest.before && sameJson(stored, document) ? manifest.before : manifestBytes(document),
    },
  };
  return { plan, changes };
}

/** Known before the secrets are planned, so that none is written for a service that won't be. */
function nameConflicts(configYaml: string, binding: ManagedBinding, servers: { name: string }[]): McpDeferral[] {
  const config = openYaml(configYaml);
  return servers.flatMap(({ name }) =>
    isServiceKeyTaken(config, binding, name) ? { name, code: 'mcp-config-conflict' } : [],
  );
}

/** `.env` was planned for all services but the deferred ones, so no other may stay behind. */
function leavesOutOnly({ issues, pending, manifest }: ManagedPlan, deferred: McpDeferral[]): boolean {
  const isExpected = ({ key, code }: ManagedPlan['issues'][number]) =>
    // What remains of conflicts is a model's, which has no secrets.
    code === 'mcp-config-conflict' || deferred.some((it) => serviceKey(manifest, it.name) === key && it.code === code);
  return pending.length === 0 && issues.every(isExpected);
}

function nextBinding(
  plan: ManagedPlan,
  input: ManagedApplyInput,
  deferred: McpDeferral[],
  secrets: ManagedBinding['secrets'],
): ManagedBinding {
  const binding = { ...plan.manifest };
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
