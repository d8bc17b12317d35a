export const errorsJa = {
  installBroken: 'Quorvel はインストールされていますが、破損しているようです。再インストールをお試しください。',
  verifyFailed:
    'Quorvel はインストールされていますが、動作確認が完了しませんでした。通常はそのまま使えます。問題があれば再インストールしてください。',
  verifyReinstall: '再インストール',
  verifyDismiss: '閉じる',
};
