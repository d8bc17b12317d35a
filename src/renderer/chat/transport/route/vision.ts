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

/**
 * What the user changes at the model counts from the next message on. An engine elsewhere takes a journey to ask, so there a
 * text asks only after a change.
 */
async function synchronize(tab: Tab, client: DashboardSocket, imageAttached: boolean): Promise<void> {
  const { session, savedModels, options } = tab;
  const { id, pin } = session;
  if (!pin || id === null) throw new Error('session-vision-route-unavailable');
  const route = JSON.stringify(pin);
  const isSettled = session.vision?.pin === route && session.vision.savedModels === savedModels;
  if (isSettled && !imageAttached && options.connectionMode !== 'local') return;
  const { provider, model, baseUrl, apiMode } = pin;
  const takesImages: boolean | null = await window.ostrelAPI.getModelVisionCapability(
    provider,
    model,
    baseUrl,
    options.profile,
    apiMode,
  );
  const told = session.vision; // Nothing, if the line was lost meanwhile.
  if (told?.pin !== route || told.takesImages !== takesImages)
    await synchronizeSessionVision(client, id, pin, takesImages);
  session.vision = { pin: route, savedModels, takesImages };
}
