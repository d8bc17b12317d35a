import type { DashboardConnection } from '../../../shared/dashboard/status.ts';
import { fieldsOf, textOf } from '../../../shared/record.ts';
import type { SpeechAudio, SpeechFailure } from '../../../shared/voice/local-speech.ts';

/** Beyond any reply that somebody would listen to; only a server that hangs reaches it. */
const TIMEOUT_MS = 300_000;

/** The way to the server that speaks for a profile, or why there is none. */
export type FindSpeaker = (profile?: string) => Promise<{
  connection?: Pick<DashboardConnection, 'baseUrl' | 'token' | 'profile'>;
  error?: string;
}>;

/** Linux has no voices of its own. An unpackaged run may say otherwise, with `QUORVEL_SPEECH_OUTPUT` 1 or 0. */
export function supportsSpeechOutput(platform: NodeJS.Platform, packaged: boolean, env = process.env): boolean {
  const told = packaged ? undefined : env.QUORVEL_SPEECH_OUTPUT;
  return told ? told === '1' : platform !== 'linux';
}

/** Has the profile's engine speak a text. */
export async function speakText(
  findSpeaker: FindSpeaker,
  text: string,
  profile?: string,
): Promise<SpeechAudio | SpeechFailure> {
  const words = text.trim();
  if (!words) return { error: 'empty' };
  const { connection, error } = await findSpeaker(profile);
  if (!connection?.baseUrl) return error ? { error: 'dashboard', detail: error } : { error: 'noDashboard' };

  const address = new URL(`${connection.baseUrl.replace(/\/+$/, '')}/api/audio/speak`);
  const speaker = connection.profile || profile;
  if (speaker) address.searchParams.set('profile', speaker);
  const response = await fetch(address, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', 'X-Ostrel-Session-Token': connection.token },
    body: JSON.stringify({ text: words }),
    redirect: 'error', // the token would follow
    signal: AbortSignal.timeout(TIMEOUT_MS),
  }).catch(() => undefined); // told as "failed"
  if (!response) return { error: 'failed' };
  if (!response.ok) {
    const said = await response.text().catch(() => ''); // the status alone says enough
    return { error: 'refused', status: response.status, detail: said.slice(0, 200) };
  }

  const { data_url, mime_type, provider } = fieldsOf(await response.json().catch(() => undefined)); // told as "invalid"
  // Any other address would make the page fetch what the engine chose.
  if (typeof data_url !== 'string' || !data_url.startsWith('data:')) return { error: 'invalid' };
  return {
    dataUrl: data_url,
    mimeType: textOf(mime_type) || 'audio/mpeg',
    ...(typeof provider === 'string' && { provider }),
  };
}
