export const errorsPtPt = {
  installBroken: 'O Quorvel está instalado, mas parece danificado. Experimente reinstalá-lo.',
  verifyFailed:
    'O Quorvel está instalado, mas uma verificação não foi concluída. A aplicação deverá funcionar — reinstale se tiver problemas.',
  verifyReinstall: 'Reinstalar',
  verifyDismiss: 'Ignorar',
};
