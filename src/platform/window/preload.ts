import { ORIGIN } from '../browser/origin.ts';
import { BINDING, START } from '../wire/messages.ts';

interface PreloadOptions {
  /** Text of the built script. */
  script: string;
  args: Record<string, string | boolean>;
  platform: NodeJS.Platform;
}

/** The browser runs this in every frame, before the frame's own scripts. Only the top frame of our page gets further. */
export function preloadSource({ script, args, platform }: PreloadOptions): string {
  return `(() => {
const send = globalThis.${BINDING};
delete globalThis.${BINDING};
if (self !== top || location.origin !== ${JSON.stringify(ORIGIN)} || !send) return;
globalThis.${START} = { send, args: ${JSON.stringify(args)}, platform: ${JSON.stringify(platform)} };
${script}
})()`;
}
