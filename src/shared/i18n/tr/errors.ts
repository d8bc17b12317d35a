export const errorsTr = {
  installBroken: 'Quorvel kurulu ancak bozuk görünüyor. Yeniden kurmayı deneyin.',
  verifyFailed:
    'Quorvel kurulu ancak sağlık denetimi tamamlanmadı. Uygulama yine de çalışmalı; sorun yaşarsanız yeniden kurun.',
  verifyReinstall: 'Yeniden kur',
  verifyDismiss: 'Kapat',
};
