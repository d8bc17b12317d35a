import { escapeXml } from '../escape-xml.ts';
import { FALLBACK_LOCALE, t } from '../i18n/index.ts';

const POLICY =
  "default-src 'none'; style-src 'unsafe-inline'; script-src 'none'; img-src 'none'; connect-src 'none'; " +
  "frame-src 'none'; base-uri 'none'; form-action 'none'";

export interface PasswordPageTexts {
  title: string;
  heading: string;
  text: string;
  /** What the field is for, if not a password. */
  field?: string;
  /** Where the password goes, if not to this computer. */
  destination?: string;
  warning?: string;
}

/** The page that asks for a password, by default for the installer. It runs no script, loads nothing and submits nothing. */
export function buildDialogHtml(asked?: PasswordPageTexts, locale: string = FALLBACK_LOCALE): string {
  const say = <Name extends string>(name: Name) => t(`desktop.password.${name}`, locale);
  const {
    title,
    heading,
    text,
    field = say('field'),
    destination,
    warning,
  }: PasswordPageTexts = asked ?? {
    title: 'Quorvel',
    heading: say('installerHeading'),
    text: say('installerText'),
  };
  return `<!doctype html>
<html lang="${escapeXml(locale)}">
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<title>${escapeXml(title)}</title>
<style>
  html { color-scheme: dark; background: #1b1c1f; color: #ececee; font: 14px/1.5 system-ui, sans-serif; }
  body { margin: 0; padding: 28px; }
  h1 { margin: 0 0 8px; font-size: 17px; font-weight: 600; }
  p { margin: 0 0 12px; color: #a9abb2; overflow-wrap: anywhere; }
  p.warning { color: #f0b866; }
  input { box-sizing: border-box; width: 100%; margin-top: 8px; padding: 9px 12px; border: 1px solid #46484f; border-radius: 8px;
    background: #25262a; color: inherit; font: inherit; }
  div { display: flex; justify-content: flex-end; gap: 8px; margin-top: 20px; }
  button { padding: 8px 16px; border: 0; border-radius: 8px; background: #33353b; color: inherit; font: inherit; }
  button:last-child { background: #ececee; color: #1b1c1f; font-weight: 600; }
  :focus-visible { outline: 2px solid #7aa2ff; outline-offset: 1px; }
</style>
<h1>${escapeXml(heading)}</h1>
<p>${escapeXml(text)}</p>${destination ? `\n<p>${escapeXml(destination)}</p>` : ''}${warning ? `\n<p class="warning">${escapeXml(warning)}</p>` : ''}
<input type="password" aria-label="${field}" placeholder="${field}" autocomplete="off" autofocus>
<div><button type="button">${say('cancel')}</button><button type="button">${say('continue')}</button></div>
</html>`;
}
