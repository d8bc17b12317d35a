export const toolsId = {
  title: 'Alat',
  subtitle: 'Aktifkan atau nonaktifkan kumpulan alat yang dapat dipakai agen dalam percakapan',
  mcpServers: 'Server MCP',
  mcpDescription:
    'Server Model Context Protocol yang diatur di config.yaml. Kelola dengan <code>ostrel mcp add/remove</code> di terminal.',
  http: 'HTTP',
  stdio: 'stdio',
  disabled: 'Nonaktif',
  web: {
    label: 'Pencarian web',
    description: 'Mencari di web dan mengambil isi dari URL',
  },
  browser: {
    label: 'Peramban',
    description: 'Membuka, mengeklik, mengetik, dan berinteraksi dengan halaman web',
  },
  terminal: {
    label: 'Terminal',
    description: 'Menjalankan perintah shell dan skrip',
  },
  file: {
    label: 'Operasi berkas',
    description: 'Membaca, menulis, mencari, dan mengelola berkas',
  },
  code_execution: {
    label: 'Eksekusi kode',
    description: 'Menjalankan kode Python dan shell secara langsung',
  },
  vision: {
    label: 'Penglihatan',
    description: 'Menganalisis gambar dan konten visual',
  },
  image_gen: {
    label: 'Pembuatan gambar',
    description: 'Membuat gambar dengan DALL-E dan model lain',
  },
  tts: {
    label: 'Teks ke suara',
    description: 'Mengubah teks menjadi ucapan',
  },
  skills: {
    label: 'Keahlian',
    description: 'Membuat, mengelola, dan menjalankan keahlian yang dapat dipakai ulang',
  },
  memory: {
    label: 'Memori',
    description: 'Menyimpan dan mengingat pengetahuan jangka panjang',
  },
  session_search: {
    label: 'Pencarian sesi',
    description: 'Mencari di percakapan sebelumnya',
  },
  clarify: {
    label: 'Pertanyaan klarifikasi',
    description: 'Meminta penjelasan kepada pengguna bila perlu',
  },
  delegation: {
    label: 'Delegasi',
    description: 'Menjalankan subagen untuk tugas paralel',
  },
  cronjob: {
    label: 'Tugas terjadwal',
    description: 'Membuat dan mengelola tugas terjadwal',
  },
  moa: {
    label: 'Gabungan agen',
    description: 'Mengoordinasikan beberapa model AI sekaligus',
  },
  todo: {
    label: 'Perencanaan tugas',
    description: 'Membuat dan mengelola daftar tugas untuk pekerjaan rumit',
  },
};
