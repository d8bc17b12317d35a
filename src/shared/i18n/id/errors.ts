export const errorsId = {
  installBroken: 'Quorvel terpasang tetapi tampaknya rusak. Coba pasang ulang.',
  verifyFailed:
    'Quorvel terpasang, tetapi pemeriksaan kesehatan tidak selesai. Aplikasi seharusnya tetap berfungsi — pasang ulang jika ada masalah.',
  verifyReinstall: 'Pasang ulang',
  verifyDismiss: 'Abaikan',
};
