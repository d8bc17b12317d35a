import { DASHBOARD_LEVEL } from '../../../../shared/dashboard/protocol.ts';
import type { DashboardSocket } from '../../../../shared/dashboard/socket.ts';
import type { ModelRoute } from '../../../../shared/models/model-route.ts';

/** Tells the session whether its model takes images; null when nobody knows. Fails unless the engine says it back. */
export async function synchronizeSessionVision(
  client: DashboardSocket,
  sessionId: string,
  { provider, model, baseUrl, apiMode }: ModelRoute,
  supportsVision: boolean | null,
): Promise<void> {
  const reply = await client.request('session.vision', {
    session_id: sessionId,
    provider,
    model,
    base_url: baseUrl,
    supports_vision: supportsVision,
    ...(apiMode !== undefined && { api_mode: apiMode }),
  });
  const confirmed =
    (reply.desktop_contract ?? 0) >= DASHBOARD_LEVEL.vision &&
    reply.vision_policy === 'native_only' &&
    reply.supports_vision === supportsVision;
  if (!confirmed) throw new Error('session-vision-readback-mismatch');
}
