/*
 * Asks a command-line program of the system for its colour setting and looks in the printed answer
 * for the value that means dark. A failed call gives '', which none of the patterns match.
 */
import { readSetting } from './setting.ts';

const PORTAL = 'org.freedesktop.portal';
const THEMES = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Themes\Personalize`;

/** Whether the computer's own colours are dark now; light where nothing tells. */
export async function computerIsDark(platform: NodeJS.Platform): Promise<boolean> {
  if (platform === 'darwin') return /^Dark/.test(await readSetting('defaults', 'read', '-g', 'AppleInterfaceStyle'));
  // The setting says whether light is used, so 0x0 means dark.
  if (platform === 'win32') return /\s0x0\s/.test(await readSetting('reg', 'query', THEMES, '/v', 'AppsUseLightTheme'));
  const place = [`--dest=${PORTAL}.Desktop`, `/${PORTAL.replaceAll('.', '/')}/desktop`, `${PORTAL}.Settings.Read`];
  const name = ['string:org.freedesktop.appearance', 'string:color-scheme'];
  return /uint32 1$/m.test(await readSetting('dbus-send', '--session', '--print-reply', ...place, ...name));
}
