import {
  planSecrets,
  provenOwners,
  type SecretConsumer,
  type SecretPlan,
  unownedSecretConsumers,
} from './secret-lines.ts';
import type { McpDeferral, SecretOwner } from './types.ts';

const CONFLICT = 'mcp-config-conflict';

/** `values` is missing when every variable already stands in `.env` from this revision. */
export interface BoxSecrets {
  revision: string;
  values?: Record<string, string>;
}

interface SecretStage extends BoxSecrets {
  env: string;
  recorded: readonly SecretOwner[] | undefined;
  consumers: readonly SecretConsumer[];
  deferred: readonly McpDeferral[];
  serial: string;
}

/**
 * Plans `.env` for the services that go ahead, and says which can't. A deferred service keeps its lines as they are, so
 * whoever needs a newer value of one of them waits with it.
 */
export function planSecretStage(stage: SecretStage): SecretPlan & { deferred: McpDeferral[] } {
  const { env, consumers, serial, revision, values } = stage;
  const owners = provenOwners(env, stage.recorded);
  const codes = new Map(stage.deferred.map(({ name, code }) => [name, code]));
  for (const name of unownedSecretConsumers(env, owners, consumers)) codes.set(name, CONFLICT);

  const heldOwners = () => owners.filter((owner) => owner.consumers.some((name) => codes.has(name)));
  const goingAhead = () => consumers.filter(({ name }) => !codes.has(name));
  for (let settled = 0; settled < codes.size; ) {
    settled = codes.size;
    const outdated = heldOwners().filter((owner) => owner.revision !== revision || owner.boxSerialNumber !== serial);
    for (const { name, secretEnv } of goingAhead()) {
      const holders = outdated.filter(({ variable }) => secretEnv.includes(variable)).flatMap((it) => it.consumers);
      if (holders.length > 0)
        codes.set(name, holders.some((it) => codes.get(it) === CONFLICT) ? CONFLICT : 'mcp-config-failed');
    }
  }

  const [held, ahead] = [heldOwners(), goingAhead()];
  const isFree = (variable: string) => !held.some((owner) => owner.variable === variable);
  const needs = ahead.map(({ name, secretEnv }) => ({ name, secretEnv: secretEnv.filter(isFree) }));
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
