/*
 * Connects the channels for skills and bundles to the functions that do the work, grouped by the
 * connection they are answered for. What `http` offers is part of `local` too, with the same
 * functions behind it. A handler checks the connection where its channel names a revision, turns
 * the profile's name into a target where one is needed, and hands over. The pickers give a page
 * only a path, which it sends back in a request of its own.
 */
import type { skillChannels } from '../../bridge/channels/skills.ts';
import type { Handlers, Served } from '../../bridge/index.ts';
import type { Caller, Dialogs } from '../../platform/types.ts';
import type { desktopEn } from '../../shared/i18n/en/desktop.ts';
import { t } from '../../shared/i18n/main-texts.ts';
import type { BundleValidation } from '../../shared/skills/outcomes.ts';
import { inTurn, inWorkroom } from './changing/change.ts';
import { installSkill } from './changing/command-line.ts';
import { importLocalSkill } from './changing/import.ts';
import { installBundle } from './changing/install-bundle.ts';
import { uninstallBundle, uninstallCatalogSkill } from './changing/uninstall.ts';
import { unpackGiven } from './changing/utf8-texts.ts';
import { plazaBases } from './plaza/mirrors.ts';
import { installFromPlaza, plazaCatalog } from './plaza/plaza.ts';
import { getBundleDetail } from './reading/bundle-detail.ts';
import { listSkillCatalog } from './reading/catalog.ts';
import { getSkillContent, listBundledSkills, listInstalledSkills } from './reading/installed.ts';
import { listInstalledBundles } from './reading/markers.ts';
import { validateBundle } from './reading/unpacked-bundle.ts';
import { failureOf } from './refusal.ts';
import { currentSkillEnvironment, type SkillTarget } from './target.ts';

interface SkillDeps {
  resources: string;
  dialogs: Pick<Dialogs, 'file' | 'folder'>;
  /**
   * Asked again for each file dialog, so a change of language shows without new handlers.
   */
  getAppLocale(): string;
  /** Throws unless the connection is still the one that the page means, and has skills. */
  skillConnection(revision?: string): unknown;
}

export function createSkillHandlers({
  resources,
  dialogs,
  getAppLocale,
  skillConnection,
}: SkillDeps): Served<typeof skillChannels> {
  // The target is settled once, before `inTurn`, so the turn and the reader are for the same one.
  function read<T>(profile: string | undefined, reader: (target: SkillTarget) => Promise<T>): Promise<T> {
    const target = currentSkillEnvironment(profile);
    return inTurn(target, () => reader(target));
  }

  async function pickFile(
    { window }: Caller,
    kind: keyof typeof desktopEn.chooser,
    extensions: string[],
  ): Promise<string> {
    // A dialog that ends without a choice gives an empty string, so the page gets a string either
    // way.
    return (await dialogs.file({ window, name: t(`desktop.chooser.${kind}`, getAppLocale()), extensions })) ?? '';
  }

  /** With an engine behind an address, only the two lists are answered, and only to a page that names no revision. */
  const byConnection: Handlers<typeof skillChannels> = {
    'list-installed-skills'(profile, revision) {
      // Without a revision the list is answered unchecked; with one, a connection that no longer
      // fits throws before anything is read.
      if (revision) skillConnection(revision);
      return listInstalledSkills(profile);
    },
    'list-bundled-skills'(revision) {
      if (revision) skillConnection(revision);
      return listBundledSkills();
    },
    'get-skill-content'(path, revision) {
      // Unlike for the lists, the check runs even when no revision is given.
      skillConnection(revision);
      return getSkillContent(path);
    },
    'install-skill'(identifier, profile, revision) {
      // The check comes before the change, so a refusal leaves the profile as it was.
      skillConnection(revision);
      return installSkill(identifier, profile);
    },
    'uninstall-skill'(name, profile, revision) {
      skillConnection(revision);
      return uninstallCatalogSkill(name, currentSkillEnvironment(profile));
    },
  };

  return {
    everywhere: {
      'bundle-list': (profile) => read(profile, listInstalledBundles),
      'bundle-detail': (name, profile) => read(profile, (target) => getBundleDetail(name, target)),
      'bundle-uninstall': (name, profile) => uninstallBundle(name, currentSkillEnvironment(profile)),
    },
    http: byConnection,
    local: {
      ...byConnection,
      'skill-catalog': (profile) => read(profile, listSkillCatalog),
      'skill-import': (path, profile, agreed) => importLocalSkill(path, currentSkillEnvironment(profile), agreed),
      'skill-pick': {
        async fromPage(caller, kind) {
          // The ending `gz` also admits a file such as `notes.gz`, which `takeIn` then refuses, as
          // it takes only `.tar.gz`, `.tgz`, `.tar` and `.zip` for archives.
          if (kind === 'file') return pickFile(caller, 'skillFiles', ['zip', 'gz', 'tgz', 'tar', 'md']);
          // The kind comes from a page, so any other value is turned away at run time, before a
          // dialog opens.
          if (kind !== 'directory') throw new Error('invalid-skill-picker');
          return (await dialogs.folder({ window: caller.window })) ?? '';
        },
      },
      'bundle-install': (archive, profile, agreed) =>
        installBundle(archive, 'user', currentSkillEnvironment(profile), agreed),
      'bundle-validate': validateArchive,
      'bundle-pick': { fromPage: (caller) => pickFile(caller, 'bundleFiles', ['tar.gz', 'tgz', 'tar', 'zip']) },
      'plaza-catalog': async (profile) => plazaCatalog(currentSkillEnvironment(profile), await plazaBases(resources)),
      'plaza-install': async (entry, profile, agreed) =>
        installFromPlaza(entry, currentSkillEnvironment(profile), await plazaBases(resources), agreed),
    },
  };
}

/** In the workroom too: there, what a killed run leaves is found again. */
function validateArchive(archive: string): Promise<BundleValidation> {
  // Unpacked by the same function as for an installation, so the texts are checked as they would
  // be installed. A failure on the way, such as a `SKILL.md` in an unknown encoding, becomes a
  // result with `ok: false` and its reason in `unpacking`; `errors` is then empty.
  return inWorkroom(currentSkillEnvironment(), async (room) => validateBundle(await unpackGiven(archive, room))).catch(
    (error) => ({ ok: false, errors: [], unpacking: failureOf(error) }),
  );
}
