/**
 * Decides whether an utterance asks to stop, and joins recognised pieces into one text. The check
 * normalises what was said, then looks it up as it stands and without a leading form of address.
 * Joining drops blank pieces first.
 */
const STOP_PHRASES_EN = [
  'stop',
  'stop listening',
  'stop it',
  'stop please',
  'please stop',
  'stop stop',
  'that is all',
  "that's all",
  'never mind',
  'nevermind',
  'end conversation',
  'end the conversation',
  'goodbye',
  'good bye',
  'bye',
  'cancel',
];
const STOP_PHRASES_ZH =
  '停 停下 停一下 停停 别说了 不用说了 先不用了 结束 结束对话 退出 退出语音 再见 拜拜 算了 取消 好了 够了'.split(' ');
const STOP_PHRASES = new Set([...STOP_PHRASES_EN, ...STOP_PHRASES_ZH]);
const ADDRESS_PREFIXES = ['hey ostrel', 'ostrel', 'okay', 'ok', 'hey', '小助手', '助手', '喂', '那个'];
const CJK = /[\u3000-\u303f\u3400-\u4dbf\u4e00-\u9fff\uf900-\ufaff\uff00-\uffef\u3040-\u30ff\uac00-\ud7af]/;

/** Only the whole utterance counts: "stop the server" is a message. */
export function isVoiceStopCommand(text: string): boolean {
  const said = normalize(text);
  return STOP_PHRASES.has(said) || STOP_PHRASES.has(stripAddress(said));
}

const normalize = (text: string) =>
  text
    .toLowerCase()
    .replace(/[.,!?;:…。，！？；：、～~\s]+/g, ' ')
    .trim();

/**
 * The first match wins, so longer prefixes stand before those they begin with: "okay stop" loses
 * "okay" and leaves "stop", while "ok" first would leave "ay stop". One prefix is taken off, and
 * without a match the text stays whole.
 */
function stripAddress(text: string): string {
  const address = ADDRESS_PREFIXES.find((word) => text !== word && text.startsWith(word));
  return text.slice(address?.length).trim();
}

/** With a blank, except beside a character of a script that has none. */
export const joinSpoken = (before: string, next: string): string =>
  !before || CJK.test(before.slice(-1) + next.charAt(0)) ? before + next : `${before} ${next}`;

export const joinTranscript = (texts: readonly string[]): string =>
  texts
    .map((text) => text.trim())
    .filter(Boolean)
    .reduce(joinSpoken, '');
