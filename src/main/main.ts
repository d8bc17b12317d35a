/** The first module of the application. What reads the data root is loaded only after the root is chosen. */
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { createPlatform, predecessorGone } from '../platform/index.ts';
import { holdModules } from './app/held-modules.ts';
import { assertCommercialBundleEndpoints, coordinateDesktopLaunch } from './app/launch.ts';
import { keepLoopbackDirect } from './app/loopback.ts';
import { explainFailedStart } from './app/start-failure.ts';
import { isLegacyHelperInvocation, runLegacySessionHelper } from './legacy-login/helper.ts';
import { PREVIEW_WINDOW, previewUserData, realtimeVoiceDevMode } from './voice/bench/mode.ts';

if (isLegacyHelperInvocation(process.argv)) await runLegacySessionHelper(); // ends the process
await predecessorGone();
keepLoopbackDirect();
process.env.NODE_USE_SYSTEM_CA ??= '1'; // as for ourselves: tool servers and the office are behind the same proxy
assertCommercialBundleEndpoints();

/** Right from the sources and from the bundle, which both lie two folders deep. */
const built = join(import.meta.dirname, '../../dist');
const packaged = JSON.parse(readFileSync(join(built, '../package.json'), 'utf8')).quorvelPackaged === true;
/** Holds the manifest of the build, and what ships beside it. */
const application = packaged ? join(built, '..') : process.env.QUORVEL_APPLICATION || join(built, 'offline');
const resources = join(application, 'resources');

const isVoicePreview = realtimeVoiceDevMode(packaged) === 'preview';

const platform = createPlatform({
  version: JSON.parse(readFileSync(join(application, 'package.json'), 'utf8')).version,
  packaged,
  resources,
  interfaceFolder: join(built, 'interface'),
  preload: readFileSync(join(built, 'preload.js'), 'utf8'),
  window: {
    title: process.env.OSTREL_DESKTOP_APP_NAME?.trim() || 'Quorvel',
    width: 1100,
    height: 850,
    minWidth: 900,
    minHeight: 600,
    ...(isVoicePreview && PREVIEW_WINDOW),
  },
});
const { app } = platform;

async function loadDesktop() {
  if (process.env.ENABLE_CDP === '1') app.addSwitch('remote-debugging-port', process.env.CDP_PORT || '9222');
  if (isVoicePreview) return (await import('./app/voice-preview.ts')).createRealtimeVoicePreview(platform);
  const roots = await import('./roots/index.ts');
  roots.locateArtifact({ application, resources });
  // Looks at the disk before the next step makes folders on it.
  if (roots.getArtifactCapabilities().distribution === 'offline') {
    roots.captureInstallationOrigin({
      platform: process.platform,
      home: homedir(),
      userData: app.userData,
      localAppData: process.platform === 'win32' ? process.env.LOCALAPPDATA : undefined,
      uid: process.getuid?.(),
    });
  }
  roots.applyStartupDataRoot(app.userData);
  const { installDesktopLogCapture } = await import('./log/index.ts');
  installDesktopLogCapture();
  const { applyFallbacks, thisMachine } = await import('./fallbacks/index.ts');
  const fallbacks = await applyFallbacks(thisMachine(app));

  app.start().catch(() => {}); // the browser needs longer than all of our modules; whoever awaits it hears of a failure
  const { createDesktop } = await import('./app/desktop.ts');
  if (packaged) holdModules(join(built, 'main'));
  return createDesktop(platform, fallbacks);
}

try {
  const userData = isVoicePreview ? previewUserData() : process.env.OSTREL_DESKTOP_USER_DATA_DIR?.trim();
  if (userData) app.userData = userData;
  await coordinateDesktopLaunch({
    argv: process.argv,
    version: app.version,
    writeStdout: (text) => process.stdout.write(text),
    takeInstance: app.takeInstance,
    quit: app.quit,
    loadDesktop,
  });
} catch (error) {
  explainFailedStart(platform, '[MAIN BOOT] Desktop launch failed safely', error);
}
