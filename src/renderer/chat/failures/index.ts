export { BalanceNotice } from './balance-notice.tsx';
export { markActiveTurnFailed } from './failed-turn.ts';
export {
  assertModelHealthAvailable,
  isModelOutage,
  isModelOutageNotSubmitted,
  MODEL_OUTAGE_NOT_SUBMITTED,
  type ModelOutageNotSubmitted,
} from './model-outage.ts';
export { passingError, wordsLater, wordsNow } from './passing.ts';
export { relayTokenExchange, replaceRelayToken } from './relay-token.ts';
export {
  busyRetryDelay,
  ContinuousChatBusyError,
  isContinuousChatBusy,
  QueuedSessionResumeNotSubmittedError,
  sendFailureText,
  signedOutText,
  startRefusalText,
} from './send-errors.ts';
export {
  adviceFor,
  describeAttachmentError,
  failureInWords,
  formatErrorMessage,
  isAttachmentContextLimitError,
  isRelayTokenRefused,
  noteTurnFailure,
  type TurnErrorContext,
  taskFailure,
  wordsOfAdvice,
} from './turn-errors.ts';
