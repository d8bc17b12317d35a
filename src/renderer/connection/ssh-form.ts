import type { SshSettings } from '../../shared/engine/connection.ts';
import { plainAddress } from '../plain-signs.ts';

/** As typed. */
export type SshForm = Record<'host' | 'port' | 'username' | 'keyPath' | 'remotePort', string>;
/** Keys of the catalog, by the field that is wrong. */
export type SshErrors = Partial<SshForm>;

const USUAL = { port: 22, remotePort: 8642, localPort: 18642 };

export const EMPTY_SSH_FORM: SshForm = { host: '', port: '', username: '', keyPath: '', remotePort: '' };

export function sshFormOf({ host, port, username, keyPath, remotePort }: SshSettings): SshForm {
  return { host, username, keyPath, port: String(port), remotePort: String(remotePort) };
}

/** The settings that the form names, or what is wrong with it. A port that is left empty is the usual one. */
export function readSshForm(
  form: SshForm,
  localPort = USUAL.localPort,
): { settings: SshSettings; errors?: never } | { settings?: never; errors: SshErrors } {
  const errors: SshErrors = {};
  function required(name: 'host' | 'username'): string {
    const typed = plainAddress(form[name]);
    if (!typed) errors[name] = 'settings.sshErrorRequiredSimple';
    return typed;
  }
  function port(name: 'port' | 'remotePort'): number {
    const typed = plainAddress(form[name]) || String(USUAL[name]);
    if (!/^\d+$/.test(typed) || Number(typed) < 1 || Number(typed) > 65535) errors[name] = 'settingsPanes.badPort';
    return Number(typed);
  }
  const settings = {
    host: required('host'),
    port: port('port'),
    username: required('username'),
    keyPath: form.keyPath.trim(),
    remotePort: port('remotePort'),
    localPort,
  };
  return Object.keys(errors).length > 0 ? { errors } : { settings };
}
