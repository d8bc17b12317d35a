import { isOwnPage } from './links.ts';
import { showMenu } from './menu.ts';

/** The words of other applications for these two commands, by the page's language. */
const TEXTS: Record<string, [copy: string, copyLink: string]> = {
  en: ['Copy', 'Copy link address'],
  ar: ['نسخ', 'نسخ عنوان الرابط'],
  es: ['Copiar', 'Copiar dirección del enlace'],
  he: ['העתקה', 'העתקת כתובת הקישור'],
  id: ['Salin', 'Salin alamat tautan'],
  ja: ['コピー', 'リンクのアドレスをコピー'],
  pl: ['Kopiuj', 'Kopiuj adres linku'],
  'pt-BR': ['Copiar', 'Copiar endereço do link'],
  'pt-PT': ['Copiar', 'Copiar endereço da ligação'],
  tr: ['Kopyala', 'Bağlantı adresini kopyala'],
  'zh-CN': ['复制', '复制链接地址'],
  'zh-TW': ['複製', '複製連結網址'],
};

/**
 * The browser's own menu offers to reload, print and cast, so it appears in text fields only. Elsewhere a selected text
 * and a link can be copied; where the page shows a menu of its own, it stays alone.
 */
export function offerCopying(): void {
  addEventListener('contextmenu', async (event) => {
    const target = event.composedPath()[0];
    if (event.defaultPrevented || isEditable(target)) return;
    event.preventDefault();
    const [copy, copyLink] = TEXTS[document.documentElement.lang] ?? (TEXTS.en as [string, string]);
    const selection = getSelection();
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href);
    const commands: [label: string, run: () => void][] = [];
    if (selection?.toString() && target instanceof Node && selection.containsNode(target, true)) {
      // Unlike the clipboard's own functions this keeps the formatting, and lets the page have its say.
      commands.push([copy, () => document.execCommand('copy')]);
    }
    if (link instanceof HTMLAnchorElement && !isOwnPage(link.href)) {
      commands.push([copyLink, () => navigator.clipboard.writeText(link.href.replace(/^mailto:/, ''))]);
    }
    if (commands.length === 0) return;
    const chosen = await showMenu(commands.map(([label]) => label));
    if (chosen !== null) commands[chosen]?.[1]();
  });
}

function isEditable(target: EventTarget | undefined): boolean {
  return (
    target instanceof HTMLInputElement ||
    target instanceof HTMLTextAreaElement ||
    (target instanceof HTMLElement && target.isContentEditable)
  );
}
