import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** "1": the voice test bench inside of the application. "preview": the bench in place of it. Never when packaged. */
export function realtimeVoiceDevMode(packaged: boolean, env = process.env): '1' | 'preview' | undefined {
  const mode = packaged ? undefined : env.QUORVEL_GPT_REALTIME_DEV;
  return mode === '1' || mode === 'preview' ? mode : undefined;
}

export const PREVIEW_WINDOW = { title: 'Quorvel · GPT 实时语音 Dev', width: 950, height: 670 };

/** The preview touches nothing of the user's. */
export const previewUserData = () => mkdtempSync(join(tmpdir(), 'quorvel-realtime-dev-'));
