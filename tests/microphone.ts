/** A microphone that plays a recording, for the application's browser. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { Page } from 'playwright-core';
import { recording } from '../peers/speech/recordings.ts';
import { findBrowser } from '../src/platform/browser/find.ts';

declare global {
  var microphones: MediaStream[];
}

export function createMicrophone(folder: string) {
  const file = join(folder, 'heard.wav');
  const flags = `--use-fake-device-for-media-stream --use-file-for-fake-audio-capture='${file}%noloop' --allow-loopback-in-peer-connection`;
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'chromium'), `#!/bin/sh\nexec '${findBrowser()}' ${flags} "$@"\n`, { mode: 0o755 });
  return {
    /** For the application's start. */
    env: { PATH: `${folder}${delimiter}${process.env.PATH}` },
    /** What is heard from its next opening on: sentences, and pauses in seconds. It ends in silence: the browser repeats its end. */
    willHear: (...script: (string | number)[]) => writeFileSync(file, recording(...script, 1)),
  };
}

/** Answers what counts the page's open microphones from now on. */
export async function watchMicrophones(page: Page): Promise<() => Promise<number>> {
  await page.evaluate(() => {
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    globalThis.microphones = [];
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      const stream = await open(wanted);
      microphones.push(stream);
      return stream;
    };
  });
  return () => page.evaluate(() => microphones.filter(({ active }) => active).length);
}
