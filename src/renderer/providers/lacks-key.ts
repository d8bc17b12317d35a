import type { ModelRoute } from '../../shared/models/model-route.ts';

/** Whether chats refuse the route, or the profile's default, for want of a key. A check that can't run stops nobody. */
export async function lacksKey(profile: string, route?: ModelRoute): Promise<boolean> {
  const readiness = await window.ostrelAPI.validateChatReadiness(profile, route).catch(() => undefined);
  return readiness?.ok === false && readiness.code === 'MISSING_API_KEY';
}
