/*
 * Lets the user choose whether the engine runs here, at a remote address or over SSH, and edit,
 * test and save that connection. The connection store holds both the stored settings and the form
 * being edited; the pane and EngineFields read it and change it through its methods. A chosen mode
 * goes straight to the store, except when an arrow key only passes over "local"; the rest waits
 * for the save button. The network section follows what is stored, not what is being edited.
 */
import { useState } from 'react';
import type { ConnectionMode, PublicConnectionConfig } from '../../../shared/engine/connection.ts';
import { RemoteFields, SshFields } from '../../connection/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import {
  Button,
  Choice,
  Field,
  Form,
  isWalking,
  LoadFailure,
  Skeleton,
  SubmitButton,
  TryButton,
  useConfirm,
} from '../../ui/index.ts';
import { MarkedText } from '../marked-text.tsx';
import { OutcomeBanner } from '../outcome.tsx';
import { useSettings } from '../settings-data.ts';
import { maskOf } from './form.ts';
import { NetworkSection } from './network.tsx';
import { ServerKeyNotice } from './server-key.tsx';
import { runsElsewhere } from './store.ts';

const MODES = {
  local: { label: 'settings.modeLocal', hint: 'settings.modeLocalHint' },
  remote: { label: 'settings.modeRemote', hint: 'settings.modeRemoteHint' },
  ssh: { label: 'settings.modeSsh', hint: 'settings.modeSshHint' },
} as const;

/**
 * There is no entry for 'local', so a lookup needs the mode narrowed first, as the test button
 * does.
 */
const TEST_LABELS = {
  remote: { idle: 'settings.testConnection', testing: 'settings.testingConnection' },
  ssh: { idle: 'settings.testSsh', testing: 'settings.testingSsh' },
} as const;

const CHAT_TRANSPORT_OPTIONS = ['auto', 'dashboard', 'legacy'] as const;

/**
 * The tone becomes a class name. Without a probe the status element stays on the page empty, so
 * that a screen reader can announce the text when it comes.
 */
const PROBES = {
  checking: { tone: 'soft', text: 'settings.chatTransportChecking' },
  answers: { tone: 'ok', text: 'settingsPanes.transportAnswers' },
  silent: { tone: 'bad', text: 'settingsPanes.transportSilent' },
} as const;

export function ConnectionPane() {
  const { t } = useI18n();
  const { connection } = useSettings();
  const { stored, unread, form, status, testing } = useStore(connection);
  const [confirm, question] = useConfirm();
  /** "Local" was reached by an arrow key, perhaps on the way to what is beyond: it counts once it is saved. */
  const [isPassed, setPassed] = useState(
    () => runsElsewhere(connection.get()) && connection.get().form.mode === 'local',
  );
  // This return has to stay below the hooks, which React needs in the same order each time. Once
  // something is stored, a failed reading no longer takes the pane's place.
  if (!stored)
    return unread ? <LoadFailure onRetry={connection.load}>{unread.text}</LoadFailure> : <Skeleton rows={3} />;

  const { mode } = form;
  // Both ways of leaving the present engine, choosing a mode and saving the form, are handed this
  // same question.
  const agree = () =>
    confirm({
      title: t('settingsPanes.switchQuestion.title'),
      text: t('settingsPanes.switchQuestion.text'),
      confirmLabel: t('settingsPanes.switchQuestion.confirm'),
      unasked: t('settingsPanes.switchQuestion.unasked'),
    });
  // With a remote engine stored, an arrow key onto "local" changes only the form, and the save
  // button stays so that the choice can be confirmed. A click, or any step onto 'remote' or 'ssh',
  // goes to chooseMode and clears the passed mark. Where "local" is already stored there is
  // nothing to hold back.
  function choose(next: ConnectionMode) {
    const passes = next === 'local' && stored?.mode !== 'local' && isWalking();
    setPassed(passes);
    if (passes) connection.edit({ mode: next });
    else void connection.chooseMode(next, agree);
  }
  // In local mode the form is shown only after a passing step, so saving there makes the choice
  // that was held back.
  const save = () => (mode === 'local' ? connection.chooseMode(mode, agree) : connection.handleSaveConnection(agree));
  // The network section gets one fixed name for both local and remote, so going between these two
  // doesn't read the settings again. An SSH engine is named by its revision, and a new revision
  // does.
  return (
    <>
      <Field group label={t('settings.connectionMode')} help={t(MODES[mode].hint)}>
        <Choice
          value={mode}
          onChange={choose}
          options={(['local', 'remote', 'ssh'] as const).map((value) => ({ value, label: t(MODES[value].label) }))}
        />
      </Field>
      {mode === stored.mode && <ServerKeyNotice stored={stored} />}
      {mode === 'local' && !isPassed ? (
        <OutcomeBanner outcome={status} />
      ) : (
        <Form onSubmit={save}>
          {mode !== 'local' && <EngineFields mode={mode} stored={stored} />}
          <div className="ends">
            {mode !== 'local' && (
              <TryButton busy={testing} onTry={connection.handleTestConnection}>
                {t(TEST_LABELS[mode][testing ? 'testing' : 'idle'])}
              </TryButton>
            )}
            <span className="fill" />
            <Button kind="quiet" onClick={connection.handleCancelConnection}>
              {t('common.cancel')}
            </Button>
            <SubmitButton>{t('settings.save')}</SubmitButton>
          </div>
          <OutcomeBanner outcome={status} />
        </Form>
      )}
      {mode === 'remote' && stored.mode === 'remote' && (
        <div className="note soft">
          <strong>{t('settings.serverConfigTitle')}</strong>
          <p>
            <MarkedText of="settings.serverConfigHint" />
          </p>
        </div>
      )}
      <NetworkSection engine={stored.mode === 'ssh' ? stored.identityRevision : 'this machine'} />
      {question}
    </>
  );
}

function EngineFields({ mode, stored }: { mode: 'remote' | 'ssh'; stored: PublicConnectionConfig }) {
  const { t } = useI18n();
  const { connection } = useSettings();
  const { form, errors, probe } = useStore(connection);
  // Until the user types a key, dots stand for the stored one: 10 for a key of 10 characters, 32
  // for one of 40, none once the address is another. A typed empty key stays empty. In onChange an
  // unchanged key means that the address was edited, and only that is passed on, so the dots don't
  // end up in the form as a key.
  const shownKey = form.key ?? maskOf(form, stored);
  return (
    <>
      {mode === 'remote' ? (
        <RemoteFields
          value={{ url: form.url, key: shownKey }}
          error={errors.url && t(errors.url)}
          onChange={({ url, key }) => connection.edit(key === shownKey ? { url } : { key })}
        />
      ) : (
        <SshFields value={form.ssh} errors={errors} onChange={(ssh) => connection.edit({ ssh })} />
      )}
      <Field group label={t('settings.chatTransportLabel')} help={t(`settings.${mode}ChatTransportHint`)}>
        <div className="ends">
          <Choice
            value={form.transports[mode]}
            onChange={(next) => connection.handleChatTransportChange(mode, next)}
            options={CHAT_TRANSPORT_OPTIONS.map((value) => ({
              value,
              label: t(`settings.chatTransportOptions.${value}`),
            }))}
          />
          <span role="status" className={`note ${probe ? PROBES[probe].tone : ''}`}>
            {probe && t(PROBES[probe].text)}
          </span>
        </div>
      </Field>
    </>
  );
}
