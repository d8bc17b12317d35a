/** What of a box's publication runs programs, or sends something to other machines: the user allows it, or it waits. */

import type { BoxQuestion, BoxSnapshot } from '../../../shared/boxes/snapshot.ts';
import { parseEndpoint } from '../../../shared/models/endpoint.ts';
import type { AllowedOffer } from '../../box-manifest/index.ts';
import { digest } from '../../shared-files/index.ts';
import { sortedJson } from '../same-json.ts';
import type { BoxHello, BoxModel } from '../wire/hello.ts';
import type { BoxMcpServer } from '../wire/mcp-servers.ts';
import { addressPattern } from './moved.ts';

export interface Offer extends AllowedOffer {
  /** Where requests would go. */
  address?: string;
}

/** What a service does, apart from the values of its secrets. */
type ServiceContent = { secretEnv: readonly string[] } & (
  | { url: string; headers: unknown }
  | { args: readonly unknown[]; env: Record<string, unknown>; sha256: string }
);

export const servicePart = (name: string) => `mcp:${name}`;
export const modelPart = (groupKey: string | null) => `model:${groupKey ?? ''}`;

/** The id stays the same when the box moves: its own address doesn't count. */
function offer(part: string, content: object, boxAddress: string, address?: string): Offer {
  return { part, id: digest(sortedJson(content).replace(addressPattern(boxAddress), '{box}')) ?? '', address };
}

export function serviceOffer(name: string, content: ServiceContent, boxAddress: string): Offer {
  const secretEnv = [...new Set(content.secretEnv)].sort();
  if ('url' in content) return offer(servicePart(name), { ...content, secretEnv }, boxAddress, content.url);
  // How a variable is filled in, and where the package lies, is decided here.
  const isBoxes = ([variable]: [string, unknown]) => variable !== 'PYTHONPATH' && !secretEnv.includes(variable);
  const env = Object.fromEntries(Object.entries(content.env).filter(isBoxes));
  return offer(servicePart(name), { ...content, env, secretEnv, sha256: content.sha256.toLowerCase() }, boxAddress);
}

function publishedServiceOffer(server: BoxMcpServer, boxAddress: string): Offer {
  const { name, secretEnv } = server;
  const content =
    server.type === 'remote'
      ? { url: server.url, headers: server.headers }
      : { args: server.args, env: server.env, sha256: server.package.sha256 };
  return serviceOffer(name, { ...content, secretEnv }, boxAddress);
}

/** Nothing for a model on the box itself, which needs no yes of its own. */
export function modelOffer(
  { groupKey, baseUrl }: Pick<BoxModel, 'groupKey' | 'baseUrl'>,
  boxAddress: string,
): Offer | undefined {
  if (parseEndpoint(baseUrl)?.hostname === boxAddress) return undefined;
  return offer(modelPart(groupKey), { baseUrl }, boxAddress, baseUrl);
}

export function publishedOffers({ catalog }: BoxHello, servers: readonly BoxMcpServer[], boxAddress: string): Offer[] {
  return [
    ...catalog.items.flatMap((model) => modelOffer(model, boxAddress) ?? []),
    ...servers.map((server) => publishedServiceOffer(server, boxAddress)),
  ];
}

/** Those that the user has been asked about, as far as these ids name them. */
export function askedOffers({ models, mcpServers = [] }: BoxSnapshot, ids: readonly string[]): AllowedOffer[] {
  const rows = [
    ...models.map(({ groupKey, question }) => ({ part: modelPart(groupKey), question })),
    ...mcpServers.map(({ name, question }) => ({ part: servicePart(name), question })),
  ];
  return rows.flatMap(({ part, question }) => (question && ids.includes(question.id) ? { part, id: question.id } : []));
}

/** What the user is asked about an offer; nothing when exactly this was allowed. */
export function questionFor({ part, id, address }: Offer, allowed: readonly AllowedOffer[]): BoxQuestion | undefined {
  const known = allowed.filter((it) => it.part === part);
  if (known.some((it) => it.id === id)) return undefined;
  return { id, isChange: known.length > 0, ...(address && { address }) };
}
