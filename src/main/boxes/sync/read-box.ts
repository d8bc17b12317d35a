import type { BoxQuestion } from '../../../shared/boxes/snapshot.ts';
import { fieldsOf, listOf } from '../../../shared/record.ts';
import { type AllowedOffer, type DeviceBox, type ManagedBinding, readSharedBox } from '../../box-manifest/index.ts';
import { readAllowed } from '../consent/allowed.ts';
import { publishedOffers, questionFor } from '../consent/offers.ts';
import { check } from '../wire/fields.ts';
import { type BoxHello, parseHello, type RawHello } from '../wire/hello.ts';
import { fetchBoxJson, HELLO_PATH } from '../wire/http.ts';
import { type BoxMcpServer, parseMcp } from '../wire/mcp-servers.ts';
import { type BoxSkillManifest, validateSkillManifest } from '../wire/skill-manifest.ts';
import { withoutExcess } from './most-models.ts';
import type { Run } from './run.ts';

/** A box that has proved itself, with what it publishes. */
export interface ReadBox {
  box: DeviceBox;
  deviceId: string;
  published: RawHello;
  /** The same, but for models beyond any use. */
  raw: RawHello;
  /** How many those are. */
  excess: number;
  hello: BoxHello;
  manifest: BoxSkillManifest;
  allowed: AllowedOffer[];
  /** What waits for the user's yes, by its part. */
  questions: ReadonlyMap<string, BoxQuestion>;
  /** Another of its messages. */
  fetch(path: string): Promise<unknown>;
}

/** Both messages are read and validated before anything is written. Throws, with the run's failure code set. */
export async function readBox(run: Run, box: DeviceBox, deviceId: string, binding: ManagedBinding): Promise<ReadBox> {
  const fetch = (path: string) =>
    fetchBoxJson({ address: box.address, path, deviceId, signal: run.signal }, run.current);
  run.request.onProgress?.('reading');
  const published = await fetch(HELLO_PATH).catch((error) => {
    run.failure.code = error instanceof SyntaxError ? 'box-incompatible' : 'box-unreachable';
    throw error;
  });
  run.failure.code = 'box-incompatible';
  const raw = withoutExcess(published as RawHello, parseHello(published), run.request.profileDir, binding);
  const hello = parseHello(raw);
  run.failure.code = 'manifest-invalid';
  check(hello.serialNumber === box.serialNumber, 'manifest-invalid');
  const manifest = await fetch('/api/v1/skills/manifest');
  validateSkillManifest(manifest, hello.serialNumber);
  const excess = listOf(fieldsOf(published).models).length - listOf(raw.models).length;
  return {
    box,
    deviceId,
    published: published as RawHello,
    raw,
    excess,
    hello,
    manifest,
    fetch,
    ...consent(run, box, hello, raw),
  };
}

/** Whoever connects a box lets it do what it offers at that moment. */
function consent(
  { request: { identityRoot } }: Run,
  { address, serialNumber }: DeviceBox,
  hello: BoxHello,
  raw: RawHello,
) {
  const offers = publishedOffers(hello, readableServers(raw), address);
  const isConnected = readSharedBox(identityRoot)?.serialNumber === serialNumber;
  const allowed = isConnected ? readAllowed(identityRoot, serialNumber) : offers.map(({ part, id }) => ({ part, id }));
  const questions = offers.flatMap((offer) => {
    const question = questionFor(offer, allowed);
    return question ? [[offer.part, question] as const] : [];
  });
  return { allowed, questions: new Map(questions) };
}

function readableServers({ mcpServers = [] }: RawHello): BoxMcpServer[] {
  try {
    return parseMcp(mcpServers);
  } catch {
    return []; // The services come later, and say so themselves.
  }
}
