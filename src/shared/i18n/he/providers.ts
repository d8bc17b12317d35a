export const providersHe = {
  title: 'ספקים',
  subtitle: 'הגדרת ספקי מודלים, מפתחות API ומאגרי פרטי גישה',
  oauth: {
    sectionTitle: 'מינויים ותוכניות OAuth',
    sectionHint: 'התחברו עם מינוי אצל הספק במקום מפתח API. ההרשאה ניתנת בדפדפן.',
    signIn: 'התחברות',
    runningHint: 'בצעו את השלבים שלמטה כדי להשלים את ההתחברות.',
    successHint: 'התחברתם. עכשיו אפשר לבחור בספק הזה.',
    failed: 'ההתחברות נכשלה.',
    codexDesc: 'שימוש בתוכנית ChatGPT Codex שלכם',
    xaiDesc: 'שימוש במינוי xAI Grok שלכם',
    qwenDesc: 'שימוש במינוי Qwen שלכם',
    geminiDesc: 'שימוש בתוכנית Google AI Pro / Gemini שלכם',
    minimaxDesc: 'שימוש במינוי MiniMax שלכם',
    vuskDesc: 'התחברות עם מינוי Vusk Portal שלכם',
  },
};
