import { GATEWAY_STILL_STARTING, type GatewayStartResult } from '../../shared/engine/gateway.ts';
import { joined } from '../i18n/index.ts';
import { failureText, type Translate } from './words.ts';

const CAUSES: Record<string, string> = {
  'port-owner-mismatch': 'portTaken',
  'owner-alive': 'otherQuorvel',
  'health-timeout': 'silent',
  'probe-timeout': 'tryAgain',
  'adoption-race': 'tryAgain',
  'model-environment-transitioning': 'tryAgain',
  'ownership-drift': 'records',
  'owner-unknown': 'records',
  'pid-record-invalid': 'records',
  'pid-reused': 'records',
  'home-mismatch': 'records',
  'profile-mismatch': 'records',
  'data-folder-unwritable': 'unwritable',
};

function startFailureText({ code, error = '', logPath }: GatewayStartResult, t: Translate): string {
  const log = logPath && joined(t('gateway.checkLog'), logPath);
  // A process was started, and never recorded itself as the gateway.
  if (log && code === 'owner-unknown') return joined(t('gateway.startExited'), log);
  const cause = CAUSES[code ?? error];
  const why = cause ? `${t(`gateway.cause.${cause}`)} (${code ?? error})` : error;
  return joined(t('gateway.startFailed'), why, log);
}

/** Why a gateway that is to run stays down, and until when. */
export const downText = (failure: GatewayStartResult, t: Translate): string =>
  failure.error === 'gateway-stopped-elsewhere'
    ? t('gateway.stoppedElsewhere')
    : joined(t('gateway.triedAgain'), startFailureText(failure, t));

/** Answers what went wrong and what to do about it; nothing when the gateway runs, or is on its way up. */
export function startGateway(profile: string, t: Translate): Promise<string> {
  return window.ostrelAPI.startGateway(profile).then(
    (result) => (result.success || result.error === GATEWAY_STILL_STARTING ? '' : startFailureText(result, t)),
    (failure) => failureText(failure, t),
  );
}
