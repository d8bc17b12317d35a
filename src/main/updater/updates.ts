/*
 * Looks for a newer signed release, downloads it into one folder and hands it out for installing
 * only after proving it again. check() sets `offered`, download() fetches that release and records
 * it as `downloaded`, and provedPackage() vouches for the recorded one. The page learns of
 * progress through `send`, while callers get plain results.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { UpdateCheckResult } from '../../bridge/channels/app.ts';
import type { SendEvent } from '../../bridge/index.ts';
import { cmpSemver } from '../../shared/semver.ts';
import type { MakerMirrors } from '../roots/index.ts';
import { downloadRelease, fetchRelease, isWhole, UpdateFailure, type UpdateFailureCode } from './download.ts';
import { isSignedRelease, type SignedRelease, STABLE_ARM64_PACKAGE, updateTarget } from './feed.ts';
import type { ProvedPackage } from './package-manager.ts';

interface UpdateParts {
  version: string;
  /** Holds the one downloaded package, and nothing else. */
  folder: string;
  maker(): Promise<MakerMirrors>;
  downloadsUnasked(): Promise<boolean>;
  send: SendEvent;
  explain(code: UpdateFailureCode): string;
}

export type Updates = ReturnType<typeof createUpdates>;

/** Finds and fetches the next version, and tells the page how far it is. */
export function createUpdates({ version, folder, maker, downloadsUnasked, send, explain }: UpdateParts) {
  let offered: SignedRelease | undefined;
  // Set only once downloadRelease() has succeeded; cleared before a new attempt, when the offer is
  // gone, or when the file no longer proves whole.
  let downloaded: SignedRelease | undefined;
  let downloading: Promise<boolean> | undefined;

  async function check(): Promise<UpdateCheckResult> {
    // Outside of the try, as the catch needs the mirrors: if maker() fails, check() rejects.
    const settings = await maker();
    try {
      const release = await fetchRelease(settings);
      offered = cmpSemver(release.version, version) > 0 ? release : undefined;
      if (!offered) {
        downloaded = undefined; // installed, or withdrawn by the maker
        // A running download still writes into the folder, so it is left alone then.
        if (!downloading) await rm(folder, { recursive: true, force: true });
        return { status: 'up-to-date' };
      }
      send('update-available', { version: release.version, releaseNotes: release.notes });
      // A release that is already here goes through download() again, whatever the setting, so
      // that 'update-downloaded' can follow the new 'update-available'. The check doesn't wait for
      // it.
      if (downloaded?.sha256 === release.sha256 || (await downloadsUnasked())) void download();
      return { status: 'available', version: release.version };
    } catch (error) {
      console.error('[updater] Desktop update check failed:', error);
      const mirror = updateTarget() === 'arm64' && settings.mirrors[0];
      const manualDownloadUrl = mirror ? `${mirror}/updates/${STABLE_ARM64_PACKAGE}` : null;
      // Nobody is sent to fetch by hand from a mirror that has just offered a forgery.
      return error instanceof UpdateFailure && error.code === 'signature'
        ? { status: 'failed', manualDownloadUrl: null, reason: explain(error.code) }
        : { status: 'failed', manualDownloadUrl };
    }
  }

  async function fetchOffered(): Promise<boolean> {
    // Kept for the whole run: a check() in the meantime may change `offered`, but what gets
    // recorded is what was fetched.
    const release = offered;
    try {
      if (!release) throw new UpdateFailure('unreachable');
      downloaded = undefined;
      const { mirrors } = await maker();
      await downloadRelease(release, mirrors, folder, (percent) => send('update-download-progress', { percent }));
      downloaded = release;
      send('update-downloaded');
      return true;
    } catch (error) {
      console.error('[updater] Download failed:', error);
      // Whatever isn't an UpdateFailure is reported as 'unwritable'.
      send('update-error', explain(error instanceof UpdateFailure ? error.code : 'unwritable'));
      return false;
    }
  }

  function download(): Promise<boolean> {
    // Callers during a run share its promise and result. Once it settles the field is cleared, so
    // the next call tries anew.
    downloading ??= fetchOffered().finally(() => (downloading = undefined));
    return downloading;
  }

  /** The downloaded package, proved anew: it has lain where any of the user's programs can write. */
  async function provedPackage(): Promise<ProvedPackage | undefined> {
    const release = downloaded;
    if (!release) return undefined;
    const file = join(folder, release.file);
    if (isSignedRelease(release, updateTarget(), (await maker()).updateKey) && (await isWhole(file, release)))
      return { file, version: release.version, size: release.size, sha256: release.sha256 };
    downloaded = undefined;
    return undefined;
  }

  // An older package doesn't count as downloaded: with 1.1.0 on disk and 1.2.0 offered, the
  // digests differ.
  const offer = () => offered && { version: offered.version, downloaded: downloaded?.sha256 === offered.sha256 };

  return { check, offer, download, provedPackage };
}
