import { fileURLToPath } from 'node:url';
import { build } from 'vite';

/** The page's end of the wire as one script, with `page` as a global name for the trial's own scripts. */
export async function builtPreload(): Promise<string> {
  const result = await build({
    configFile: false,
    logLevel: 'error',
    build: {
      write: false,
      target: 'esnext',
      lib: { entry: fileURLToPath(new URL('../page/index.ts', import.meta.url)), formats: ['iife'], name: 'wire' },
    },
  });
  const [{ output }] = result as unknown as [{ output: [{ code: string }] }];
  return `${output[0].code}; globalThis.page = wire.connectPage();`;
}
