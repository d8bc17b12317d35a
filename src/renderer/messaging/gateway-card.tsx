/*
 * Shows the state of the messaging gateway and its API server key, with buttons to start, stop and
 * restart the one and to generate the other. The state comes in as props; the card itself holds
 * just the running action, its error and the open question. Each button goes through `perform`,
 * which asks first where answers could be cut off, then runs the action, shows its error and has
 * the parent reload.
 */
import { useEffect, useState } from 'react';
import type { GatewayStartResult } from '../../shared/engine/gateway.ts';
import { whileBusy } from '../../shared/while-busy.ts';
import { joined, useI18n } from '../i18n/index.ts';
import { Badge, Banner, Button, ChangeGuard, useConfirm } from '../ui/index.ts';
import { downText, startGateway } from './start-gateway.ts';
import { failureText } from './words.ts';

interface GatewayCardProps {
  profile: string;
  /** Absent while they aren't known. */
  running?: boolean;
  port?: number;
  /** It counts as running, but doesn't serve yet, or not again. */
  isStarting?: boolean;
  isSavedForLater?: boolean;
  /** Why it is down, though it is to run. */
  failure?: GatewayStartResult;
  /**
   * Undefined while it isn't known: then neither the badge nor the warning about a missing key
   * appears.
   */
  hasKey?: boolean;
  /** One on an SSH host is restarted only when the user asks. */
  isLocal: boolean;
  reload(): Promise<void>;
}

export function GatewayCard(props: GatewayCardProps) {
  const { profile, running, port, isStarting, isSavedForLater, failure, hasKey, isLocal, reload } = props;
  const { t } = useI18n();
  const api = window.ostrelAPI;
  const [busy, setBusy] = useState<string>();
  const [error, setError] = useState('');
  const [confirm, question] = useConfirm();
  // Also false while `running` isn't known yet.
  const serves = running && !isStarting;
  // Runs when `serves` changes, not at each render, so the error of a failed stop stays while the
  // gateway simply goes on serving.
  useEffect(() => {
    if (serves) setError(''); // it has come back by itself
  }, [serves]);

  /** Each answers what went wrong, or nothing. */
  const actions = {
    start: () => startGateway(profile, t),
    stop: async () => ((await api.stopGateway(profile)) ? '' : t('gateway.stopFailed')),
    restart: async () => ((await api.restartGateway(profile)) ? '' : t('gateway.restartFailed')),
    // The answer to the request is dropped, and a failure arrives as a rejection, which `perform`
    // turns into text.
    generate: () => api.generateApiServerKey(profile).then(() => ''),
  };

  /** Over SSH the gateway carries the chats, too. */
  const mayEndAnswers = async (name: keyof typeof actions, label: string) =>
    isLocal ||
    name === 'start' ||
    !(await api.isChatAtWork()) ||
    confirm({
      title: t(`gateway.endsAnswer.${name}`),
      text: t('gateway.endsAnswer.text'),
      confirmLabel: t(label),
      danger: true,
    });

  // The question comes before the busy mark, so cancelling leaves the card as it was, with an
  // earlier error still in place.
  async function perform(name: keyof typeof actions, label: string) {
    if (!(await mayEndAnswers(name, label))) return;
    // `whileBusy` deals in yes and no; the card needs the name of the action to know which button
    // is at work.
    const mark = (now: boolean) => setBusy(now ? name : undefined);
    await whileBusy(mark, async () => {
      setError('');
      setError(await actions[name]().catch((failure) => failureText(failure, t)));
      // Reloads after a failure too, since the gateway's state may have changed all the same. The
      // busy mark stays until the fresh state is there.
      await reload();
    });
  }

  // While one action runs the other buttons are disabled. With `running` unknown they all are,
  // including the one for the key, though that one doesn't depend on it.
  const button = (name: keyof typeof actions, label: string) => (
    <Button
      size="small"
      busy={busy === name}
      disabled={running === undefined || (busy !== undefined && busy !== name)}
      onClick={() => perform(name, label)}
    >
      {t(label)}
    </Button>
  );

  // The badge takes the first that applies: an action under way, starting, running, stopped. A
  // gateway that is both running and starting thus reads as starting, without the ok tone. The
  // restart button also stays during its own action when a refresh reports the gateway as down for
  // a moment; otherwise it would vanish while busy.
  return (
    <>
      {error && <Banner tone="bad">{error}</Banner>}
      <div className="list messaging-list">
        <div className="row still">
          <span className="fill">
            {t('gateway.messagingGateway')}{' '}
            {running !== undefined && (
              <Badge tone={serves && !busy ? 'ok' : undefined}>
                {t(`gateway.${busy ? 'working' : isStarting ? 'starting' : running ? 'running' : 'stopped'}`)}
              </Badge>
            )}{' '}
            {port && !busy && <small className="soft">{t('gateway.port', { port })}</small>}
            <span className="note soft">{t(isLocal ? 'gateway.configHint' : 'remote.ssh.gatewayHint')}</span>
            <span className="note soft">{joined(t('gateway.goesOn'), isLocal && t('gateway.waitsForOpening'))}</span>
            {failure && !busy && !error && <span className="note warn">{downText(failure, t)}</span>}
            {isSavedForLater && !busy && <span className="note warn">{t('gateway.savedForLater')}</span>}
          </span>
          <ChangeGuard of={running}>
            {(running || busy === 'restart') && button('restart', 'gateway.restart')}
            {running ? button('stop', 'common.stop') : button('start', 'common.start')}
          </ChangeGuard>
        </div>
        <div className="row still">
          <span className="fill">
            {t('gateway.apiServerKey.title')} {hasKey && <Badge>{t('gateway.apiServerKey.configured')}</Badge>}
            {hasKey === false && <span className="note bad">{t('gateway.apiServerKey.missing')}</span>}
            <span className="note soft">
              {t(isLocal ? 'gateway.apiServerKey.generateHint' : 'remote.ssh.serverKeyHint')}
            </span>
          </span>
          {button('generate', 'gateway.apiServerKey.generate')}
        </div>
      </div>
      {question}
    </>
  );
}
