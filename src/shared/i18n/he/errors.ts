export const errorsHe = {
  installBroken: '\u200fQuorvel מותקן, אך נראה שהוא פגום. נסו להתקין אותו מחדש.',
  verifyFailed: '\u200fQuorvel מותקן, אך בדיקת התקינות לא הושלמה. היישום אמור לפעול; אם יש בעיות, התקינו מחדש.',
  verifyReinstall: 'התקנה מחדש',
  verifyDismiss: 'סגירה',
};
