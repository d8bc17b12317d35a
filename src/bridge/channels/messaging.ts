import type {
  ApprovedContact,
  MessagingPlatformList,
  MessagingPlatformUpdate,
  MessagingTestResult,
  PairingRequest,
  RunnerReply,
  WeixinCredentials,
} from '../../shared/messaging/records.ts';
import { call } from '../channel.ts';

export const messagingChannels = {
  'get-messaging-platforms': call<[profile?: string], MessagingPlatformList>(),
  /**
   * These two restart a running local gateway, or start one for a messenger that is on, and don't wait for it. It goes on
   * until it is idle, but not where somebody may no longer give it orders: then the first saves nothing and rejects with
   * "gateway-at-work", unless the user has agreed that this work ends.
   */
  'update-messaging-platform': call<
    [id: string, update: MessagingPlatformUpdate, profile?: string, endsWork?: boolean],
    { ok: boolean; platform: string }
  >(),
  'set-platform-enabled': call<[id: string, enabled: boolean, profile?: string], true>(),
  'test-messaging-platform': call<[id: string, profile?: string], MessagingTestResult>(),
  /** The rest always runs on this machine. Without a home, the profile's is meant. */
  'weixin-qr-start': call<[ostrelHome?: string, profile?: string], RunnerReply<{ credentials: WeixinCredentials }>>(),
  'weixin-qr-cancel': call<[], { ok: true }>(),
  'pairing-list': call<[profile?: string], RunnerReply<{ pending: PairingRequest[] }>>(),
  'pairing-list-approved': call<[profile?: string], RunnerReply<{ approved: ApprovedContact[] }>>(),
  'pairing-approve': call<
    [platform: string, code: string, profile?: string],
    RunnerReply<{ approved: ApprovedContact }>
  >(),
  'pairing-revoke': call<[platform: string, userId: string, profile?: string], RunnerReply<{ revoked: boolean }>>(),
};
