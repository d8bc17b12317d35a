import { createHash } from 'node:crypto';
import { packedFiles, packZip } from '../../scripts/pack.ts';
import type { Box, Files, Service, Skill } from './record.ts';

export const HTTP_PORT = 18500;
export const UDP_PORT = 18501;
const PROTOCOL = { product: 'quorvel-box', protocolVersion: '1' };

/** The answer to a datagram; nothing for one that isn't a search for boxes. */
export function announcement(box: Box, datagram: Buffer): object | undefined {
  try {
    const { product, protocolVersion, type, nonce } = JSON.parse(String(datagram));
    if (product !== PROTOCOL.product || protocolVersion !== PROTOCOL.protocolVersion || type !== 'discover') return;
    return {
      ...PROTOCOL,
      type: 'announce',
      nonce,
      serialNumber: box.announcedSerial ?? box.serial,
      console: { address: box.address, port: HTTP_PORT },
      network: { ipMode: 'dhcp' },
      hardwareModel: 'Stand-in',
    };
  } catch {
    return undefined; // no JSON
  }
}

/** What stands at a path: a message, an archive, or nothing. */
export function published(box: Box, path: string): object | Buffer | undefined {
  if (path === '/api/v1/hello') return hello(box);
  if (path === '/api/v1/skills/manifest') return skillManifest(box);
  if (path === '/api/v1/mcp-secrets') return secrets(box);
  const packed =
    box.skills.find((skill) => skillPath(skill) === path) ??
    box.services?.filter((service) => 'files' in service).find((service) => packagePath(service) === path);
  return packed && zipOf(packed.files);
}

export function hello(box: Box): Record<string, unknown> {
  const baseUrl = `http://${box.address}:${HTTP_PORT}/v1`;
  const models = box.models.map((model) => ({ kind: 'chat', modelKey: model.modelName, baseUrl, ...model }));
  const [first] = models;
  return {
    ...PROTOCOL,
    serialNumber: box.serial,
    consoleVersion: '2.0.0',
    serverTime: new Date().toISOString(),
    site: box.site,
    ...(box.olderHello ? { model: { state: first?.state ?? 'switching', current: first ?? null } } : { models }),
    client: box.client,
    notices: box.notices,
    device: box.device,
    ...(box.services && { mcpServers: box.services.map(listedService), mcpSecretsRevision: box.secrets.revision }),
  };
}

export function skillManifest(box: Box) {
  const skills = box.skills.map((skill) => {
    const { id, version, minClientVersion } = skill;
    return { id, version, minClientVersion, name: id, category: 'office', ...measured(skill), url: skillPath(skill) };
  });
  return { boxSerialNumber: box.serial, generatedAt: new Date().toISOString(), skills };
}

function secrets({ services = [], secrets: { revision, values } }: Box) {
  const variables = services.flatMap(({ secretEnv = [] }) => secretEnv);
  return { revision, values: Object.fromEntries(variables.map((variable) => [variable, values[variable]])) };
}

function listedService(service: Service) {
  if (!('files' in service)) return service;
  const { files: _, wrongHash: __, version, ...listed } = service;
  const { sha256, size } = measured(service);
  return { ...listed, type: 'local', package: { version, sha256, bytes: size, url: packagePath(service) } };
}

function measured({ files, wrongHash }: { files: Files; wrongHash?: boolean }) {
  const archive = zipOf(files);
  const sha256 = createHash('sha256').update(wrongHash ? 'another archive' : archive);
  return { sha256: sha256.digest('hex'), size: archive.length };
}

const zipOf = (files: Files) => packZip(packedFiles(files));

const skillPath = ({ id, version }: Skill) => `/api/v1/skills/${id}/${version}.zip`;

const packagePath = ({ name, version }: { name: string; version: string }) =>
  `/api/v1/mcp-packages/${encodeURIComponent(name)}/${encodeURIComponent(version)}.zip`;
