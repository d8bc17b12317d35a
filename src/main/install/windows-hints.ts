/** Markers in the Windows installer's output that say why it failed, where its exit code doesn't. */
const SCRIPT_DENIED = 'QUORVEL_INSTALL_BLOCKED kind=denied component=bundled-install-script';
const GIT_STAGE = /\[git-stage\] role=(?<role>\w+) phase=(?<phase>[\w.-]+)\s(?:.*\s)?exit=(?<exit>na|-?\d+)(?=\s|$)/;

const ADVICE =
  '请联系 IT 核对安装目录、读取权限及安全软件隔离记录；如需加入信任，请由 IT 按本单位安全策略处理以下目录：' +
  '%LOCALAPPDATA%\\Programs\\Quorvel、%LOCALAPPDATA%\\quorvel、%USERPROFILE%\\.quorvel-install-tmp。处理后点击“重新安装”。';

export function createWindowsHints(platform: NodeJS.Platform) {
  let [scriptDenied, probing, gitMissing] = [false, false, false];

  return {
    read(line: string): void {
      if (platform !== 'win32') return;
      if (line === SCRIPT_DENIED) scriptDenied = true;
      const stage = GIT_STAGE.exec(line)?.groups;
      if (!stage) return;
      if (stage.role !== 'candidate') {
        probing = false;
      } else if (stage.phase === 'target.started') {
        [probing, gitMissing] = [true, false];
      } else if (stage.phase === 'target.exited' && probing) {
        [probing, gitMissing] = [false, stage.exit === '127'];
      }
    },
    failureMessage(fallback: string): string {
      if (!scriptDenied && !gitMissing) return fallback;
      return `${scriptDenied ? '无法读取安装脚本。' : 'Git 安装组件未找到。'}${ADVICE}`;
    },
  };
}
