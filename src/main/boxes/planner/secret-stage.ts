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
const GOES_ON: readonly (string | undefined)[] = [CONSENT_NEEDED, 'mcp-foreign-key', 'mcp-steering-variable'];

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
 * Plans `.env` for the services that go ahead, and says which can't. A service that couldn't be prepared keeps its lines
 * as they are, so whoever needs a newer value of one of them waits with it.
 */
export function planSecretStage(stage: SecretStage): SecretPlan & { deferred: McpDeferral[] } {
  const { env, consumers, serial, revision, values } = stage;
  const owners = provenOwners(env, stage.recorded);
  const codes = new Map(stage.deferred.map(({ name, code }) => [name, code]));
  const tried = consumers.filter(({ name }) => !GOES_ON.includes(codes.get(name)));
  for (const name of unownedSecretConsumers(env, owners, tried)) codes.set(name, CONFLICT);

  const published = new Set(consumers.flatMap(({ secretEnv }) => secretEnv));
  const isRenewed = (name: string, variable: string) => GOES_ON.includes(codes.get(name)) && published.has(variable);
  const isHeld = ({ variable, consumers: users }: SecretOwner) =>
    users.some((name) => codes.has(name) && !isRenewed(name, variable));
  const heldOwners = () => owners.filter(isHeld);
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
  const needs = [
    ...ahead.map(({ name, secretEnv }) => ({ name, secretEnv: secretEnv.filter(isFree) })),
    ...owners.flatMap(({ variable, consumers: users }) =>
      isFree(variable)
        ? users.filter((name) => isRenewed(name, variable)).map((name) => ({ name, secretEnv: [variable] }))
        : [],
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
