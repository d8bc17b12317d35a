/*
 * Lays out the cards about the application, its engine and the diagnostics, and picks the engine
 * card by the stored connection. It starts the loading of the about store, which the cards then
 * follow by themselves, and asks for the self-check and the update status once to share them.
 */
import { useEffect } from 'react';
import { useBackendUpdateStatus, useRenewedSelfCheck } from '../../engine/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { useSettings } from '../settings-data.ts';
import { DesktopCard } from './desktop-card.tsx';
import { DiagnosticsCard } from './diagnostics-card.tsx';
import { EngineAtAddressCard } from './engine-at-address-card.tsx';
import { EngineCard } from './engine-card.tsx';
import { SshEngineCard } from './ssh-engine-card.tsx';

export function AboutPane() {
  const { t } = useI18n();
  const { about, connection } = useSettings();
  const stored = useStore(connection, (state) => state.stored);
  const selfCheck = useRenewedSelfCheck(stored?.mode === 'local');
  const update = useBackendUpdateStatus();
  // Flips when an update begins and again when it ends, so the effect loads the facts both times,
  // provided that a connection is stored.
  const updating = update.backendUpdate?.state === 'running';
  // biome-ignore lint/correctness/useExhaustiveDependencies: after an update the engine is another one.
  useEffect(() => stored && about.load(stored), [about, stored, updating]);

  // Counts as local until the connection has been read; the other two cards need the stored
  // connection itself.
  const mode = stored?.mode ?? 'local';
  return (
    <>
      <p className="soft">{t('settings.supportAboutHint')}</p>
      <DesktopCard />
      {mode === 'local' && <EngineCard startup={selfCheck?.startup} update={update} />}
      {stored?.mode === 'ssh' && <SshEngineCard connection={stored} />}
      {stored?.mode === 'remote' && <EngineAtAddressCard connection={stored} />}
      <DiagnosticsCard connection={stored} selfCheck={selfCheck} />
    </>
  );
}
