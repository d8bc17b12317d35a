import type { DashboardSocket } from '../../../../shared/dashboard/socket.ts';
import { t } from '../../../i18n/index.ts';
import { synchronizeSessionVision } from '../session/vision.ts';
import type { Tab } from '../tab.ts';

/**
 * Lets the session know whether its model takes images. A text can go out without that: the next prompt tries again.
 * For a prompt with an image it must be certain.
 */
export async function confirmVision(tab: Tab, client: DashboardSocket, imageAttached: boolean): Promise<void> {
  const { identity } = tab;
  try {
    await synchronize(tab, client);
  } catch (error) {
    if (identity !== tab.identity) throw new Error('org-context-changed');
    if (!imageAttached) return console.warn('[session.vision] 视觉能力同步失败，继续发送文字', error);
    await synchronize(tab, client).catch((cause) => {
      throw new Error(t('errors.imagesUnconfirmed'), { cause });
    });
  }
}

/** Asks at every message: what the user changes at the model counts from the next one on. */
async function synchronize({ session, options }: Tab, client: DashboardSocket): Promise<void> {
  const { id, pin } = session;
  if (!pin || id === null) throw new Error('session-vision-route-unavailable');
  const { provider, model, baseUrl, apiMode } = pin;
  const takesImages: boolean | null = await window.ostrelAPI.getModelVisionCapability(
    provider,
    model,
    baseUrl,
    options.profile,
    apiMode,
  );
  const told = JSON.stringify([pin, takesImages]);
  if (session.vision === told) return;
  await synchronizeSessionVision(client, id, pin, takesImages);
  session.vision = told;
}
