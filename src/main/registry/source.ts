/*
 * Fetches the registry's files, documents and file list. Everything passes through `download`,
 * which sets the limits of time and size. The callers differ in what a failure means:
 * `requiredFile`, `document` and `allFiles` reject, while `tryFetchText` gives an empty string and
 * `fetchManifest` undefined.
 */
import { BUILD_SETTINGS } from '../../shared/build-settings.ts';
import { isMapping, parseJson } from '../shared-files/index.ts';
import { checkedPath } from './paths.ts';

type RegistryAddresses = (typeof BUILD_SETTINGS)['registry'];

const TIME_LIMIT_MS = 20_000;
const LARGEST_FILE = 16 * 1024 * 1024;

/** The build's own; an unpackaged run may name a stand-in on this machine. */
export function registryAddresses(packaged: boolean, env = process.env): RegistryAddresses {
  const trial = packaged ? null : URL.parse(env.QUORVEL_REGISTRY_URL ?? '');
  if (trial?.hostname !== '127.0.0.1') return BUILD_SETTINGS.registry;
  return { files: `${trial.origin}/files`, fileList: `${trial.origin}/tree`, webView: `${trial.origin}/files` };
}

/** Reads the registry's repository. */
export function createRegistrySource({ files, fileList, webView }: RegistryAddresses) {
  async function download(url: string, refusal: (status: number) => string, headers: Record<string, string> = {}) {
    if (!files) throw new Error('registry-not-configured');
    // The signal also covers reading the body, so a reply that trickles in ends after 20 seconds
    // too.
    const reply = await fetch(url, { headers, signal: AbortSignal.timeout(TIME_LIMIT_MS) });
    if (!reply.ok) {
      // The body won't be read, and cancelling it frees the connection.
      await reply.body?.cancel();
      throw new Error(refusal(reply.status));
    }
    const chunks: Uint8Array[] = [];
    let size = 0;
    for await (const chunk of reply.body ?? []) {
      size += chunk.length;
      // Counted as the bytes arrive, so no announced length is relied on. Exactly 16 MiB still
      // passes.
      if (size > LARGEST_FILE) throw new Error('Registry download failed');
      chunks.push(chunk);
    }
    return Buffer.concat(chunks);
  }

  // `async` turns a throw of `checkedPath` into a rejection, which `tryFetchText` then answers
  // with an empty string.
  const requiredFile = async (path: string) =>
    download(`${files}/${checkedPath(path)}`, () => 'Registry download failed');

  /** Empty for a file that is missing or can't be had. */
  const tryFetchText = (path: string) =>
    requiredFile(path).then(
      (bytes) => (String(bytes).trim() ? String(bytes) : ''),
      () => '',
    );

  return {
    requiredFile,
    tryFetchText,
    homepageOf: (path: string) => (webView ? `${webView}/${path}` : undefined),
    async document(name: string): Promise<Record<string, unknown>> {
      const bytes = await download(`${files}/${name}`, (status) => `Registry returned ${status}`, {
        Accept: 'application/json',
      });
      const value: unknown = JSON.parse(String(bytes));
      if (!isMapping(value)) throw new Error('Failed to load registry');
      return value;
    },
    async fetchManifest(folder: string) {
      const manifest = parseJson(await tryFetchText(`${folder}/manifest.json`));
      return isMapping(manifest) ? manifest : undefined;
    },
    /** The paths of all its files. */
    async allFiles(): Promise<string[]> {
      // The slash ends the host name, so the token isn't sent to a host that only begins alike.
      const isGitHubs = fileList.startsWith('https://api.github.com/');
      const token = isGitHubs && (process.env.GITHUB_TOKEN || process.env.GH_TOKEN);
      const headers = { Accept: 'application/vnd.github+json', ...(token && { Authorization: `Bearer ${token}` }) };
      const address = URL.parse(fileList);
      address?.searchParams.set('recursive', '1'); // else only the topmost files are listed
      const listing = parseJson(
        String(await download(address?.href ?? '', (status) => `Tree fetch failed (${status})`, headers)),
      );
      // From a shortened list an item would be installed with files missing, so it counts as a
      // failure.
      if (!isMapping(listing) || !Array.isArray(listing.tree) || listing.truncated)
        throw new Error('Registry file list is incomplete');
      return listing.tree.filter((entry) => entry?.type === 'blob').map(({ path }) => String(path));
    },
  };
}

export type RegistrySource = ReturnType<typeof createRegistrySource>;
