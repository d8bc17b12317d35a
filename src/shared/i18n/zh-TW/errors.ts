/**
 * Traditional Chinese texts for a local assistant that can't start and an installation that fails
 * its check. They say whether a message was sent.
 */
export const errorsZhTw = {
  backendMessageNotSent: '本機助理無法啟動，這則訊息並未送出。請查看記錄後重試。',
  backendMissingComponents: '本機環境缺少必要元件。請查看記錄，或確認修復安裝。',
  backendCheckingComponents: '本機助理無法啟動，正在檢查必要元件；不會自動重新安裝，也不會自動傳送訊息。',
  backendStartupFailed: '本機助理無法啟動，尚未確認是否缺少元件。請查看記錄後重試。',
  backendOpenLog: '查看本機記錄',
  installBroken: 'Quorvel 已安裝，但似乎已損毀。請嘗試重新安裝。',
  verifyFailed: 'Quorvel 已安裝，但健康檢查未完成。應用程式應可正常使用；若遇到問題請重新安裝。',
  verifyReinstall: '重新安裝',
  verifyDismiss: '忽略',
};
