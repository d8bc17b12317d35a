import type { Page } from '../../platform/page/types.ts';
import type { LiveOfferReply, OutputCallMessage } from '../../shared/voice/live.ts';
import type { OpenLine, Send } from '../channels/sends.ts';
import type { VoiceApi, VoiceDevApi } from '../voice.ts';

/** Time for the last frames of a finished call to leave before its port closes. */
const FINISH_MS = 5500;

const asking =
  (page: Page, channel: string) =>
  <Result>(...values: unknown[]) =>
    page.call(channel, ...values) as Promise<Result>;

export function createVoiceApi(page: Page): VoiceApi {
  const send: Send = page.send;
  const audioGuard: VoiceApi['audioGuard'] = {
    begin: asking(page, 'live-guard:begin'),
    review: asking(page, 'live-guard:review'),
    end: (token) => send('live-guard:end', token),
  };
  return {
    status: asking(page, 'realtime-voice:status'),
    requestMicrophone: asking(page, 'realtime-voice:microphone'),
    openOutputCall: (...call) => openOutputCall(page, ...call),
    ...(page.args['quorvel-live-amendments'] ? { audioGuard } : {}),
  };
}

export function createVoiceDevApi(page: Page): VoiceDevApi {
  return {
    status: asking(page, 'realtime-voice-dev:status'),
    requestMicrophone: asking(page, 'realtime-voice-dev:microphone'),
    exchange: asking(page, 'realtime-voice-dev:exchange'),
    samples: asking(page, 'realtime-voice-dev:samples'),
  };
}

export function openOutputCall(
  page: Page,
  ...[offer, account, setup, onReply, onAudio, onUnavailable, onStopped, onDiagnostics]: Parameters<
    VoiceApi['openOutputCall']
  >
): ReturnType<VoiceApi['openOutputCall']> {
  let closed = false;
  let answered = false;
  const answer = (reply: LiveOfferReply) => {
    if (answered) return;
    answered = true;
    onReply(reply);
  };

  const openLine: OpenLine = page.openPort;
  const port = openLine('realtime-voice:output-call', { offer, account, setup });
  port.onMessage = (message: OutputCallMessage) => {
    if (closed) return;
    if ('reply' in message) answer(message.reply);
    else if ('audio' in message) onAudio(message.audio);
    else if ('referenceUnavailable' in message) onUnavailable?.();
    else {
      answer({ error: 'closed' });
      onStopped?.(message.stopped);
    }
  };
  port.onClose = () => {
    if (closed) return;
    answer({ error: 'closedEarly' });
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
