import { join } from 'node:path';
import {
  type AllowedOffer,
  connectedBox,
  type ManagedBinding,
  profileOwnership,
  readManifest,
  rootOwnership,
} from '../../box-manifest/index.ts';
import { fileBytes, openYaml, type YamlSession } from '../../shared-files/index.ts';
import { subfolders } from '../disk.ts';
import { providerNames } from '../planner/entries.ts';
import { isFilled } from '../wire/fields.ts';
import { modelOffer, type Offer, serviceOffer } from './offers.ts';

/**
 * What the connected box may do in all profiles of the data root. Where no record is kept yet, that is what it has set
 * up: an earlier version asked nothing.
 */
export function readAllowed(root: string, serial: string): AllowedOffer[] {
  const manifest = readManifest(root);
  const { allowed } = rootOwnership(manifest);
  if (allowed?.boxSerialNumber === serial) return allowed.offers;
  const box = connectedBox(manifest);
  if (box?.serialNumber !== serial) return [];
  const profiles = [root, ...subfolders(join(root, 'profiles')).map((name) => join(root, 'profiles', name))];
  const offers = profiles.flatMap((folder) => installedIn(root, folder, serial, box.address));
  return [...new Map(offers.map(({ part, id }) => [`${part} ${id}`, { part, id }])).values()];
}

function installedIn(root: string, folder: string, serial: string, address: string): Offer[] {
  try {
    const config = openYaml(fileBytes(join(folder, 'config.yaml'))?.toString('utf8') ?? '');
    return installedOffers(config, profileOwnership(root, folder), serial, address);
  } catch {
    return []; // What can't be read there counts as not set up, and is asked about.
  }
}

function installedOffers(config: YamlSession, binding: ManagedBinding, serial: string, connectedAt: string): Offer[] {
  const address = binding.boxAddress ?? connectedAt;
  const isOwn = ({ boxSerialNumber }: { boxSerialNumber: string }) => boxSerialNumber === serial;
  const names = providerNames(config);
  const models = binding.models.filter(isOwn).flatMap(({ key, groupKey }) => {
    const baseUrl = config.get(['custom_providers', names.indexOf(key), 'base_url']);
    return isFilled(baseUrl) ? (modelOffer({ groupKey, baseUrl }, address) ?? []) : [];
  });
  const services = binding.mcpServers.filter(isOwn).flatMap(({ key, name }) => {
    const content = installedContent(config, binding, key, name);
    return content ? serviceOffer(name, content, address) : [];
  });
  return [...models, ...services];
}

function installedContent(config: YamlSession, binding: ManagedBinding, key: string, name: string) {
  const entry = config.get(['mcp_servers', key]) as Record<string, unknown> | undefined;
  const secretEnv = ownVariables(binding, name);
  if (isFilled(entry?.url)) return { url: entry.url, headers: entry.headers ?? {}, secretEnv };
  const packed = binding.packages?.find((it) => it.name === name)?.package as { sha256?: unknown } | undefined;
  if (!Array.isArray(entry?.args) || !isFilled(packed?.sha256)) return undefined;
  // The first is the switch that keeps Python from writing into the package.
  return { args: entry.args.slice(1), env: { ...(entry.env as object) }, sha256: packed.sha256, secretEnv };
}

/** The variables that a service set up in this profile may name. */
export function ownVariables({ mcpServers, secrets = [] }: ManagedBinding, name: string): string[] {
  const noted = mcpServers.find((owner) => owner.name === name)?.secretEnv;
  return noted ?? secrets.filter(({ consumers }) => consumers.includes(name)).map(({ variable }) => variable);
}
