/** What the user reads when an installation fails. The attempt log tells the causes apart by these texts. */
export const NOT_INSTALLED = 'Quorvel is not installed. Please install it first.';
export const NO_CURL = '请先安装 curl：sudo apt install curl';
export const NO_SCRIPT = '安装脚本下载失败，下载源未返回可用脚本。请稍后重试；若持续失败，请联系管理员并提供安装日志。';
export const UNKNOWN_BUILD = '安装包类型尚未确认，请使用完整安装包修复，或联系实施人员。';
export const INCOMPLETE_BUILD = '离线安装资源不完整，请使用完整离线安装包修复，或联系实施人员。';
export const PASSWORD_CANCELLED =
  'Installation cancelled: administrator password is required to install browser libraries.';
export const SPAWN_FAILED = 'Failed to start installer: ';
export const STARTUP_FAILED = '本地引擎启动失败：';

export const IN_PROGRESS = 'backend-update-in-progress';
export const OWNER_CHANGED = 'backend-startup-owner-changed';

/** The installer ended with a failure; `code` is null when a signal ended it. */
export function installExitFailure(kind: 'online' | 'offline', code: number | null): string {
  if (kind === 'offline') return '离线引擎安装未完成，请查看安装日志并使用完整离线安装包修复，或联系实施人员。';
  return `引擎安装未完成（${code === null ? '进程已中断' : `退出码 ${code}`}），请查看安装日志。`;
}

/** The same on Windows. */
export function windowsInstallFailure(code: number | null): string {
  return code === null ? '引擎安装失败（进程已中断），请查看安装日志。' : `Installation failed (exit code ${code})`;
}
