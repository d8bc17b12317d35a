/** An upgrade replaces the bundle under a running application. A file that is open stays readable as it was. */
import { globSync, openSync, readFileSync } from 'node:fs';
import { registerHooks } from 'node:module';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

/** From now on the modules below `folder` load as they are now, whatever becomes of their files. */
export function holdModules(folder: string): void {
  const files = globSync('**/*.js', { cwd: folder }).map((name) => join(folder, name));
  const held = new Map(files.map((file) => [pathToFileURL(file).href, openSync(file, 'r')]));
  registerHooks({
    resolve(specifier, context, next) {
      const url = specifier.startsWith('.') && URL.parse(specifier, context.parentURL)?.href;
      return url && held.has(url) ? { url, format: 'module', shortCircuit: true } : next(specifier, context);
    },
    load(url, context, next) {
      const file = held.get(url);
      // Node reads a module once, so the file still stands at its start.
      return file ? { source: readFileSync(file), format: 'module', shortCircuit: true } : next(url, context);
    },
  });
}
