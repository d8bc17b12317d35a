/** A small application on the platform, started as its own process. It writes down what happens to it. */
import { appendFileSync, existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createPlatform, predecessorGone } from '../index.ts';

await predecessorGone();
const [userData = '', page = '', task = ''] = process.argv.slice(2);
/**
 * Written synchronously, so a line is kept even if the process ends right after it. Processes
 * started with the same page folder share the notes.
 */
const note = (text: string) => appendFileSync(join(page, 'notes'), `${text}\n`);

const { app, windows } = createPlatform({
  version: '1.2.3',
  packaged: false,
  resources: page,
  interfaceFolder: page,
  preload: '',
  window: { title: 'Trial', width: 1000, height: 700, minWidth: 900, minHeight: 600 },
});
app.userData = userData;

if (app.takeInstance(() => note('second launch'))) {
  let cleaned = false;
  app.onQuit((request) => {
    note(cleaned ? 'quit' : 'clean up');
    if (cleaned) return;
    // The first request is held, and 50 ms later quit() asks again. By then cleaned is set, so the
    // second request passes.
    request.hold();
    setTimeout(() => {
      cleaned = true;
      app.quit();
    }, 50);
  });
  app.onAllWindowsClosed(() => {
    note('all closed');
    app.quit();
  });
  await app.start();
  const window = windows.open({ args: {}, policy: '' });
  window.on('closed', () => note('closed'));
  window.on('loaded', () => {
    note(`open ${process.pid}`);
    const relaunched = join(page, 'relaunched');
    // The marker file outlasts this process and stops the successor from relaunching in turn,
    // which would never end.
    if (task !== 'relaunch' || existsSync(relaunched)) return;
    writeFileSync(relaunched, '');
    // Takes effect only at the final exit, so quit() has to follow.
    app.relaunch();
    app.quit();
  });
} else {
  note('not alone');
  app.quit();
}
