/** Builds what the application loads at its start: main process, interface, bridge, manifest and resources. Unchanged parts are kept. */
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { isBuiltin } from 'node:module';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Plugin } from 'vite';
import { BUILD_SETTINGS, type BuildSettings } from '../src/shared/build-settings.ts';
import { buildEnginePayload } from './engine-payload.ts';
import { digestOf, type EngineRelease, installerDigests, layOutRelease, readRelease } from './engine-release.ts';
import { packFactoryBundle } from './factory-bundles.ts';

export const root = fileURLToPath(new URL('..', import.meta.url));
export const dist = join(root, 'dist');

/** How Node starts the main process: bundled, so that a start doesn't grow with the number of files. */
export const mainProcess = ['--use-system-ca', '--enable-source-maps', join(dist, 'main/main.js')];

export type Distribution = 'offline' | 'online';

/** What a maker provides besides these sources. */
interface Ingredients {
  settings: BuildSettings;
  /** In place of the checkout's. */
  version?: string | undefined;
  release: EngineRelease;
  /** The digests of the installers that the mirrors give away. */
  publishedInstallers?: Record<string, string>;
}

const SOURCES = ['src', 'scripts/build.ts', 'package-lock.json', 'vite.config.ts'];

/** Newest change below `path`. A removed file shows in the time of its folder. */
function newest(path: string): number {
  const stat = statSync(path);
  if (!stat.isDirectory()) return stat.mtimeMs;
  return readdirSync(path).reduce((latest, name) => Math.max(latest, newest(join(path, name))), stat.mtimeMs);
}

async function buildCode(folder: string, settings?: BuildSettings): Promise<void> {
  const stamp = join(folder, 'built');
  const changed = [
    Math.max(...SOURCES.map((source) => newest(join(root, source)))),
    digestOf(JSON.stringify(settings ?? '')),
  ];
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === changed.join()) return;
  mkdirSync(folder, { recursive: true });
  rmSync(stamp, { force: true });
  const next = mkdtempSync(join(folder, 'next-'));
  try {
    await buildInto(next, { settings });
    // Exchanged at the end, since another start of this checkout may be reading them.
    for (const name of readdirSync(next)) {
      rmSync(join(folder, name), { recursive: true, force: true });
      renameSync(join(next, name), join(folder, name));
    }
  } finally {
    rmSync(next, { recursive: true });
  }
  writeFileSync(stamp, changed.join());
}

/** So slow that they load when a function of theirs is first called: the browser waits for the first of our modules. */
const SLOW_BUILTINS = ['node:crypto', 'node:http'];

/**
 * Importing one of Node's modules reads each of its exports, and some load whole parts of Node that nobody asked for: the
 * `WebSocket` of `node:http` all of its `fetch`. So the bundle takes only what it names.
 */
const builtinsByName: Plugin = {
  name: 'builtins-by-name',
  renderChunk: (code) =>
    code.replace(/^import (?:\* as (\w+)|\{([^}]*)\}) from "([^"]*)";$/gm, (statement, whole, names, module) => {
      if (!isBuiltin(module)) return statement;
      const builtin = `process.getBuiltinModule("${module}")`;
      if (whole) return `const ${whole} = ${builtin};`;
      const taken = names.split(',').map((name: string) => {
        const [theirs = '', ours = theirs] = name.trim().split(' as ');
        return `${ours} = ${isSlow(module, theirs) ? `(...given) => ${builtin}.${theirs}(...given)` : `${builtin}.${theirs}`}`;
      });
      return `const ${taken.join(', ')};`;
    }),
};

function isSlow(module: string, name: string): boolean {
  const builtin = process.getBuiltinModule(module) as Record<string, unknown>;
  const isClass = /^[A-Z]/.test(name);
  return SLOW_BUILTINS.includes(module) && typeof builtin[name] === 'function' && !isClass;
}

/** `assetsDir` names the folders of what loads late. */
export async function buildInto(
  folder: string,
  { assetsDir = 'assets', settings }: { assetsDir?: string; settings?: BuildSettings | undefined } = {},
): Promise<void> {
  const { build } = await import('vite');
  const license = { fileName: 'licenses.json' };
  const given = (values: object) => ({ MAKER_SETTINGS: JSON.stringify(values) });
  await Promise.all([
    build({
      root: join(root, 'src/renderer'),
      configFile: join(root, 'vite.config.ts'),
      logLevel: 'error',
      build: { outDir: join(folder, 'interface'), assetsDir, license },
      // No page has a use for the key.
      define: settings && {
        ...given({ ...settings, dashscopeKey: '' }),
        'import.meta.env.SERVICES': JSON.stringify(new URL(settings.serviceHost).origin),
      },
    }),
    build({
      configFile: false,
      logLevel: 'error',
      plugins: [builtinsByName],
      define: settings && given(settings),
      // The keyring brings a binary, which can't be bundled; `ws` looks for two, and does without.
      ssr: { noExternal: true, external: ['ws', '@napi-rs/keyring'] },
      build: {
        ssr: true,
        outDir: join(folder, 'main'),
        assetsDir,
        license,
        target: 'esnext',
        sourcemap: true,
        rolldownOptions: {
          input: {
            main: join(root, 'src/main/main.ts'),
            'usage-thread': join(root, 'src/main/boxes/usage/sample-thread.ts'),
            'store-thread': join(root, 'src/main/backup/contents/store/thread.ts'),
          },
          output: {
            sourcemapExcludeSources: true,
            // As seen from where the bundle lies in a package, and in `dist`.
            sourcemapPathTransform: (path) => path.replace(/^(\.\.[\\/])+/, '../../'),
          },
        },
      },
    }),
    build({
      configFile: false,
      logLevel: 'error',
      build: {
        outDir: folder,
        emptyOutDir: false,
        license,
        target: 'esnext',
        lib: {
          entry: join(root, 'src/bridge/page/preload.ts'),
          formats: ['iife'],
          name: 'preload',
          fileName: () => 'preload.js',
        },
      },
    }),
  ]);
}

/** Manifest and resources of one distribution. The offline one carries the engine; beside it the online one would read as unknown. */
function layOutDistribution(folder: string, distribution: Distribution, ingredients: Ingredients): void {
  const { settings, release, publishedInstallers = {} } = ingredients;
  const checkout = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  const [name, version] = [checkout.name, ingredients.version ?? checkout.version];
  mkdirSync(folder, { recursive: true });
  const manifest = { name, version, quorvelDistribution: { schemaVersion: 1, distribution } };
  writeFileSync(join(folder, 'package.json'), `${JSON.stringify(manifest, null, 2)}\n`);
  const resources = join(folder, 'resources');
  cpSync(join(root, 'resources'), resources, { recursive: true });
  writeFileSync(join(resources, 'retired-factory-v072.json'), JSON.stringify(settings.retiredDefaults));
  packFactoryBundle(resources);
  const offline = distribution === 'offline';
  layOutRelease(release, resources, offline);
  const { mirrors, updateKey } = settings;
  const installerSha256 = offline ? installerDigests(release) : publishedInstallers;
  writeFileSync(
    join(resources, 'engine-release.json'),
    JSON.stringify({ ref: release.ref, installerSha256, mirrors, updateKey }),
  );
}

/**
 * Answers the application's own folder: the one with its manifest. The code lies beside it. What a maker provides goes
 * into a new folder apart, which no start of this checkout reads, and which the caller removes.
 */
export async function buildApplication(distribution: Distribution, ingredients?: Ingredients): Promise<string> {
  // The bundler reads paths as addresses, which end at these signs.
  const sign = /[#?]/.exec(root)?.[0];
  if (sign) {
    console.error(`Quorvel can't be built in a folder whose path has "${sign}" in it. Move or rename ${root}`);
    process.exit(1);
  }
  const code = ingredients ? join(dist, 'maker') : dist;
  const { settings } = ingredients ?? {};
  // Nobody reads the key offline, so that edition doesn't carry it.
  await buildCode(code, settings && (distribution === 'offline' ? { ...settings, dashscopeKey: '' } : settings));
  const application = ingredients ? mkdtempSync(join(code, `${distribution}-`)) : join(code, distribution);
  layOutDistribution(
    application,
    distribution,
    ingredients ?? { settings: BUILD_SETTINGS, release: await checkoutEngine() },
  );
  return application;
}

/** The engine's stand-in, made into a release like any other. */
export async function checkoutEngine(engineRef?: string): Promise<EngineRelease> {
  const folder = join(dist, 'engine');
  await buildEnginePayload(folder, engineRef);
  return readRelease(folder, engineRef);
}

if (import.meta.main) for (const distribution of ['offline', 'online'] as const) await buildApplication(distribution);
