const SMALL_JSON = { bytes: 1 << 20, ms: 10_000 };

/** Undefined for a larger body. It is counted as unpacked: a few kilobytes on the line can be gigabytes. */
export async function readAtMost(response: Response, bytes: number): Promise<Buffer | undefined> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  // Leaving the loop early lets go of the body.
  for await (const chunk of response.body ?? []) {
    length += chunk.length;
    if (length > bytes) return undefined;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/** A small document of a mirror, past every cache. Rejects for a slow or large one, and for what isn't JSON. */
export async function fetchFeed(address: string): Promise<unknown> {
  const response = await fetch(address, { cache: 'no-store', signal: AbortSignal.timeout(SMALL_JSON.ms) });
  const body = await readAtMost(response, response.ok ? SMALL_JSON.bytes : 0);
  if (!response.ok) throw new Error(`status ${response.status}`);
  if (!body) throw new Error('too large a feed');
  return JSON.parse(new TextDecoder().decode(body));
}
