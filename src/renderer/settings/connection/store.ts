import type { ConnectionMode, PublicConnectionConfig, RemoteChatTransport } from '../../../shared/engine/connection.ts';
import { joined, t } from '../../i18n/index.ts';
import { failed, type Outcome, type PaneScope } from '../outcome.tsx';
import { createPaneStore } from '../pane-store.ts';
import { type ConnectionForm, type FormErrors, formOf, readForm, type Target } from './form.ts';

interface ConnectionState {
  stored?: PublicConnectionConfig;
  /** Why nothing is stored here yet. */
  unread?: Outcome;
  form: ConnectionForm;
  errors: FormErrors;
  testing?: boolean;
  status?: Outcome;
  /** Whether the server answers on the transport that was just chosen. */
  probe?: 'checking' | 'answers' | 'silent';
}

/** Asked before a switch while an answer runs. */
type Agree = () => Promise<boolean>;

/** The connection as it is typed. Only "local" counts at once; all else is tested before it is stored. */
export function createConnectionStore({ tell }: PaneScope) {
  const api = window.ostrelAPI;
  const { change, ...store } = createPaneStore<ConnectionState>({ form: formOf(), errors: {} });
  const { get } = store;
  const say = (outcome: Outcome) => change({ status: tell(outcome) });

  function edit(changes: Partial<ConnectionForm>): void {
    change({ form: { ...get().form, ...changes }, errors: {}, status: undefined, probe: undefined });
  }

  /** A test for what waits: false once something else was typed or chosen, or all was cancelled. */
  function stillMeant(): () => boolean {
    const { form } = get();
    return () => get().form === form;
  }

  /** What was typed since `form` stays. */
  async function load(form = get().form): Promise<void> {
    try {
      const stored = await api.getConnectionConfig();
      change({ stored, form: get().form === form ? formOf(stored) : get().form, unread: undefined });
    } catch (failure) {
      change({ unread: failed(t('settingsPanes.notRead'), failure) });
    }
  }

  /** The engine that the form names; nothing when a field is wrong, which then says so. */
  function target(): Target | undefined {
    const { target, errors = {} } = readForm(get().form, get().stored);
    change({ errors, status: undefined });
    return target;
  }

  /** What is wrong with the engine: "bad" when it can't be used, "warn" when some of it works. */
  async function reach(to: Target): Promise<Outcome | undefined> {
    try {
      if (to.mode === 'remote') {
        const finding = await api.inspectRemoteConnection(to.url, to.key, to.transport);
        return finding ? { tone: finding.usable ? 'warn' : 'bad', text: finding.text } : undefined;
      }
      const { host, port, username, keyPath, remotePort } = to.ssh;
      const answers = await api.testSshConnection(host, port, username, keyPath, remotePort);
      return answers ? undefined : failed(t('settings.sshErrorConnection'));
    } catch (failure) {
      return failed(t(to.mode === 'remote' ? 'settings.remoteErrorFailed' : 'settings.sshErrorFailedSimple'), failure);
    }
  }

  async function handleTestConnection(): Promise<void> {
    const [to, isMeant] = [target(), stillMeant()];
    if (!to) return;
    change({ testing: true });
    const fault = await reach(to);
    change({ testing: false });
    const text = t(to.mode === 'remote' ? 'settingsPanes.remoteAccepts' : 'settings.sshSuccess');
    if (isMeant()) say(fault ?? { tone: 'ok', text });
  }

  async function handleChatTransportChange(scope: Target['mode'], transport: RemoteChatTransport): Promise<void> {
    edit({ transports: { ...get().form.transports, [scope]: transport } });
    const { form, stored } = get();
    const to = readForm(form, stored).target;
    // The test of an SSH engine is the same for every transport.
    if (to?.mode !== 'remote') return;
    change({ probe: 'checking' });
    const isMeant = stillMeant();
    const fault = await reach(to);
    if (isMeant()) change({ probe: fault?.tone === 'bad' ? 'silent' : 'answers', status: fault });
  }

  const maySwitch = async (agree: Agree) => !(await api.isChatAtWork()) || agree();

  async function handleSwitchToLocal(agree: Agree): Promise<void> {
    const { stored, form } = get();
    edit({ mode: 'local' });
    const isNewest = stillMeant();
    if (!stored || stored.mode === 'local') return;
    const goBack = () => isNewest() && edit({ mode: form.mode });
    try {
      const isAgreed = await maySwitch(agree);
      if (!isNewest()) return;
      if (!isAgreed) return void goBack();
      await api.setConnectionConfig('local', stored.remoteUrl);
      change({ stored: await api.getConnectionConfig() });
      say({ tone: 'ok', text: t('settings.switchedToLocal') });
    } catch (failure) {
      goBack();
      say(failed(t('settingsPanes.notSaved'), failure));
    }
  }

  async function handleSaveConnection(agree: Agree): Promise<void> {
    const [to, { form, stored }] = [target(), get()];
    if (!to || !stored) return;
    const isMeant = stillMeant();
    const fault = await reach(to);
    if (!isMeant()) return;
    if (fault?.tone === 'bad') return say({ ...fault, text: joined(t('settingsPanes.nothingStored'), fault.text) });
    try {
      if (!(await maySwitch(agree)) || !isMeant() || !(await write(to, stored, isMeant))) return;
    } catch (failure) {
      return say(failed(t('settingsPanes.notSaved'), failure));
    }
    await load(form);
    const tunnel = to.mode === 'ssh' ? await startTunnel() : undefined;
    say(tunnel ?? { tone: fault?.tone ?? 'ok', text: t('settingsPanes.connectionSaved'), detail: fault?.text });
  }

  /** The transport first: the new engine is never spoken to by the old one's. False when something else is meant by then. */
  async function write(to: Target, stored: PublicConnectionConfig, isMeant: () => boolean): Promise<boolean> {
    const before = formOf(stored).transports;
    const next = { ...before, [to.mode]: to.transport };
    if (before[to.mode] !== to.transport) await api.setConnectionChatTransports(next.remote, next.ssh);
    if (!isMeant()) return false;
    if (to.mode === 'remote') await api.setConnectionConfig('remote', to.url, to.key);
    else {
      const { host, port, username, keyPath, remotePort, localPort } = to.ssh;
      await api.setSshConfig(host, port, username, keyPath, remotePort, localPort);
    }
    return true;
  }

  function startTunnel(): Promise<Outcome | undefined> {
    const notStarted = (failure?: unknown) => failed(t('settingsPanes.tunnelFailed'), failure);
    return api.startSshTunnel().then((started) => (started ? undefined : notStarted()), notStarted);
  }

  return {
    ...store,
    load: () => load(),
    /** Keeps `stored` true until the returned function is called. What is being typed stays. */
    follow(): () => void {
      void load();
      return api.onConnectionConfigChanged((stored) => change({ stored: stored as PublicConnectionConfig }));
    },
    edit,
    chooseMode: (mode: ConnectionMode, agree: Agree) =>
      mode === 'local' ? handleSwitchToLocal(agree) : edit({ mode }),
    handleChatTransportChange,
    handleTestConnection,
    handleSaveConnection,
    handleCancelConnection: () => edit(formOf(get().stored)),
  };
}

/** Whether the saved connection leads to an engine on another machine. */
export const runsElsewhere = ({ stored }: { stored?: PublicConnectionConfig }): boolean =>
  stored !== undefined && stored.mode !== 'local';

/** The engine's machine as people know it, of a connection by address. */
export const hostOf = ({ remoteUrl }: PublicConnectionConfig): string => URL.parse(remoteUrl)?.host || remoteUrl;
