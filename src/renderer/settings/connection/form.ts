import type {
  ConnectionMode,
  PublicConnectionConfig,
  RemoteChatTransport,
  SshSettings,
} from '../../../shared/engine/connection.ts';
import { isSameEngineAddress, normaliseRemoteUrl } from '../../../shared/engine/remote-url.ts';
import { EMPTY_SSH_FORM, readSshForm, type SshErrors, type SshForm, sshFormOf } from '../../connection/index.ts';
import { plainAddress } from '../../plain-signs.ts';

export interface ConnectionForm {
  mode: ConnectionMode;
  url: string;
  /** Absent until the user types there: the stored key stays. */
  key: string | undefined;
  ssh: SshForm;
  transports: Record<'remote' | 'ssh', RemoteChatTransport>;
}

/** Keys of the catalog, by the field that is wrong. */
export type FormErrors = SshErrors & { url?: string };

/** An engine on another machine. */
export type Target = { transport: RemoteChatTransport } & (
  | { mode: 'remote'; url: string; key?: string }
  | { mode: 'ssh'; ssh: SshSettings }
);

const LONGEST_MASK = 32;

export function formOf(stored?: PublicConnectionConfig): ConnectionForm {
  return {
    mode: stored?.mode ?? 'local',
    url: stored?.remoteUrl ?? '',
    key: undefined,
    ssh: stored ? sshFormOf(stored.ssh) : EMPTY_SSH_FORM,
    transports: { remote: stored?.remoteChatTransport ?? 'auto', ssh: stored?.sshChatTransport ?? 'auto' },
  };
}

/** The dots for the stored key. It goes to no other address than its own, so another address shows none. */
export function maskOf({ url }: ConnectionForm, stored: PublicConnectionConfig): string {
  return isSameEngineAddress(url, stored.remoteUrl) ? '•'.repeat(Math.min(stored.apiKeyLength, LONGEST_MASK)) : '';
}

/** The engine that the form names, or what is wrong with it; neither for the local one. */
export function readForm(
  form: ConnectionForm,
  stored?: PublicConnectionConfig,
): { target?: Target; errors?: FormErrors } {
  const { mode, transports } = form;
  if (mode === 'local') return {};
  if (mode === 'ssh') {
    const { settings, errors } = readSshForm(form.ssh, stored?.ssh.localPort);
    return settings ? { target: { mode, ssh: settings, transport: transports.ssh } } : { errors };
  }
  const url = plainAddress(form.url);
  if (!normaliseRemoteUrl(url))
    return { errors: { url: url ? 'settingsPanes.badUrl' : 'settings.remoteErrorRequiredSimple' } };
  // What is tested is what will be stored: where no dots stand, that is no key.
  const key = form.key?.trim() ?? (stored && maskOf(form, stored) ? undefined : '');
  return { target: { mode, url, key, transport: transports.remote } };
}
