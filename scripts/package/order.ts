/** What `npm run package` was asked for. All that can't work is refused here, before anything is built. */
import { createPrivateKey, createPublicKey } from 'node:crypto';
import { existsSync, readFileSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { BUILD_SETTINGS, type BuildSettings } from '../../src/shared/build-settings.ts';
import { fieldsOf, jsonOf } from '../../src/shared/record.ts';
import { checkoutEngine, type Distribution, dist } from '../build.ts';
import { type EngineRelease, type Installer, readRelease, releaseFaults } from '../engine-release.ts';
import { readSettings, settingFaults } from './settings.ts';

export interface Order {
  /** Where the package is put. */
  folder: string;
  distribution: Distribution;
  windows: boolean;
  /** Of the application. */
  version: string | undefined;
  settings: BuildSettings;
  release: EngineRelease;
  /** The release's, for the package's system. */
  installer: Installer;
  isStandIn: boolean;
  /** A folder of skills for the marketplace. */
  skills: string | undefined;
  /** The notices of the online edition, as JSON. */
  announcements: string | undefined;
  /** With the private key the package is offered as an update. */
  update: { key: string; notes: string } | undefined;
  /** The command that signs a Windows program, which is put behind it. */
  sign: string | undefined;
  /** Packs the installer for Windows in less time. */
  quick: boolean;
}

/** Throws a text that names all that is wrong. */
export async function readOrder(words: string[]): Promise<Order> {
  const { values } = parseArgs({
    args: words,
    options: {
      online: { type: 'boolean', default: false },
      windows: { type: 'boolean', default: false },
      engine: { type: 'string' },
      settings: { type: 'string' },
      skills: { type: 'string' },
      announcements: { type: 'string' },
      version: { type: 'string' },
      key: { type: 'string' },
      notes: { type: 'string', default: '' },
      sign: { type: 'string' },
      quick: { type: 'boolean', default: false },
      to: { type: 'string', default: join(dist, 'packages') },
    },
  });
  const { online, windows, engine, skills, version, key, notes, sign, quick } = values;
  const faults: string[] = [];
  for (const folder of [engine, skills])
    if (folder && !(existsSync(folder) && statSync(folder).isDirectory())) faults.push(`${folder} is no folder`);
  if (key && !online) faults.push('only the online edition is updated: --key goes with --online');
  if (skills && !online) faults.push('only the online edition has a marketplace: --skills goes with --online');
  if (sign && !windows) faults.push('only the Windows installer is signed: --sign goes with --windows');
  if (windows && !engine) faults.push("the stand-in engine isn't made for Windows: --windows goes with --engine");
  if (version && !/^\d+(\.\d+)+$/.test(version)) faults.push(`"${version}" is no version: 1.2.3 would be one`);

  const announcements = values.announcements ? readFileSync(values.announcements, 'utf8') : undefined;
  if (announcements !== undefined && !Array.isArray(fieldsOf(jsonOf(announcements)).announcements))
    faults.push(`${values.announcements} holds no list "announcements"`);

  const settings = values.settings ? readSettings(values.settings) : BUILD_SETTINGS;
  faults.push(...settingFaults(settings, online));
  const privateKey = key && readFileSync(key, 'utf8');
  if (privateKey && !belongTogether(privateKey, settings.updateKey)) faults.push(`${key} doesn't belong to updateKey`);

  const release = engine ? readRelease(engine, settings.engineRef) : await checkoutEngine(settings.engineRef);
  const needs = { installer: windows ? 'install.ps1' : 'install.sh', payload: !online } as const;
  if (engine && existsSync(engine))
    faults.push(...releaseFaults(release, needs).map((fault) => `the engine in ${engine}: ${fault}`));
  if (faults.length > 0)
    throw new Error(`This package couldn't work:\n${faults.map((fault) => `  - ${fault}`).join('\n')}`);

  return {
    ...{
      distribution: online ? 'online' : 'offline',
      windows,
      version,
      settings,
      release,
      installer: needs.installer,
      skills,
      announcements,
      sign,
      quick,
    },
    folder: resolve(values.to),
    isStandIn: !engine,
    update: privateKey ? { key: privateKey, notes } : undefined,
  };
}

function belongTogether(privateKey: string, publicKey: string): boolean {
  const spki = (key: ReturnType<typeof createPublicKey>) => key.export({ type: 'spki', format: 'pem' });
  try {
    return spki(createPublicKey(createPrivateKey(privateKey))) === spki(createPublicKey(publicKey));
  } catch {
    return false;
  }
}
