/** Where the engine is: its settings, and the fields that lead to one on another machine. */
export { RemoteFields } from './remote-fields.tsx';
export { readConnectionConfig } from './settings.ts';
export { SshFields } from './ssh-fields.tsx';
export { EMPTY_SSH_FORM, readSshForm, type SshErrors, type SshForm, sshFormOf } from './ssh-form.ts';
