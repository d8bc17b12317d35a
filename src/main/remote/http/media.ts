import { fieldsOf } from '../../../shared/record.ts';
import type { RemoteRequestConfig } from './address.ts';
import { remoteRequestJson } from './request.ts';
import { trimmed } from './values.ts';

/** A file of the engine's machine as a data URL; null for whatever keeps it from coming. */
export async function remoteReadMediaAsDataUrl(config: RemoteRequestConfig, filePath: string): Promise<string | null> {
  if (!filePath.trim()) return null;
  try {
    const reply = await remoteRequestJson(config, `/api/media?path=${encodeURIComponent(filePath)}`, {
      timeoutMs: 30_000,
    });
    const dataUrl = trimmed(fieldsOf(reply).data_url);
    return /^data:[^,]*,/i.test(dataUrl) ? dataUrl : null;
  } catch {
    return null; // Answers name many files that nobody has.
  }
}
