export const errorsAr = {
  installBroken: 'Quorvel مثبّت لكن يبدو أنه معطّل. جرّب إعادة تثبيته لإصلاحه.',
  verifyFailed: 'Quorvel مثبّت، لكن فحص السلامة لم يكتمل. يُفترض أن يعمل التطبيق، وأعد تثبيته إن واجهت مشكلات.',
  verifyReinstall: 'إعادة التثبيت',
  verifyDismiss: 'تجاهل',
};
