import { check } from '../wire/fields.ts';
import { ENTRY_INVALID } from '../wire/odd-entries.ts';
import {
  planSecrets,
  provenOwners,
  type SecretConsumer,
  type SecretPlan,
  unownedSecretConsumers,
} from './secret-lines.ts';
import { CONSENT_NEEDED, type McpDeferral, type SecretOwner } from './types.ts';

const CONFLICT = 'mcp-config-conflict';
/** For these reasons only the new settings of a service stay out: the old ones go on, with the newest secrets. */
const GOES_ON: readonly (string | undefined)[] = [
  CONSENT_NEEDED,
  ENTRY_INVALID,
  'mcp-foreign-key',
  'mcp-steering-variable',
];

/** `values` is missing when every variable already stands in `.env` from this revision. */
export interface BoxSecrets {
  revision: string;
  values?: Record<string, string>;
}

interface SecretStage extends BoxSecrets {
  env: string;
  /** `.env` is its owner's alone to change. */
  isReadOnly?: boolean;
  recorded: readonly SecretOwner[] | undefined;
  consumers: readonly SecretConsumer[];
  deferred: readonly McpDeferral[];
  serial: string;
}

/**
 * Plans `.env` as `planStage` does. Where a secret can't be written, or wouldn't be read, as below a quote that somebody
 * left open, only the services that name one wait.
 */
export function planSecretStage(stage: SecretStage): SecretPlan & { deferred: McpDeferral[] } {
  const { env, isReadOnly, recorded = [] } = stage;
  const planned = planWritable(stage);
  // What was withdrawn stays there.
  return isReadOnly && planned.env !== env ? { ...planned, env, owners: [...recorded] } : planned;
}

function planWritable(stage: SecretStage): SecretPlan & { deferred: McpDeferral[] } {
  try {
    const planned = planStage(stage);
    check(!stage.isReadOnly || !stage.values || planned.env === stage.env, 'read-only');
    return planned;
  } catch (error) {
    if (!stage.values) throw error;
    const waiting = stage.consumers.filter(
      ({ name, secretEnv }) => secretEnv.length > 0 && !stage.deferred.some((it) => it.name === name),
    );
    const deferred = waiting.map(({ name }) => ({ name, code: 'mcp-secret-unwritable' }));
    return planStage({ ...stage, values: undefined, deferred: [...stage.deferred, ...deferred] });
  }
}

/**
 * Plans `.env` for the services that go ahead, and says which can't. A service that couldn't be prepared keeps its lines
 * as they are, so whoever needs a newer value of one of them waits with it.
 */
function planStage(stage: SecretStage): SecretPlan & { deferred: McpDeferral[] } {
  const { env, consumers, serial, revision, values } = stage;
  const owners = provenOwners(env, stage.recorded);
  const codes = new Map(stage.deferred.map(({ name, code }) => [name, code]));
  const tried = consumers.filter(({ name }) => !GOES_ON.includes(codes.get(name)));
  for (const name of unownedSecretConsumers(env, owners, tried)) codes.set(name, CONFLICT);

  const isCurrent = (owner: SecretOwner) => owner.revision === revision && owner.boxSerialNumber === serial;
  const isRenewed = (name: string, owner: SecretOwner) =>
    GOES_ON.includes(codes.get(name)) && (values ? Object.hasOwn(values, owner.variable) : isCurrent(owner));
  const heldOwners = () =>
    owners.filter((owner) => owner.consumers.some((name) => codes.has(name) && !isRenewed(name, owner)));
  const goingAhead = () => consumers.filter(({ name }) => !codes.has(name));
  for (let settled = 0; settled < codes.size; ) {
    settled = codes.size;
    const outdated = heldOwners().filter((owner) => !isCurrent(owner));
    for (const { name, secretEnv } of goingAhead()) {
      const holders = outdated.filter(({ variable }) => secretEnv.includes(variable)).flatMap((it) => it.consumers);
      if (holders.length > 0)
        codes.set(name, holders.some((it) => codes.get(it) === CONFLICT) ? CONFLICT : 'mcp-config-failed');
    }
  }

  const [held, ahead] = [heldOwners(), goingAhead()];
  const isFree = (variable: string) => !held.some((owner) => owner.variable === variable);
  const needs = [
    ...ahead.map(({ name, secretEnv }) => ({ name, secretEnv: secretEnv.filter(isFree) })),
    ...owners
      .filter(({ variable }) => isFree(variable))
      .flatMap((owner) =>
        owner.consumers.filter((name) => isRenewed(name, owner)).map((name) => ({ name, secretEnv: [owner.variable] })),
      ),
  ];
  const planned = planSecrets(
    env,
    owners.filter(({ variable }) => isFree(variable)),
    needs,
    serial,
    revision,
    values,
  );
  const kept = held.map((owner) => {
    const sharing = ahead.filter(({ secretEnv }) => secretEnv.includes(owner.variable)).map(({ name }) => name);
    return {
      ...owner,
      consumers: [...new Set([...owner.consumers.filter((name) => codes.has(name)), ...sharing])].sort(),
    };
  });
  const deferred = [...codes].map(([name, code]) => ({ name, code }));
  return { env: planned.env, owners: [...planned.owners, ...kept], deferred };
}
