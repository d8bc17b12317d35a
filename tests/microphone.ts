/** A microphone for the application's page, which hears what a test says, when it says it. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { Page } from 'playwright-core';
import { recording } from '../peers/speech/recordings.ts';
import { findBrowser } from '../src/platform/browser/find.ts';

declare global {
  var room: { microphones: MediaStream[]; listenedFor(): number; play(wav: string): Promise<void> };
}

/** For the application's start: gives its browser a device to open, and a way to the service's page. */
export function microphoneEnvironment(folder: string): NodeJS.ProcessEnv {
  const flags = '--use-fake-device-for-media-stream --allow-loopback-in-peer-connection';
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'chromium'), `#!/bin/sh\nexec '${findBrowser()}' ${flags} "$@"\n`, { mode: 0o755 });
  return { PATH: `${folder}${delimiter}${process.env.PATH}` };
}

/** Runs in the page. The device can only play a file from its opening on, however late the listener is: this one waits. */
function furnishRoom(): void {
  const context = new AudioContext();
  const air = new GainNode(context);
  // Silence is a signal too: without one the microphones would deliver nothing.
  const silence = new ConstantSourceNode(context, { offset: 0 });
  silence.connect(air);
  silence.start();
  /** Whoever measures the newest microphone, and since when by its own clock, which may start late and fall behind. */
  let listener: { clock: AudioContext; since: number } | undefined;

  const openDevice = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
  navigator.mediaDevices.getUserMedia = async (wanted) => {
    for (const track of (await openDevice(wanted)).getTracks()) track.stop();
    const microphone = context.createMediaStreamDestination();
    air.connect(microphone);
    room.microphones.push(microphone.stream);
    listener = undefined;
    return microphone.stream;
  };
  const listenTo = AudioContext.prototype.createMediaStreamSource;
  AudioContext.prototype.createMediaStreamSource = function (stream) {
    if (stream === room.microphones.at(-1)) listener = { clock: this, since: this.currentTime };
    return listenTo.call(this, stream);
  };

  globalThis.room = {
    microphones: [],
    listenedFor: () => (listener ? listener.clock.currentTime - listener.since : 0),
    async play(wav) {
      const buffer = await context.decodeAudioData(Uint8Array.fromBase64(wav).buffer);
      const source = new AudioBufferSourceNode(context, { buffer });
      source.connect(air);
      source.start();
      await new Promise((resolve) => source.addEventListener('ended', resolve));
    },
  };
}

export type Microphone = Awaited<ReturnType<typeof plugMicrophone>>;

export async function plugMicrophone(page: Page) {
  await page.evaluate(furnishRoom);
  return {
    /** Sentences, and pauses in seconds. Resolves when they have been said. */
    hear: (...script: (string | number)[]) =>
      page.evaluate((wav) => room.play(wav), Buffer.from(recording(0.3, ...script, 0.5)).toString('base64')),
    /** Resolves when whoever measures its level has had a second of the room's quiet. */
    measured: () => page.waitForFunction(() => room.listenedFor() > 1),
    timesOpened: () => page.evaluate(() => room.microphones.length),
    open: () => page.evaluate(() => room.microphones.filter(({ active }) => active).length),
  };
}
