/*
 * Asks an endpoint for its models over HTTP and condenses the answer into sorted ids, the free
 * ones among them, and context windows. The body is read under a size limit before the status is
 * judged, and only a successful answer is parsed and handed to readListing. A 401 or 404 comes
 * back as a value while other failures reject, so callers have to handle both.
 */
import { isRecord, textOf } from '../../../shared/record.ts';
import { normalizeContextLength } from '../../model-library/index.ts';
import { heedExceptions } from '../../network/index.ts';

const TIMEOUT_MS = 10_000;
const MOST_BYTES = 16 * 1024 * 1024;

/** What an endpoint says of its models. */
export interface EndpointListing {
  models: string[];
  freeModels: string[];
  /** Tokens by model, where it says so. */
  windows: Map<string, number>;
}

export type ListingRefusal = 'key-refused' | 'not-found';

/** Asks an endpoint for its models. Rejects for every answer that is neither a list nor one of the refusals. */
export async function listEndpoint(
  provider: string,
  baseUrl: string,
  key: string,
): Promise<EndpointListing | ListingRefusal> {
  const authorization: Record<string, string> =
    provider === 'anthropic'
      ? { 'x-api-key': key, 'anthropic-version': '2023-06-01' }
      : { Authorization: `Bearer ${key}` };
  heedExceptions(baseUrl);
  // An empty key spreads to nothing, so the request then goes out with no key header at all.
  const answer = await fetch(`${baseUrl}/models`, {
    headers: { Accept: 'application/json', ...(key && authorization) },
    redirect: 'error', // The key was checked against this address, and no other.
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of answer.body ?? []) {
    size += chunk.length;
    if (size > MOST_BYTES) throw new Error('model-list-too-long');
    chunks.push(chunk);
  }
  if (answer.status === 401) return 'key-refused';
  if (answer.status === 404) return 'not-found';
  if (!answer.ok) throw new Error(`model-list-refused:${answer.status}`);
  // The chunks are joined before decoding, because a character of several bytes may be split
  // between two of them.
  return readListing(JSON.parse(Buffer.concat(chunks).toString()));
}

function readListing(body: unknown): EndpointListing {
  // A null or absent `data` gives way to `models`; an empty `data` list doesn't, and yields no
  // models.
  const list = isRecord(body) ? (body.data ?? body.models) : body;
  if (!Array.isArray(list)) throw new Error('model-list-invalid');
  const windows = new Map<string, number>();
  const [models, freeModels] = [new Set<string>(), new Set<string>()];
  for (const entry of list.filter(isRecord)) {
    const id = textOf(entry.id).trim();
    if (!id) continue;
    models.add(id);
    if (id.endsWith(':free') || costsNothing(entry.pricing)) freeModels.add(id);
    const tokens = normalizeContextLength(entry.context_length) ?? normalizeContextLength(entry.max_model_len);
    if (tokens) windows.set(id, tokens);
  }
  return { models: [...models].sort(), freeModels: [...freeModels].sort(), windows };
}

/**
 * Both prices have to parse to zero: "0.00" counts as free, a missing price turns into NaN and
 * doesn't.
 */
function costsNothing(pricing: unknown): boolean {
  return (
    isRecord(pricing) && [pricing.prompt, pricing.completion].every((price) => Number.parseFloat(String(price)) === 0)
  );
}
