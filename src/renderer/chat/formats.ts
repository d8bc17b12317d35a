function createFormats(locale: string) {
  return {
    tenths: new Intl.NumberFormat(locale, { minimumFractionDigits: 1, maximumFractionDigits: 1 }),
    /** 1.2K */
    short: new Intl.NumberFormat(locale, { notation: 'compact', maximumFractionDigits: 1 }),
  };
}

const made = new Map<string, ReturnType<typeof createFormats>>();

/** Numbers as a language writes them. Kept, as making one takes longer than drawing a whole row. */
export function formatsOf(locale: string): ReturnType<typeof createFormats> {
  const formats = made.get(locale) ?? createFormats(locale);
  made.set(locale, formats);
  return formats;
}
