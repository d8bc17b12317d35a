/*
 * Builds the message for a failed model switch from up to three sentences: what went wrong, what
 * is saved, and whether the gateway has stopped.
 */
import type { ModelRuntimeTransactionOutcome } from '../../shared/models/model-change.ts';
import { joined } from '../i18n/index.ts';

type Translate = (key: string, values?: Record<string, string>) => string;
type Failure = Pick<ModelRuntimeTransactionOutcome, 'code' | 'configState' | 'runtimeState'> & {
  stage: string;
  recovery: string;
};

/** Texts that need no stage to be understood. */
const BY_CODE: Readonly<Record<string, string>> = {
  'gateway-port-owner-mismatch': 'portOwner',
  'gateway-owner-alive': 'duplicateInstance',
  'worker-stop-failed': 'workersDirty',
  'runtime-workers-not-clean': 'workersDirty',
  'runtime-timeout': 'timeout',
  'config-write-failed': 'configWrite',
  'config-readback-mismatch': 'configWrite',
};

/**
 * Its two states leave out the sentences on saving and on the gateway, so only the main text
 * remains.
 */
const UNKNOWN: Failure = {
  code: '',
  stage: 'unknown',
  recovery: 'retry',
  configState: 'unknown',
  runtimeState: 'pending',
};

/** Why a model wasn't switched: what helps, what is saved and what runs. Without an outcome the request itself failed. */
export function modelSwitchFailureText(outcome: Failure | undefined, t: Translate): string {
  const { code, stage, recovery, configState, runtimeState } = outcome ?? UNKNOWN;
  // A listed code wins over the config state: `runtime-timeout` with `new` gives `timeout`, and
  // the saved state then follows as a sentence of its own.
  const key = BY_CODE[code] ?? (configState === 'new' ? 'savedButRuntime' : 'failed');
  const words = { stage: t(`modelChoice.stage.${stage}`), recovery: t(`modelChoice.recovery.${recovery}`) };
  // True where a sentence on the saved state would repeat the main text or have nothing known to
  // tell.
  const saysWhatIsSaved = ['portOwner', 'savedButRuntime'].includes(key) || configState === 'unknown';
  return joined(
    t(`chat.modelSwitch.${key}`, words),
    !saysWhatIsSaved && t(`modelChoice.saved.${configState}`),
    runtimeState === 'stopped' && t('modelChoice.gatewayStopped'),
  );
}
