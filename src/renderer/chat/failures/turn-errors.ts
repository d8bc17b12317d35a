import { t } from '../../i18n/index.ts';

export interface TurnErrorContext {
  /** The chat is billed through the managed relay. */
  managedRelay: boolean;
  /** "managed" when the turn was sent on the managed route. */
  requestRoute?: string;
}

export const BYOK_CONFLICT_MESSAGE =
  '这个模型的 Key 与登录账号的托管额度冲突，请在『管理 → 模型』里编辑该模型，重新保存一次 Key。';
const BYOK_CONFLICT_CODE = 'managed_credential_origin_mismatch';

const PAYLOAD_TOO_LARGE =
  '请求体积过大，未能继续发送。这与上下文 token 上限不同；当前用量可能仍是上一次成功请求的读数或估算。请缩小图片，或分段读取工具输出后重试；当前会话仍保留。';
const BALANCE_EXHAUSTED = '余额已用尽，这条消息没有得到回复。充值后即可继续。';
const DAILY_LIMIT = '今日免费额度已用完,次日 00:00(北京时间)恢复。';
const GATEWAY_AUTH_FAILED =
  '网关认证失败:桌面无法通过本机网关的鉴权。这是本地凭据 API_SERVER_KEY 的问题,与你的账号和模型供应商无关 —— 请到「设置 → 连接」检查 API_SERVER_KEY。';
const RELAY_KEY_REFUSED =
  '模型服务拒绝了当前凭据。Quorvel 的模型额度由登录后下发的中继凭据承载,不需要你自己填 key —— 请重新登录;若刚充值请稍候再试。';

const CONTEXT_LIMIT_LINE =
  /^@ context injection refused: \d+(?:\.\d+)? tokens exceeds the 50% hard limit \(\d+(?:\.\d+)?\)\.$/;
const UNKNOWN_PROVIDER = /\b(?:unknown|unsupported) provider:? ["'`]?([\w.:-]+)/i;

/** The text of a failed turn's error row. */
export function formatErrorMessage(error: string, context: TurnErrorContext): string {
  const text = error.trim();
  if (!text) return 'Quorvel reported an error';
  if (/request payload too large/i.test(text)) return PAYLOAD_TOO_LARGE;
  return describeAttachmentError(text) ?? describeAuthError(text, context) ?? text;
}

export function describeAttachmentError(error: string): string | undefined {
  if (error.includes('file not found on gateway and no data_url provided')) return t('chat.attachFileFailed');
  if (isAttachmentContextLimitError(error)) return t('chat.attachContextLimit');
  if (error.includes('remote-mode-folder')) return t('chat.attachRemoteModeFolder');
  return undefined;
}

/** The engine refused references that would fill more than half of the context window. */
export function isAttachmentContextLimitError(error: string): boolean {
  return error.split(/\r?\n/).some((line) => CONTEXT_LIMIT_LINE.test(line));
}

/** What a refusal over credentials, balance or provider means for the user; nothing for any other failure. */
export function describeAuthError(error: string | undefined, context: TurnErrorContext): string | undefined {
  const text = error?.trim();
  if (!text) return undefined;
  if (isByokConflict(text)) return BYOK_CONFLICT_MESSAGE;
  if (isBalanceExhausted(text)) return BALANCE_EXHAUSTED;
  if (context.managedRelay && hasCode(text, 'daily_usage_limit')) return DAILY_LIMIT;
  if (hasCode(text, 'gateway_auth_failed')) return GATEWAY_AUTH_FAILED;
  if (context.requestRoute === 'managed' && isKeyRefused(text)) return RELAY_KEY_REFUSED;
  const provider = refusedProvider(text);
  return provider && t('chat.unsupportedProvider.refused', undefined, { provider });
}

/** The provider that the engine couldn't resolve, when that is the failure. */
export function refusedProvider(error: string): string | undefined {
  return UNKNOWN_PROVIDER.exec(error)?.[1];
}

/** A personal key met an endpoint that only managed credentials may use, or the other way round. */
export function isByokConflict(error: string): boolean {
  return (
    error.includes(BYOK_CONFLICT_CODE) ||
    error.includes('A Quorvel managed credential cannot be used with an external provider endpoint')
  );
}

/** What a failure sets off besides its text: a line for the engine's log, or a fresh look at the balance. */
export function noteTurnFailure(error: string): void {
  // The main process watches for exactly this text.
  if (isByokConflict(error)) console.warn(BYOK_CONFLICT_CODE);
  if (isBalanceExhausted(error)) window.dispatchEvent(new Event('balance:refresh'));
}

const isBalanceExhausted = (text: string): boolean => hasCode(text, 'insufficient_balance');

const isKeyRefused = (text: string): boolean =>
  hasCode(text, 'invalid_api_key') || /incorrect api key provided/i.test(text);

/** Whole words only, so that a code inside a longer name doesn't count. */
const hasCode = (text: string, code: string): boolean => new RegExp(`(?<![\\w-])${code}(?![\\w-])`).test(text);
