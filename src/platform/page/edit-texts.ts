/** What the menu of a text offers. The browser does the first four by itself, under these names. */
export type EditCommand = 'cut' | 'copy' | 'paste' | 'selectAll' | 'copyLink';

const NAMES: EditCommand[] = ['cut', 'copy', 'paste', 'selectAll', 'copyLink'];
const TEXTS: Record<string, string[]> = {
  en: ['Cut', 'Copy', 'Paste', 'Select all', 'Copy link address'],
  ar: ['قص', 'نسخ', 'لصق', 'تحديد الكل', 'نسخ عنوان الرابط'],
  es: ['Cortar', 'Copiar', 'Pegar', 'Seleccionar todo', 'Copiar dirección del enlace'],
  he: ['גזירה', 'העתקה', 'הדבקה', 'בחירת הכול', 'העתקת כתובת הקישור'],
  id: ['Potong', 'Salin', 'Tempel', 'Pilih semua', 'Salin alamat tautan'],
  ja: ['切り取り', 'コピー', '貼り付け', 'すべて選択', 'リンクのアドレスをコピー'],
  pl: ['Wytnij', 'Kopiuj', 'Wklej', 'Zaznacz wszystko', 'Kopiuj adres linku'],
  'pt-BR': ['Recortar', 'Copiar', 'Colar', 'Selecionar tudo', 'Copiar endereço do link'],
  'pt-PT': ['Cortar', 'Copiar', 'Colar', 'Selecionar tudo', 'Copiar endereço da ligação'],
  tr: ['Kes', 'Kopyala', 'Yapıştır', 'Tümünü seç', 'Bağlantı adresini kopyala'],
  'zh-CN': ['剪切', '复制', '粘贴', '全选', '复制链接地址'],
  'zh-TW': ['剪下', '複製', '貼上', '全選', '複製連結網址'],
};

/** The words that other applications use in that language. */
export function editText(command: EditCommand, language: string): string {
  const texts = TEXTS[language] ?? (TEXTS.en as string[]);
  return texts[NAMES.indexOf(command)] as string;
}
