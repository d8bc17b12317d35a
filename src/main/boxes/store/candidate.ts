import { join } from 'node:path';
import type { AllowedOffer, DeviceBox, ManagedBinding } from '../../box-manifest/index.ts';
import { isReadOnly, openYaml } from '../../shared-files/index.ts';
import { serviceRefusal } from '../consent/refusals.ts';
import type { Artifact } from '../distribution.ts';
import { isServiceKeyTaken, serviceKey } from '../planner/entries.ts';
import { planManagedConfig } from '../planner/plan.ts';
import { type BoxSecrets, planSecretStage } from '../planner/secret-stage.ts';
import { CONSENT_NEEDED, type ManagedPlan, type McpDeferral, type Publication } from '../planner/types.ts';
import type { SkillUpdate } from '../skills/update.ts';
import { check } from '../wire/fields.ts';
import { type BoxMcpServer, oddServers, parseMcp } from '../wire/mcp-servers.ts';
import { ENTRY_INVALID } from '../wire/odd-entries.ts';
import { type Changes, type ProfilePlace, readPresent } from './present.ts';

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

/** The models of a box that was read, for any profile. */
export type ModelOffer = Pick<ManagedApplyInput, 'hello' | 'switchEvidence' | 'waitingModels' | 'address'>;

/** Why no plan came about: at which stage, and with a code that tells nothing of the files. */
export interface StoreRejection {
  origin: 'secret-plan' | 'plan-guard' | 'candidate';
  code: 'mcp-config-conflict' | 'mcp-config-failed' | 'unknown';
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
  place: ProfilePlace,
  { distribution }: Artifact,
  input: ManagedApplyInput,
  trace: Pick<StoreRejection, 'origin'>,
): Candidate {
  const serial = String(input.hello.serialNumber);
  const { texts, changesTo } = readPresent(place, serial, input.address);
  const { configYaml, env, binding } = texts;

  let secrets: ReturnType<typeof planSecretStage> | undefined;
  if (input.secrets && Object.hasOwn(input.hello, 'mcpServers')) {
    const consumers = parseMcp(input.hello.mcpServers);
    const deferred = [
      ...deferrals(configYaml, binding, consumers, input.deferredMcp),
      ...oddServers(input.hello.mcpServers).flatMap(({ key: name }) => (name ? { name, code: ENTRY_INVALID } : [])),
    ];
    trace.origin = 'secret-plan';
    const stage = { env, isReadOnly: isReadOnly(join(place.profileDir, '.env')), recorded: binding.secrets };
    secrets = planSecretStage({ ...input.secrets, ...stage, consumers, deferred, serial });
  }

  const deferredMcp = secrets?.deferred ?? input.deferredMcp ?? [];
  const readySecrets = secrets?.owners.map(({ variable }) => variable);
  const plan = planManagedConfig({ ...input, distribution, configYaml, manifest: binding, deferredMcp, readySecrets });
  if (plan.status !== 'planned') return { plan };
  trace.origin = 'plan-guard';
  if (secrets) check(leavesOutOnly(plan, deferredMcp), 'mcp-config-failed');
  trace.origin = 'candidate';

  const next = {
    configYaml: plan.configYaml,
    env: secrets?.env ?? env,
    binding: nextBinding(plan, input, deferredMcp, secrets?.owners),
  };
  const { deviceBox, allowed } = input;
  const document = {
    ...(deviceBox && { deviceBox }),
    ...(allowed && { allowed: { boxSerialNumber: serial, offers: allowed } }),
  };
  return { plan, changes: changesTo(next, document) };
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
