import type { CronModelRoute } from '../../shared/engine/schedules.ts';

/** The profile's default model as a job is pinned to it; nothing while it has none. */
export async function currentRoute(profile: string): Promise<CronModelRoute | undefined> {
  const { provider, model, baseUrl, apiMode } = await window.ostrelAPI.getModelConfig(profile);
  if (!provider.trim() || !model.trim()) return undefined;
  return { provider, model, baseUrl: baseUrl ?? '', ...(typeof apiMode === 'string' && { apiMode }) };
}
