/** What a script finds on the audio thread. The compiler's libraries don't have it. */

declare const sampleRate: number;
/** The audio clock, in seconds. */
declare const currentTime: number;

declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}

declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void;
