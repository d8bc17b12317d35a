import type { WeixinCredentials, WeixinQrEvent } from '../../shared/messaging/records.ts';
import { isRecord } from '../../shared/record.ts';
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
  home: string,
  onStatus: (event: WeixinQrEvent) => void,
  profile?: string,
): WeixinQrSession {
  let unfinished = '';
  let credentials: WeixinCredentials | undefined;
  let reason: string | undefined;

  const runner = start('weixin-qr', [home], profile, (text) => {
    const lines = (unfinished + text).split('\n');
    unfinished = lines.pop() ?? '';
    for (const event of lines.map((line) => parseJson(line)).filter(isRecord)) {
      if (event.status === 'failed') reason = String(event.reason ?? 'unknown');
      if (event.status === 'result') credentials = event.credentials as WeixinCredentials | undefined;
      else onStatus({ ...event, status: String(event.status) });
    }
  });
  const watchdog = setTimeout(runner.end, WATCHDOG_MS);
  const promise = runner.closed
    .finally(() => clearTimeout(watchdog))
    .then((code) => credentials ?? Promise.reject(new Error(reason ?? `weixin qr login failed (exit ${code})`)));
  return { promise, cancel: runner.end };
}
