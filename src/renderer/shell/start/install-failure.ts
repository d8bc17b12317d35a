import type { Message } from './install-check.ts';

/** Why an installation led nowhere. */
export interface InstallFailure {
  text: Message;
  /** The installer's own last word, in its own language. */
  detail?: string;
  log: string;
}

/** The application reports failures in fixed words; each has a text below `install.failures` in the user's language. */
const KNOWN: readonly [words: RegExp, text: string][] = [
  [/^backend-update-in-progress$/, 'busy'],
  [/^(backend-startup-owner-changed|root-locked)$/, 'moved'],
  [/^安装脚本下载失败/, 'download'],
  [/^(安装包类型尚未确认|离线安装资源不完整)/, 'package'],
  [/^离线引擎安装未完成/, 'offline'],
  [/^(引擎安装未完成|引擎安装失败|Installation failed)/, 'stopped'],
  [/^Installation cancelled/, 'password'],
  [/^请先安装 curl/, 'curl'],
  [/^本地引擎启动失败：(?<reason>.*)/s, 'start'],
  [/^Failed to start installer: (?<reason>.*)/s, 'spawn'],
];

export function installFailure(error: string, log: string): InstallFailure {
  const detail = log
    .split('\n')
    .findLast((line) => line.startsWith('Error: '))
    ?.slice('Error: '.length);
  for (const [words, text] of KNOWN) {
    const found = words.exec(error);
    if (found) return { text: { key: `install.failures.${text}`, values: { ...found.groups } }, detail, log };
  }
  return { text: { key: 'install.installationFailedHint' }, detail: detail ?? error, log };
}
