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
    await synchronize(tab, client, imageAttached);
  } catch (error) {
    if (identity !== tab.identity) throw new Error('org-context-changed');
    if (!imageAttached) return console.warn('[session.vision] 视觉能力同步失败，继续发送文字', error);
    await synchronize(tab, client, true).catch((cause) => {
      throw new Error(t('errors.imagesUnconfirmed'), { cause });
    });
  }
}

async function synchronize(tab: Tab, client: DashboardSocket, imageAttached: boolean): Promise<void> {
  const { session, options } = tab;
  const { id, pin } = session;
  if (!pin || id === null) throw new Error('session-vision-route-unavailable');
  const choice = JSON.stringify([pin, options.supportsVision]);
  // Only for an image is it worth asking at every message.
  if (session.vision?.choice === choice && !imageAttached) return;
  const { provider, model, baseUrl, apiMode } = pin;
  const takesImages: boolean | null = await window.ostrelAPI.getModelVisionCapability(
    provider,
    model,
    baseUrl,
    options.profile,
    apiMode,
  );
  const told = JSON.stringify([pin, takesImages]);
  if (session.vision?.told !== told) await synchronizeSessionVision(client, id, pin, takesImages);
  session.vision = { told, choice };
}
