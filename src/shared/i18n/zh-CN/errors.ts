export const errorsZh = {
  backendMessageNotSent: '本地助手未能启动，这条消息没有发送。请查看日志后重试。',
  backendMissingComponents: '已确认当前本地运行环境缺少必要组件。可查看日志，或确认修复安装。',
  backendCheckingComponents: '本地助手未能启动，正在检查所需组件；不会自动重装，也不会自动发送消息。',
  backendStartupFailed: '本地助手未能启动，尚未确认缺少组件。请查看日志后重试。',
  backendOpenLog: '查看本地日志',
  installBroken: 'Quorvel 已安装，但似乎已损坏。可以重新安装来修复。',
  verifyFailed: 'Quorvel 已安装，但健康检查没有完成。应用通常仍可使用；如遇问题请重新安装。',
  verifyReinstall: '重新安装',
  verifyDismiss: '忽略',
};
