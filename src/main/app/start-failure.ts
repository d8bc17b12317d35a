import type { Platform } from '../../platform/types.ts';

/** Names no cause on the screen; the log has it. */
export function explainFailedStart({ app, dialogs }: Pick<Platform, 'app' | 'dialogs'>, line: string, error: unknown) {
  console.error(line, error);
  dialogs.error('Quorvel 启动失败', '无法安全打开本机数据空间，请重启应用后重试。');
  process.exitCode = 1;
  app.quit();
}
