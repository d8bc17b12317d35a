/*
 * Lists the work of a quit as steps that the cleanup runs from top to bottom. A step without
 * `awaited` is only begun and the next follows at once; one with it holds up the rest until it has
 * ended. Stopping the dashboards and abandoning a replacement appear twice: begun early, so that
 * they run beside the other steps, and called again near the end, where they are waited for.
 */
import type { Platform } from '../../platform/types.ts';
import { endGatewayRenewals } from '../engine-renewal/index.ts';
import { leaveGateways, stopHealthPolling } from '../gateway/index.ts';
import { closeDbConnection, settleHistory } from '../history/index.ts';
import { cancelLocalSpeechPreparation } from '../voice/index.ts';
import type { CleanupStep } from './quit-cleanup.ts';
import type { Subsystems } from './subsystems.ts';

/** What a quit does, in its order. An update replaces the program, so it comes last. */
export function quitSteps(platform: Platform, subsystems: Subsystems): CleanupStep[] {
  const { chatRuns, dashboards, drafts, installation, boxes, media, messaging, outbox, remote, updater, voice } =
    subsystems;

  /** Their end began some steps earlier; only here is it waited for. */
  async function dashboardsEnded(): Promise<void> {
    // An answer whose `clean` is false is no exception, so the cleanup's own catch would not
    // notice it; it has to be looked at here. Rejections are caught here as well and get their own
    // line in the log.
    try {
      const { clean } = await dashboards.stopAllDashboards();
      if (!clean) console.error('[dashboard-gateway] quit cleanup unverified');
    } catch (error) {
      console.error('[dashboard-gateway] quit cleanup failed', error);
    }
  }

  // The cleanup calls each `run` without its owner, so a method handed over like this must work
  // without `this`.
  return [
    { name: 'gateway-renewals', run: endGatewayRenewals },
    { name: 'outbox', run: outbox.close },
    { name: 'drafts', run: drafts.close },
    { name: 'speech-preparation', run: cancelLocalSpeechPreparation, awaited: true },
    { name: 'gpt-live', run: voice.finishLiveCallsOnQuit },
    { name: 'intranet-report', run: boxes.finish, awaited: true },
    { name: 'intranet', run: boxes.stop },
    { name: 'engine-replacement', run: installation.abandonReplacement },
    { name: 'weixin-sign-in', run: messaging.cancelSignIn },
    { name: 'health', run: stopHealthPolling },
    { name: 'chat-aborts', run: chatRuns.abortAll },
    { name: 'dashboards', run: dashboards.stopAllDashboards },
    { name: 'web-previews', run: platform.webViews.closeAll, awaited: true },
    { name: 'media', run: media.cleanupTempMediaFiles, awaited: true },
    { name: 'history', run: settleHistory, awaited: true },
    { name: 'ssh', run: remote.closeChats },
    { name: 'database', run: closeDbConnection },
    { name: 'dashboards-ended', run: dashboardsEnded, awaited: true },
    { name: 'engine-back', run: installation.abandonReplacement, awaited: true },
    { name: 'gateways', run: leaveGateways, awaited: true },
    { name: 'desktop-update', run: updater.installOnQuit, awaited: true },
  ];
}
