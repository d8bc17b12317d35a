/**
 * Makes a package that people install, in `dist/packages`: for Debian, on this machine's architecture, or for Windows.
 *
 *     npm run package                          the offline edition, with the engine inside
 *     npm run package -- --online              the edition with accounts; leaves also a folder for each mirror
 *     npm run package -- --windows --engine …  an installer, made with Debian's nsis; goes with --online too
 *
 *     --engine FOLDER         an engine's release, laid out as `engine-release.ts` says; else the stand-in
 *     --settings FILE         the maker's own: JSON with any of the names in `src/shared/build-settings.ts`
 *     --version 1.2.3         of this package; else that of `package.json`
 *     --skills FOLDER         for the marketplace: a folder for each skill, with its SKILL.md
 *     --announcements FILE    the notices that the online edition shows
 *     --to FOLDER             in place of `dist/packages`
 *     --sign COMMAND          signs each program and library of the Windows package: the file's name is put behind it
 *     --quick                 packs the installer for Windows in a tenth of the time, into twice the size: for trials
 *     --key KEY.pem           signs the package as an update; --notes TEXT says what is new
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { buildApplication } from './build.ts';
import { printHelp } from './help.ts';
import { makePackage } from './package/debian.ts';
import { offerUpdate, prepareMirrors } from './package/mirror-folders.ts';
import { type Order, readOrder } from './package/order.ts';
import { emptySettings } from './package/settings.ts';
import { makeInstaller } from './windows/installer.ts';

async function carryOut(order: Order): Promise<void> {
  const packages = order.folder;
  const online = order.distribution === 'online';
  const mirrors = online ? await prepareMirrors(order, join(packages, 'mirrors')) : undefined;
  const application = await buildApplication(order.distribution, {
    ...order,
    publishedInstallers: mirrors?.installerSha256,
  });
  const file = order.windows ? makeInstaller(application, packages, order) : makePackage(application, packages);
  rmSync(application, { recursive: true });
  offerUpdate(file, mirrors?.folders ?? [], order);

  if (order.isStandIn) console.log('The engine inside is the stand-in of this checkout: --engine takes another one.');
  if (online && !order.update) console.log('Nobody who has an older version is offered this one: --key would do that.');
  const empty = emptySettings(order.settings, online);
  if (empty.length > 0) console.log(`Left empty in the settings: ${empty.join(', ')}.`);
  for (const [index, folder] of (mirrors?.folders ?? []).entries())
    console.log(`Copy ${folder}/* to ${order.settings.mirrors[index]}`);
  if (mirrors && mirrors.empty.length > 0)
    console.log(`Empty, to be left out where a mirror has its own: ${mirrors.empty.join(', ')}`);
  console.log(file);
}

try {
  if (process.argv.includes('--help')) printHelp(import.meta.filename);
  else await carryOut(await readOrder(process.argv.slice(2)));
} catch (error) {
  console.error((error as Error).message);
  process.exitCode = 1;
}
