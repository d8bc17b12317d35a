import { textsOf } from '../../../shared/record.ts';
import type { PlazaEntry } from '../../../shared/skills/records.ts';
import { readAtMost } from '../../network/index.ts';
import { readMakerMirrors } from '../../roots/index.ts';
import { digest } from '../../shared-files/index.ts';
import { Refusal } from '../refusal.ts';
import { indexEntries, isTrustedCdnUrl } from '../rules/plaza.ts';

const PLAZA_INDEX_PATH = 'index.json';
const INDEX = { bytes: 8 << 20, ms: 10_000 };
const PACKAGE = { bytes: 128 << 20, ms: 300_000 };

/** Where the marketplace is looked for, in order: the environment's address, then the maker's mirrors. */
export async function plazaBases(resources: string): Promise<string[]> {
  const { mirrors } = await readMakerMirrors(resources);
  return textsOf([process.env.QUORVEL_PLAZA_BASE, ...mirrors.map((mirror) => `${mirror}/plaza`)]).filter(Boolean);
}

/** The entries of the first mirror that has an index; nothing when none has. */
export async function fetchCatalog(bases: string[]): Promise<PlazaEntry[] | undefined> {
  for (const base of bases) {
    try {
      const index = await download(`${base.replace(/\/+$/, '')}/${PLAZA_INDEX_PATH}`, INDEX, {
        Accept: 'application/json',
      });
      const entries = indexEntries(JSON.parse(index.toString()));
      if (entries) return entries;
    } catch {
      // That is what the next mirror is for.
    }
  }
  return undefined;
}

/** The entry's package, proved to come from a mirror and to be the one that the index means. */
export async function downloadEntry({ url, sha256 }: PlazaEntry, bases: string[]): Promise<Buffer> {
  if (!sha256) throw new Refusal('plaza-no-digest');
  if (!isTrustedCdnUrl(url, bases)) throw new Refusal('plaza-untrusted');
  const bytes = await download(url, PACKAGE).catch((error) => {
    throw error instanceof Refusal ? error : new Refusal('plaza-download-failed');
  });
  if (digest(bytes) !== sha256) throw new Refusal('plaza-digest-differs');
  return bytes;
}

async function download(url: string, most: typeof INDEX, headers?: Record<string, string>): Promise<Buffer> {
  const response = await fetch(url, { headers, signal: AbortSignal.timeout(most.ms) });
  if (!response.ok) {
    await response.body?.cancel();
    throw new Refusal('plaza-status', { status: String(response.status) });
  }
  const body = await readAtMost(response, most.bytes);
  if (!body) throw new Refusal('archive-too-large');
  return body;
}
