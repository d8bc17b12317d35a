/** The fields that lead to an engine on another machine, for the Welcome screen and the settings. */
export { RemoteFields } from './remote-fields.tsx';
export { SshFields } from './ssh-fields.tsx';
export { EMPTY_SSH_FORM, readSshForm, type SshErrors, type SshForm, sshFormOf } from './ssh-form.ts';
