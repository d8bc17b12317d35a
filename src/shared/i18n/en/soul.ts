export const soulEn = {
  title: 'Persona',
  subtitle: 'Define your agent’s personality, tone and standing instructions in SOUL.md',
  resetTitle: 'Reset to default',
  reset: 'Reset',
  resetConfirm: 'Reset to the default persona? Your current text will be lost.',
  placeholder: 'Write your agent’s persona instructions here...',
  hint: 'This file is read afresh for every conversation. Use it to define your agent’s personality, style and standing instructions.',
};
