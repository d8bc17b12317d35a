import { vi } from 'vitest';

export const FLASH = { name: 'Flash', provider: 'deepseek', model: 'deepseek-v4-flash', supportsVision: false };
export const GLM = { name: 'GLM', provider: 'zai', model: 'glm-5', supportsVision: true };

/** Answers every request with these rows; `meanwhile` happens while the answer is under way. No rows: no network. */
export function serveCatalog(models?: unknown[], meanwhile?: () => void) {
  return vi.spyOn(globalThis, 'fetch').mockImplementation(async () => {
    await Promise.resolve();
    meanwhile?.();
    if (!models) throw new TypeError('fetch failed');
    return Response.json({ version: '7', models });
  });
}
