export const errorsPl = {
  installBroken: 'Quorvel jest zainstalowany, ale wygląda na uszkodzony. Spróbuj zainstalować go ponownie.',
  verifyFailed:
    'Quorvel jest zainstalowany, ale kontrola stanu się nie zakończyła. Aplikacja powinna działać — w razie problemów zainstaluj ją ponownie.',
  verifyReinstall: 'Zainstaluj ponownie',
  verifyDismiss: 'Zamknij',
};
