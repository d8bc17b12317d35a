import type { engineFilesChannels } from '../../bridge/channels/engine-files.ts';
import type { messagingChannels } from '../../bridge/channels/messaging.ts';
import type { Handlers, SendEvent, Served } from '../../bridge/index.ts';
import type {
  ApprovedContact,
  MessagingPlatformList,
  MessagingPlatformUpdate,
  MessagingTestResult,
  PairingRequest,
  RunnerReply,
} from '../../shared/messaging/records.ts';
import { listOf } from '../../shared/record.ts';
import { httpTarget, remoteRequestJson } from '../remote/index.ts';
import { listLocalPlatforms, updateLocalPlatform } from './local.ts';
import { runPairing } from './pairing.ts';
import { testDesktopMessagingPlatform } from './platform-list.ts';
import { runnersIn } from './runner.ts';
import { listSshPlatforms, updateSshPlatform } from './ssh.ts';
import { startWeixinQrLogin, type WeixinQrSession } from './weixin-qr.ts';

interface MessagingDeps {
  resources: string;
  send: SendEvent;
  /** Holds while the data root stays the same. */
  captureLease(): () => boolean;
}

const PLATFORMS = '/api/messaging/platforms';
const pathOf = (id: string) => `${PLATFORMS}/${encodeURIComponent(id)}`;

function replyOf<Done, Fields>(work: Promise<Done>, pick: (done: Done) => Fields): Promise<RunnerReply<Fields>> {
  return work.then(
    (done) => ({ ok: true as const, ...pick(done) }),
    (error: Error) => ({ ok: false as const, error: error.message }),
  );
}

const updateRemote = (id: string, body: MessagingPlatformUpdate, profile?: string) =>
  remoteRequestJson(httpTarget(profile), pathOf(id), { method: 'PUT', body }) as Promise<{
    ok: boolean;
    platform: string;
  }>;

/** Where the application itself reads and writes the engine's files. */
function inFiles(
  list: typeof listSshPlatforms,
  change: (...update: Parameters<typeof updateLocalPlatform>) => Promise<void>,
) {
  return {
    'get-messaging-platforms': list,
    'update-messaging-platform': (id, update, profile, endsWork) =>
      change(id, update, profile, endsWork).then(() => ({ ok: true, platform: id })),
    'set-platform-enabled': (id, enabled, profile) => change(id, { enabled }, profile, true).then(() => true as const),
    'test-messaging-platform': async (id, profile) => testDesktopMessagingPlatform(id, await list(profile)),
  } satisfies Handlers<typeof messagingChannels>;
}

export function createMessaging({ resources, send, captureLease }: MessagingDeps) {
  const startRunner = runnersIn(resources);
  const pairing = (words: string[], profile?: string) => runPairing(startRunner, words, profile);
  let activeWeixinQr: WeixinQrSession | undefined;

  function cancelSignIn(): void {
    activeWeixinQr?.cancel();
    activeWeixinQr = undefined;
  }

  const handlers = {
    everywhere: {
      'weixin-qr-start'(home, profile) {
        const current = captureLease();
        cancelSignIn();
        // A runner that was told to end may still have a line on its way, which isn't the next dialog's.
        const session: WeixinQrSession = startWeixinQrLogin(
          startRunner,
          home || undefined,
          (event) => current() && activeWeixinQr === session && send('weixin-qr-status', event),
          profile,
        );
        activeWeixinQr = session;
        return replyOf(session.promise, (credentials) => ({ credentials })).finally(() => {
          if (activeWeixinQr === session) activeWeixinQr = undefined;
        });
      },
      'weixin-qr-cancel'() {
        cancelSignIn();
        return { ok: true };
      },
      'pairing-list': (profile) =>
        replyOf(pairing(['list'], profile), (it) => ({ pending: listOf(it.pending) as PairingRequest[] })),
      'pairing-list-approved': (profile) =>
        replyOf(pairing(['list-approved'], profile), (it) => ({ approved: listOf(it.approved) as ApprovedContact[] })),
      'pairing-approve': (platform, code, profile) =>
        replyOf(pairing(['approve', platform, code], profile), (it) => ({ approved: it.approved as ApprovedContact })),
      'pairing-revoke': (platform, userId, profile) =>
        replyOf(pairing(['revoke', platform, userId], profile), (it) => ({ revoked: Boolean(it.revoked) })),
    },
    local: inFiles(listLocalPlatforms, updateLocalPlatform),
    ssh: {
      ...inFiles(listSshPlatforms, updateSshPlatform),
      'get-platform-enabled': async (profile) =>
        Object.fromEntries((await listSshPlatforms(profile)).platforms.map(({ id, enabled }) => [id, enabled])),
    },
    http: {
      'get-messaging-platforms': async (profile) => ({
        ...((await remoteRequestJson(httpTarget(profile), PLATFORMS)) as MessagingPlatformList),
        editable: true,
        source: 'remote-api' as const,
      }),
      'update-messaging-platform': updateRemote,
      'set-platform-enabled': (id, enabled, profile) =>
        updateRemote(id, { enabled }, profile).then(() => true as const),
      'test-messaging-platform': (id, profile) =>
        remoteRequestJson(httpTarget(profile), `${pathOf(id)}/test`, {
          method: 'POST',
        }) as Promise<MessagingTestResult>,
    },
  } satisfies Served<typeof messagingChannels & typeof engineFilesChannels>;
  return { handlers, cancelSignIn };
}
