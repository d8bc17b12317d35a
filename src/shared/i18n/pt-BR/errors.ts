export const errorsPt = {
  installBroken: 'O Quorvel está instalado, mas parece danificado. Tente reinstalá-lo.',
  verifyFailed:
    'O Quorvel está instalado, mas uma verificação não foi concluída. O app deve funcionar — reinstale se tiver problemas.',
  verifyReinstall: 'Reinstalar',
  verifyDismiss: 'Dispensar',
};
