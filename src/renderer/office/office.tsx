import { useState } from 'react';
import type { KavrinStatus } from '../../shared/office.ts';
import { useI18n } from '../i18n/index.ts';
import { refusalOf } from '../refusal.ts';
import { Banner, Button, Disclosure, Empty, PageFrame } from '../ui/index.ts';
import { usePolling } from '../use-polling.ts';
import { OfficeAddresses } from './addresses.tsx';
import { OfficeSetup } from './setup.tsx';
import './office.css';

const POLL_MS = 3000;

export function Office({ profile, visible }: { profile: string; visible: boolean }) {
  const { t } = useI18n();
  const api = window.ostrelAPI;
  const [status, setStatus] = useState<KavrinStatus>();
  const [log, setLog] = useState('');
  const [doing, setDoing] = useState<'start' | 'stop'>();
  const [failure, setFailure] = useState('');

  async function refresh() {
    try {
      setStatus(await api.kavrinStatus());
      setLog(await api.kavrinGetLogs());
    } catch (error) {
      setFailure(`${t('office.cannotLoadKavrin')}: ${refusalOf(error)}`);
    }
  }
  usePolling(refresh, POLL_MS, visible);

  async function start() {
    const result = await api.kavrinStartAll(profile).catch((error) => ({ success: false, error: refusalOf(error) }));
    return result.success ? '' : `${t('office.startFailed')}: ${result.error}`;
  }

  const stop = async () => ((await api.kavrinStopAll().catch(() => false)) ? '' : t('office.stopFailed'));

  async function act(action: 'start' | 'stop') {
    setDoing(action);
    setFailure('');
    setFailure(await { start, stop }[action]());
    await refresh();
    setDoing(undefined);
  }

  const address = `http://127.0.0.1:${status?.port}/office`;
  const shown = status?.running && !doing;
  const action = doing ?? (status?.devServerRunning || status?.adapterRunning ? 'stop' : 'start');
  const taken = status?.installed && status.portInUse;
  const trouble = failure || (taken ? t('office.portInUseWarning', { port: status.port }) : status?.error);

  return (
    <PageFrame
      title={t('navigation.office')}
      description={t('office.subtitle')}
      loading={!status && !failure}
      banner={trouble && <Banner tone="bad">{trouble}</Banner>}
      actions={
        status?.installed && (
          <>
            {shown && (
              <Button icon="open" onClick={() => api.openExternal(address)}>
                {t('office.openInBrowser')}
              </Button>
            )}
            <Button
              kind={action === 'start' ? 'primary' : undefined}
              busy={!!doing}
              disabled={action === 'start' && !doing && taken}
              onClick={() => act(action)}
            >
              {t(action === 'start' ? 'common.start' : 'common.stop')}
            </Button>
          </>
        )
      }
    >
      {status && !status.installed && <OfficeSetup onDone={refresh} />}
      {status?.installed && (
        <div className="stack">
          {shown ? (
            <iframe
              className="office-frame"
              title={t('office.title')}
              src={address}
              sandbox="allow-scripts allow-same-origin allow-forms allow-pointer-lock"
            />
          ) : (
            <Empty
              icon="building"
              title={t(doing === 'start' ? 'office.startingKavrinService' : 'office.clickToStart')}
            />
          )}
          {action === 'start' && !doing && <OfficeAddresses status={status} onSaved={refresh} />}
          <Disclosure summary={t('office.processLogs')}>
            <pre className="office-log" dir="auto">
              {log || t('office.noLogs')}
            </pre>
          </Disclosure>
        </div>
      )}
    </PageFrame>
  );
}
