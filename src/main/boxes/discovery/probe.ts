/*
 * Asks one address for its hello over HTTP and sorts the answer into a parsed hello, unreachable
 * or incompatible. Request, body and parsing share one time limit, and outcome is set ahead of the
 * step it names, so that an error leaves the right name behind. Each probe that starts writes one
 * log line with its number, stages and outcome.
 */
import type { BoxAnnounce } from '../wire/datagrams.ts';
import { type BoxHello, parseHello } from '../wire/hello.ts';
import { askBox, HELLO_PATH, isSuccess, readJsonReply, withTimeLimit } from '../wire/http.ts';

export const KNOWN_ADDRESS_TIMEOUT_MS = 10_000;

/** Far above any hello: it only keeps whoever streams without end from filling the memory. */
const MAX_PROBE_BYTES = 8 * 1024 * 1024;

export interface ProbedBox {
  address: string;
  hello: BoxHello;
  /**
   * Set by a discovery round, absent when the address was typed.
   */
  announcement?: BoxAnnounce;
}

interface ProbeOptions {
  deviceId?: string;
  signal?: AbortSignal;
  timeoutMs?: number;
}

type ProbeResult = { hello: BoxHello } | { failure: 'unreachable' | 'incompatible' };

type Outcome = 'success' | 'transport-error' | 'http-error' | 'body-read-error' | 'json-invalid' | 'hello-invalid';

let probes = 0;

/** Asks an address for its hello. Never throws, and logs how far it got, without the address. */
export async function probe(address: string, options: ProbeOptions): Promise<ProbeResult> {
  const { deviceId, signal: caller, timeoutMs = KNOWN_ADDRESS_TIMEOUT_MS } = options;
  // Cancelled beforehand: no request, no number and no log line.
  if (caller?.aborted) return { failure: 'unreachable' };
  const probeId = ++probes;
  const began = performance.now();
  const elapsed = () => Number((performance.now() - began).toFixed(3));
  const stages = [{ stage: 'start', elapsedMs: 0 }];
  const reached = (stage: string) => stages.push({ stage, elapsedMs: elapsed() });

  return withTimeLimit(caller, timeoutMs, async (signal): Promise<ProbeResult> => {
    let outcome: Outcome = 'transport-error';
    let httpStatus: number | null = null;
    let hello: BoxHello | undefined;
    try {
      const reply = await askBox({ address, path: HELLO_PATH, deviceId, signal });
      reached('headers');
      httpStatus = reply.statusCode ?? null;
      outcome = isSuccess(reply) ? 'body-read-error' : 'http-error';
      const raw = await readJsonReply(reply, { limit: MAX_PROBE_BYTES });
      reached('body-json');
      // From here the body was readable JSON, so an error means a hello that can't be used, which
      // counts as incompatible.
      outcome = 'hello-invalid';
      hello = parseHello(raw);
      reached('parsed');
      outcome = 'success';
    } catch (error) {
      // Every other failure is named by the step that it ended.
      if (error instanceof SyntaxError) outcome = 'json-invalid';
    }
    // Tells the caller's cancellation from the time limit, as both abort the inner signal.
    const externalAbort = caller?.aborted ?? false;
    const line = {
      probeId,
      stages,
      elapsedMs: elapsed(),
      httpStatus,
      outcome: signal.aborted ? 'aborted' : outcome,
      deadline: signal.aborted && !externalAbort,
      externalAbort,
    };
    console.info('[intranet-probe]', JSON.stringify(line));
    // Comes before the hello is returned: an abort wins even if parsing had just succeeded.
    if (signal.aborted) return { failure: 'unreachable' };
    if (hello) return { hello };
    return { failure: outcome === 'json-invalid' || outcome === 'hello-invalid' ? 'incompatible' : 'unreachable' };
  });
}
