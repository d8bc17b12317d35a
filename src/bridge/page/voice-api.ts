import type { Page } from '../../platform/page/types.ts';
import type { OpenLine, Send } from '../channels/sends.ts';

/** Time for the last frames of a finished call to leave before its port closes. */
const FINISH_MS = 5500;

interface OutputCallMessage {
  reply?: unknown;
  audio?: unknown;
  referenceUnavailable?: unknown;
  stopped?: unknown;
}

/** `window.quorvelRealtimeVoice`: voice calls, and the guard of their output where the window was started with it. */
export function createVoiceApi(page: Page) {
  const send: Send = page.send;
  const audioGuard = {
    begin: (account: string) => page.call('live-guard:begin', account),
    review: (account: string, token: string, pcm: ArrayBuffer, context: string) =>
      page.call('live-guard:review', account, token, pcm, context),
    end: (token: string) => send('live-guard:end', token),
  };
  return {
    status: (account: string) => page.call('realtime-voice:status', account),
    requestMicrophone: (account: string) => page.call('realtime-voice:microphone', account),
    openOutputCall: openOutputCall.bind(null, page),
    ...(page.args['quorvel-live-amendments'] ? { audioGuard } : {}),
  };
}

export function createVoiceDevApi(page: Page) {
  return {
    status: () => page.call('realtime-voice-dev:status'),
    requestMicrophone: () => page.call('realtime-voice-dev:microphone'),
    exchange: (offer: unknown) => page.call('realtime-voice-dev:exchange', offer),
    samples: () => page.call('realtime-voice-dev:samples'),
  };
}

/** Opens one voice call's output. `onReply` is called exactly once, whatever happens; answers the operation that ends the call. */
export function openOutputCall(
  page: Page,
  offer: unknown,
  account: string,
  setup: unknown,
  onReply: (reply: unknown) => void,
  onAudio: (audio: unknown) => void,
  onUnavailable?: () => void,
  onStopped?: (reason: string) => void,
  onDiagnostics?: (report: (stage: string) => void) => void,
): (metrics: unknown) => void {
  let closed = false;
  let answered = false;
  const answer = (reply: unknown) => {
    if (answered) return;
    answered = true;
    onReply(reply);
  };

  const openLine: OpenLine = page.openPort;
  const port = openLine('realtime-voice:output-call', { offer, account, setup });
  port.onMessage = (message: OutputCallMessage) => {
    if (closed) return;
    if ('reply' in message && !answered) answer(message.reply);
    else if ('audio' in message) onAudio(message.audio);
    else if (message.referenceUnavailable === true) onUnavailable?.();
    else if (typeof message.stopped === 'string') {
      answer({ error: '通话已关闭。' });
      onStopped?.(message.stopped);
    }
  };
  port.onClose = () => {
    if (closed) return;
    answer({ error: '建立通话前连接已关闭。' });
    onStopped?.('port-closed');
  };
  onDiagnostics?.((stage) => {
    if (!closed) port.post({ type: 'handoff', stage });
  });

  return (metrics) => {
    if (closed) return;
    closed = true;
    port.post({ type: 'finish', metrics });
    setTimeout(() => port.close(), FINISH_MS);
  };
}
