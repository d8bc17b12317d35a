/**
 * Traditional Chinese texts for the editor of SOUL.md, with the same keys as the Simplified ones.
 */
export const soulZhTw = {
  title: '人格',
  subtitle: '透過 SOUL.md 定義代理的人格、語氣與長期指示',
  resetTitle: '還原預設',
  reset: '重設',
  resetConfirm: '要還原為預設人格嗎？目前的內容將會遺失。',
  placeholder: '在這裡撰寫代理的人格指示...',
  hint: '每次對話都會重新載入此檔案。你可以在這裡定義代理的人格、表達風格與長期指示。',
};
