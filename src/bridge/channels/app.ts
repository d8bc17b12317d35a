import type { AttachmentPathKind } from '../../shared/chat/attachment.ts';
import type { GpuPreference, GpuStatus } from '../../shared/gpu.ts';
import { call } from '../channel.ts';

export interface DataRootStatus {
  active: boolean;
  kind: 'legacy' | 'guest' | 'account' | 'org';
  locked: boolean;
  recoveryRequired: boolean;
  recoveryReason?: string;
  /** Conversations of an account lie here, which this edition can't open: it has no sign-in. */
  hidesAccount?: true;
}

export type UpdateCheckResult =
  | { status: 'unavailable' | 'up-to-date' }
  | { status: 'available'; version: string }
  /** `reason` is there when trying again later won't help. */
  | { status: 'failed'; manualDownloadUrl: string | null; reason?: string };

export const appChannels = {
  'data-root-status': call<[], DataRootStatus>(),
  /** False: the run can't start now, because the identity or the engine is being changed. */
  'chat-activity-begin': call<[runId: string], boolean>(),
  'chat-activity-end': call<[runId: string]>(),
  /** Whether any answer is running. */
  'is-chat-at-work': call<[], boolean>(),
  /**
   * Whether an engine of this computer that chats use is at work, be it on what goes on after an answer: the profile's,
   * or any. Rejects when it doesn't say.
   */
  'is-server-at-work': call<[profile?: string], boolean>(),
  /** Whether any agent here is at work, also on a schedule or for a messenger. A gateway that only starts isn't. */
  'is-agent-at-work': call<[], boolean>(),
  'quit-app': call(),
  'get-gpu-status': call<[], GpuStatus>(),
  /** Counts from the next start on; "auto" also forgets a crash. */
  'set-gpu-preference': call<[preference: GpuPreference]>(),
  /** The same with "auto", and starts Quorvel again. */
  'reenable-gpu': call(),
  /** `html` is the same text for programs that know headings, lists and tables. */
  'copy-to-clipboard': call<[text: string, html?: string]>(),
  'request-microphone-access': call<[], boolean>(),
  'select-folder': call<[], string | null>(),
  'pick-export-dir': call<[], string | null>(),
  /** `kind` names such files in the dialog. */
  'pick-backup-archive': call<[kind: string], string | null>(),
  'inspect-attachment-path': call<[path: string], AttachmentPathKind>(),
  /** False: the user gave up. */
  'save-media-file': call<[source: string, name: string], boolean>(),
  /** The path of the copy. */
  'stage-attachment': call<[sessionId: string, name: string, base64: string], string>(),
  'clear-staged-attachments': call<[sessionId: string]>(),
  'get-locale': call<[], string>(),
  'set-locale': call<[locale: string], string>(),
  /** On the disk when this answers, which the page's own storage is only seconds later. Null: it was removed. */
  'keep-page-item': call<[key: string, value: string | null]>(),
  'kept-page-items': call<[], Record<string, string | null>>(),
  'open-external': call<[url: string]>(),
  'check-for-updates': call<[], UpdateCheckResult>(),
  /** For a page that came too late for the events: what the last check found. */
  'get-offered-update': call<[], { version: string; downloaded: boolean } | undefined>(),
  /** True once it is downloaded; a failure is told by `update-error` too. */
  'download-update': call<[], boolean>(),
  /** True when the quit has begun that ends with the installation. */
  'install-update': call<[], true | undefined>(),
  'get-app-version': call<[], string>(),
  'get-auto-upgrade-enabled': call<[], boolean>(),
  'set-auto-upgrade-enabled': call<[enabled: boolean], true>(),
};
