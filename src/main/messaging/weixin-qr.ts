/*
 * Runs the QR login program and reads its output as one JSON record per line, passing the steps on
 * and keeping the credentials for the promise. The outcome is settled only once the runner has
 * closed, so a cancel and the time limit need do no more than end it.
 */
import type { WeixinCredentials, WeixinQrEvent } from '../../shared/messaging/records.ts';
import { isRecord } from '../../shared/record.ts';
import { profileExists, profileHome } from '../profile-paths/index.ts';
import { parseJson } from '../shared-files/index.ts';
import type { StartRunner } from './runner.ts';

const WATCHDOG_MS = 500_000;

export interface WeixinQrSession {
  promise: Promise<WeixinCredentials>;
  cancel(): void;
}

/** `onStatus` hears every step but the one with the credentials. */
export function startWeixinQrLogin(
  start: StartRunner,
  home: string | undefined,
  onStatus: (event: WeixinQrEvent) => void,
  profile?: string,
): WeixinQrSession {
  // Holds the start of a line whose end hasn't come yet: when a chunk stops halfway through its
  // second record, the first is handled now and the rest waits for the next chunk.
  let unfinished = '';
  let credentials: WeixinCredentials | undefined;
  let reason: string | undefined;

  // An agent of an engine elsewhere may be unknown on this computer, which only fetches the code for it.
  const owner = profile && profileExists(profile) ? profile : undefined;
  const runner = start('weixin-qr', [home ?? profileHome(owner)], owner, (text) => {
    const lines = (unfinished + text).split('\n');
    unfinished = lines.pop() ?? '';
    for (const event of lines.map((line) => parseJson(line)).filter(isRecord)) {
      if (event.status === 'failed') reason = String(event.reason ?? 'unknown');
      if (event.status === 'result') credentials = event.credentials as WeixinCredentials | undefined;
      else onStatus({ ...event, status: String(event.status) });
    }
  });
  const watchdog = setTimeout(runner.end, WATCHDOG_MS);
  // Credentials win over a noted failure and over the exit code.
  const promise = runner.closed
    .finally(() => clearTimeout(watchdog))
    .then((code) => credentials ?? Promise.reject(new Error(reason ?? `weixin qr login failed (exit ${code})`)));
  return { promise, cancel: runner.end };
}
