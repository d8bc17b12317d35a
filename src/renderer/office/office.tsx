/*
 * Draws the page that installs, starts, stops and shows the office service. A polled status drives
 * it: it chooses between the set-up and the installed view, and decides on the buttons, the frame
 * and the warnings. Start and stop run through `act`, which clears the old failure, does the work
 * and reads the status afresh. `doing` and `settingUp` overrule the status while an action is
 * under way or a set-up has yet to succeed.
 */
import { useState } from 'react';
import type { KavrinStatus } from '../../shared/office.ts';
import { whileBusy } from '../../shared/while-busy.ts';
import { joined, useI18n } from '../i18n/index.ts';
import { refusalOf } from '../refusal.ts';
import { Banner, Button, Disclosure, Empty, PageFrame } from '../ui/index.ts';
import { usePolling } from '../use-polling.ts';
import { OfficeAddresses, useOfficeAddresses } from './addresses.tsx';
import { describeFailure, failureOf } from './failure.ts';
import { OfficeSetup } from './setup.tsx';
import { SoftwareRenderingNotice } from './software-rendering.tsx';
import './office.css';

const POLL_MS = 3000;
/** The page's policy lets it frame no other plain HTTP. */
const LOOPBACK = /^http:\/\/(?:127\.0\.0\.1|localhost):/;

export function Office({ profile, visible }: { profile: string; visible: boolean }) {
  const { t } = useI18n();
  const api = window.ostrelAPI;
  const [status, setStatus] = useState<KavrinStatus>();
  const [log, setLog] = useState('');
  // While this is set, just the button of the running action is offered, and the frame and the
  // address form are gone.
  const [doing, setDoing] = useState<'start' | 'stop'>();
  const [failure, setFailure] = useState('');
  const [unread, setUnread] = useState('');
  /** A set-up that failed may leave enough behind to look installed; its log must stay in sight. */
  const [settingUp, setSettingUp] = useState(false);

  async function refresh() {
    // The log is asked for after the status has come, so an unreadable log still leaves the new
    // status on show. A failure clears neither: the last status and log stay until a later round
    // succeeds.
    try {
      setStatus(await api.kavrinStatus());
      setLog(await api.kavrinGetLogs());
      setUnread('');
    } catch (error) {
      setUnread(`${t('office.cannotLoadKavrin')}: ${refusalOf(error)}`);
    }
  }
  usePolling(refresh, POLL_MS, visible);
  // Held here rather than in the form, because `start` has to store pending edits too.
  const addresses = useOfficeAddresses(status, refresh);

  /** One of its two programs may have ended, or never come up: then it can be stopped, and started as well. */
  const runsPartly = status?.devServerRunning || status?.adapterRunning;
  // Needs both programs, where `runsPartly` is content with one: with a single one up, the
  // addresses can still be edited.
  const runsHere = status?.devServerRunning && status.adapterRunning;

  // Returns the text for the banner, empty when there is nothing to add. The addresses are stored
  // first, so that the programs come up with the new ones.
  async function start() {
    if (!(await addresses.save())) return ''; // the fields say why
    if (runsPartly && !(await api.kavrinStopAll())) return t('office.stopFailed'); // it may listen at an old address
    const failed = await failureOf(api.kavrinStartAll(profile));
    return failed ? `${t('office.startFailed')}: ${describeFailure(failed, t)}` : '';
  }

  // A rejected request counts as a failed stop, so this ends in a message and never rejects.
  const stop = async () => ((await api.kavrinStopAll().catch(() => false)) ? '' : t('office.stopFailed'));

  function act(action: 'start' | 'stop') {
    // Turns the plain busy flag into the name of the action, which the buttons and the empty view
    // need.
    const mark = (busy: boolean) => setDoing(busy ? action : undefined);
    return whileBusy(mark, async () => {
      setFailure('');
      setFailure(await { start, stop }[action]());
      // Belongs to the work itself, so the status is asked for anew whether the action succeeded
      // or returned a message.
      await refresh();
    });
  }

  const address = `${status?.remoteUrl ?? `http://127.0.0.1:${status?.port}`}/office`;
  const installed = status?.installed && !settingUp;
  const shown = status?.running && !doing;
  // With one program up and `running` false, both buttons appear; with nothing up, only start;
  // during an action, only that action. Start comes last in the list, which makes it the main
  // button whenever it is offered.
  const offered = (['stop', 'start'] as const).filter((it) =>
    doing ? it === doing : it === 'stop' ? runsPartly : !status?.running,
  );
  // A port in use is a problem only if neither of our own programs runs and the service is local.
  // Start then stays disabled until another port is typed.
  const taken = installed && status.portInUse && !status.remoteUrl && !runsPartly;
  const complaint = status?.error && describeFailure(status.error, t);
  // The first that applies is shown: an unreadable status, then the last action's failure, then
  // the taken port, then the error the status reports.
  const trouble = unread || failure || (taken ? t('office.portInUseWarning', { port: status.port }) : complaint);

  return (
    <PageFrame
      title={t('navigation.office')}
      description={t('office.subtitle')}
      loading={!status && !unread}
      banner={trouble && <Banner tone="bad">{trouble}</Banner>}
      actions={
        installed && (
          <>
            {shown && (
              <Button icon="open" onClick={() => api.openExternal(address)}>
                {t('office.openInBrowser')}
              </Button>
            )}
            {offered.map((action) => (
              <Button
                key={action === offered.at(-1) ? 'main' : 'other'} // one that becomes the other keeps the focus
                kind={action === 'start' ? 'primary' : undefined}
                busy={!!doing}
                disabled={action === 'start' && !doing && taken && !addresses.hasOtherPort}
                onClick={() => act(action)}
              >
                {t(action === 'start' ? 'common.start' : 'common.stop')}
              </Button>
            ))}
          </>
        )
      }
    >
      {status && !installed && (
        <OfficeSetup onBegin={() => setSettingUp(true)} onDone={() => refresh().then(() => setSettingUp(false))} />
      )}
      {installed && (
        <div className="stack">
          <SoftwareRenderingNotice />
          {status.remoteUrl && (
            <Banner>{joined(t('office.onSshHost'), !LOOPBACK.test(address) && t('office.onlyInBrowser'))}</Banner>
          )}
          {shown && LOOPBACK.test(address) && (
            <iframe
              className="office-frame"
              title={t('office.title')}
              src={address}
              sandbox="allow-scripts allow-same-origin allow-forms allow-pointer-lock"
            />
          )}
          {!shown && doing !== 'stop' && (
            <Empty
              icon="building"
              title={t(doing === 'start' ? 'office.startingKavrinService' : 'office.clickToStart')}
            />
          )}
          {!runsHere && !doing && <OfficeAddresses addresses={addresses} />}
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
