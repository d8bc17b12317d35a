/** Nobody listens there. The browser has no switch to stop these two requests of its own. */
const NOWHERE = 'https://127.0.0.1:1';

/** Else it starts itself anew, without our pipe: for an administrator of Windows, and Edge for a new program. */
export const STAYS = ['--do-not-de-elevate', '--edge-skip-compat-layer-relaunch'];

/** How the browser must behave so that its window is ours: never asleep, without questions, and silent on the network. */
const ALWAYS = [
  '--remote-debugging-pipe',
  '--class=quorvel',
  '--window-name=Quorvel', // Until the first page has loaded it would be its address.
  '--test-type', // no bar that warns of the other flags
  ...STAYS,
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--password-store=basic',
  '--autoplay-policy=no-user-gesture-required',
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
  '--disable-sync',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-features=NetworkTimeServiceQuerying,OptimizationHints,OptimizationGuideModelDownloading',
  `--component-updater=url-source=${NOWHERE}`,
  `--gaia-url=${NOWHERE}`,
];

/** The page then takes the computer for a dark one, too. */
export const ALWAYS_DARK = '--force-dark-mode';

interface Start {
  profile: string;
  firstPage: string;
  /** The user chose a dark theme: the window must not be white until our page is drawn. */
  dark?: boolean;
  /** No window on any screen; for tests. */
  headless: boolean;
  switches: ReadonlyMap<string, string | undefined>;
  platform: NodeJS.Platform;
  /** The browser's sandbox doesn't run for root. */
  root: boolean;
}

export function browserFlags({ profile, firstPage, dark, headless, switches, platform, root }: Start): string[] {
  return [
    ...ALWAYS,
    ...(platform === 'darwin' ? ['--use-mock-keychain'] : []),
    ...(root ? ['--no-sandbox'] : []),
    ...(headless ? ['--headless=new'] : []),
    ...(dark ? [ALWAYS_DARK] : []),
    ...[...switches].map(([name, value]) => (value === undefined ? `--${name}` : `--${name}=${value}`)),
    `--user-data-dir=${profile}`,
    `--app=${firstPage}`,
  ];
}

/** For the browser that shows foreign pages: in the same sandbox, but without a window, and with no way in but our pipe. */
export function webViewFlags({ scale, ...start }: Omit<Start, 'firstPage' | 'headless'> & { scale: number }): string[] {
  const forOurPage =
    /^--(?:app=|autoplay-policy|remote-debugging-(?:port|address)|remote-allow-origins|use-fake-|enable-unsafe-|force-device-scale)/;
  return [
    ...browserFlags({ ...start, firstPage: '', headless: true }).filter((flag) => !forOurPage.test(flag)),
    '--no-startup-window',
    '--block-new-web-contents',
    '--deny-permission-prompts',
    '--disable-back-forward-cache', // A page that came back from there would report nothing.
    `--force-device-scale-factor=${scale}`,
  ];
}
