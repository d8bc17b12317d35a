/*
 * Shows the switch for IPv4 and the proxy address, and leaves reading, checking and writing to the
 * network store. The switch is saved at once; the proxy text goes to the store with each change
 * and is saved on Enter, on leaving the field or when the section goes away. Both stay disabled
 * until their values are read.
 */
import { useEffect } from 'react';
import { joined, useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Field, Input, LoadFailure, Switch } from '../../ui/index.ts';
import type { Outcome } from '../outcome.tsx';
import { useSettings } from '../settings-data.ts';

const words = (fault?: Outcome) => fault && joined(fault.text, fault.detail);

/** `engine` changes with the machine whose `config.yaml` is meant. */
export function NetworkSection({ engine }: { engine: string }) {
  const { t } = useI18n();
  const { network } = useSettings();
  const { forceIpv4, httpProxy, unread, faults, saved } = useStore(network);
  // The store skips an engine that it has already read, so coming back to the pane costs no new
  // reading.
  useEffect(() => void network.load(engine), [network, engine]);
  // Escape closes the settings without leaving the field.
  useEffect(() => () => void (network.get().faults.httpProxy || network.saveHttpProxy()), [network]);

  return (
    <>
      <div className="ends">
        <h4 className="fill">{t('settings.networkSection')}</h4>
        <span className="note ok" role="status">
          {saved}
        </span>
      </div>
      {unread && <LoadFailure onRetry={() => network.load(engine)}>{words(unread)}</LoadFailure>}
      <div className="list">
        <Field
          across
          label={t('settings.forceIpv4')}
          help={t('settings.forceIpv4Hint')}
          error={words(faults.forceIpv4)}
        >
          <Switch checked={forceIpv4 ?? false} disabled={forceIpv4 === undefined} onChange={network.setForceIpv4} />
        </Field>
        <Field label={t('settings.httpProxy')} help={t('settings.httpProxyHint')} error={words(faults.httpProxy)}>
          <Input
            className="code"
            spellCheck={false}
            placeholder={t('settings.proxyPlaceholder')}
            disabled={httpProxy === undefined}
            value={httpProxy ?? ''}
            onChange={({ target }) => network.typeProxy(target.value)}
            onBlur={network.saveHttpProxy}
            onKeyDown={({ key, nativeEvent }) => key === 'Enter' && !nativeEvent.isComposing && network.saveHttpProxy()}
          />
        </Field>
      </div>
    </>
  );
}
