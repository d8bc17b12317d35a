/** What a command line says of a browser. */

const CHROME_NAMES = new Set([
  'google chrome',
  'chromium',
  'chrome',
  'microsoft edge',
  'msedge',
  'brave browser',
  'brave',
  'brave-browser',
  'google-chrome',
  'google-chrome-stable',
]);

const HELPER = /^(google chrome|chromium|microsoft edge|brave browser) helper( \(\w+\))?$/i;

const baseName = (path: string) => path.split(/[\\/]/).at(-1) ?? '';

export const browserImage = (path: string) =>
  CHROME_NAMES.has(
    baseName(path)
      .toLowerCase()
      .replace(/\.exe$/, ''),
  );

export const browserOrHelperImage = (path: string) => browserImage(path) || HELPER.test(baseName(path));

/** The option's value, when it is given exactly once and isn't empty. */
function option(argv: readonly string[], name: string): string | null {
  const values = argv.flatMap((word, index) => {
    if (index === 0) return [];
    if (word === name) return [argv[index + 1] ?? ''];
    return word.startsWith(`${name}=`) ? [word.slice(name.length + 1)] : [];
  });
  return (values.length === 1 && values[0]) || null;
}

/** The data folder of a browser's main process that can be driven from outside; null for every other process. */
export function debugBrowserFolder(image: string, argv: readonly string[]): string | null {
  if (!browserImage(image) || !browserImage(argv[0] ?? '')) return null;
  if (argv.some((word) => word.startsWith('--type='))) return null;
  const port = option(argv, '--remote-debugging-port') ?? '';
  const isPort = /^\d+$/.test(port) && Number(port) >= 1 && Number(port) <= 65535;
  return isPort ? option(argv, '--user-data-dir') : null;
}

/** Only says whom to look at more closely: the proof is the process's own list of arguments. */
export function namesFolder(commandLine: string, folder: string, platform: NodeJS.Platform): boolean {
  // `ps` shows signs outside of ASCII in ways of its own.
  if (platform !== 'win32' && /[^\x20-\x7e]/.test(folder)) return commandLine.includes('--user-data-dir');
  const plain = (text: string) => (platform === 'win32' ? text.replaceAll('\\', '/').toLowerCase() : text);
  const value = `${plain(folder).replace(/[.*+?^${}()|[\]\\]/g, '\\$&')}/?`;
  const named = String.raw`--user-data-dir(?:=|\s+)`;
  const forms = [`${named}(?:${value}|"${value}"|'${value}')`, `"${named}${value}"`, `'${named}${value}'`];
  return new RegExp(String.raw`(?:^|\s)(?:${forms.join('|')})(?=\s|$)`).test(plain(commandLine));
}

/** On Linux a browser writes its arguments over as one text. Each option ends where the next, or an address, begins. */
export function splitRetitled(argv: string[]): string[] {
  const [title = '', ...rest] = argv;
  return rest.some(Boolean) ? argv : title.split(/ (?=--|[a-z]+:(?:\/\/|blank))/);
}
