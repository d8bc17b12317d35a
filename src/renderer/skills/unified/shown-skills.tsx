/*
 * Puts the skills page together: search and filter tools, the import panel, notices, the installed
 * and marketplace lists, and the dialogs. The loaded lists and the box's view are merged and
 * filtered by `listsOf` on each draw, so rows are derived and not kept as state. Installing,
 * updating, removing and importing all go through `run`, which admits one action per profile and
 * reloads the lists after a success. Copying a managed skill goes through its own dialog and
 * reloads by itself. Search, source and the open import panel belong to the caller and change
 * through `onView`.
 */
import { useState } from 'react';
import type { ManagedSkill } from '../../../shared/boxes/managed-skill-view.ts';
import type { PlazaCatalogItem, SkillCatalogEntry } from '../../../shared/skills/records.ts';
import { useI18n } from '../../i18n/index.ts';
import { Banner, Button, Choice, IconButton, SearchInput, Skeleton, useConfirm, useRowLimit } from '../../ui/index.ts';
import { useLatest } from '../../use-latest.ts';
import { failureText, rejection } from '../failure-text.ts';
import { installAskingForPlugins } from '../plugin-question.tsx';
import { skillInWords } from '../shipped.ts';
import { CopyDialog } from './copy-dialog.tsx';
import { Description, type SkillText } from './description.tsx';
import { ImportPanel } from './import-panel.tsx';
import { listsOf, type Source, sourceKeys, sources, titleOf } from './lists.ts';
import { Notices } from './notices.tsx';
import { CuratedRow, InstalledSkillRow, ManagedSkillRow } from './rows.tsx';
import { Section } from './section.tsx';
import { isImport, useActions } from './use-actions.ts';
import { useManaged } from './use-managed.ts';
import { useSkillLists } from './use-skill-lists.ts';

/**
 * Held by the parent, so it outlives this component, which is unmounted whenever the page is
 * hidden.
 */
export interface View {
  search: string;
  source: Source;
  importOpen: boolean;
}

interface ShownSkillsProps {
  profile: string;
  revision: string;
  view: View;
  onView(changes: Partial<View>): void;
}

/** Lives for one showing of the page, so that no late reply reaches the next. */
export function ShownSkills({ profile, revision, view, onView }: ShownSkillsProps) {
  const { t } = useI18n();
  const api = window.ostrelAPI;
  const { search, source, importOpen } = view;
  const [loaded, load] = useSkillLists(profile);
  // An empty profile goes to the list and install calls as it is; the box's view and the visible
  // texts use `default` instead.
  const [managed, readManaged] = useManaged(profile || 'default');
  const [description, setDescription] = useState<SkillText>();
  // The context is kept as it was when the dialog opened, to notice later that the box's view has
  // moved on.
  const [copy, setCopy] = useState<{ skill: ManagedSkill; context: string }>();
  const [confirm, question] = useConfirm();
  // Two separate counters: asking for a description must not invalidate a file choice that is
  // still open, nor the other way round.
  const [beginChoosing, beginDescribing] = [useLatest(), useLatest()];
  // The open description closes because its text may belong to a skill that was just replaced or
  // removed. The load is returned, not merely started, so that the action stays busy until the
  // lists are read again.
  const { busy, run, messages, say } = useActions(profile, () => {
    setDescription(undefined);
    return load();
  });
  const copyContext = managed.context;
  // Setting state while drawing makes React draw again at once, so a dialog for an outdated
  // context isn't shown. It can't loop, since `copy` is then undefined.
  if (copy && copy.context !== copyContext) setCopy(undefined);
  const lists = listsOf(
    { ...loaded, installed: loaded.installed.map((skill) => skillInWords(skill, t)) },
    managed,
    source,
    search,
  );
  const [limit, more] = useRowLimit(lists.curatedRows.length, search);

  // `name` is what the row buttons compare with the running action: an update passes the installed
  // skill's name, a fresh install the item's title.
  const install = (item: PlazaCatalogItem, verb: 'installed' | 'updated', name: string) =>
    run({
      verb,
      name,
      version: item.version,
      request: () => installAskingForPlugins((agreed) => api.installFromPlaza(item, profile, agreed), confirm),
    });

  // Nothing is marked as running while the question is open. Should another action have begun for
  // the profile by the time of the answer, `run` drops this one.
  async function remove({ name }: SkillCatalogEntry): Promise<void> {
    const [title, text] = [t('skills.uninstallConfirm', { name }), t('skills.uninstallText')];
    if (await confirm({ title, text, confirmLabel: t('skills.uninstall'), danger: true }))
      await run({ verb: 'removed', name, request: () => api.uninstallSkill(name, profile, revision) });
  }

  async function importFrom(choice: Promise<string>): Promise<void> {
    // Taken before the wait: if a second choice begins while the first is open, only the second
    // one's path is imported.
    const isCurrent = beginChoosing();
    // `say` returns nothing, so a failed choice leaves `path` undefined and ends at the next line,
    // with its message already shown in the import panel.
    const path = await choice.catch((failure) => say({ importError: failureText(rejection(failure)) }));
    if (!path || !isCurrent()) return;
    const install = (agreed?: string[]) => api.importLocalSkill(path, profile, agreed);
    // Leaving out `name` is what makes this an import for `isImport`: failures then go to the
    // import panel, and the notice takes the name from the reply.
    await run({ verb: 'installed', request: () => installAskingForPlugins(install, confirm) });
  }

  async function describe(skill: SkillCatalogEntry): Promise<void> {
    // Clicking skill A and then B drops A's reply, even if it comes last; otherwise A's text would
    // replace B's.
    const isNewest = beginDescribing();
    // A refusal and a failure mean the same to the reader.
    const text = await api.getSkillContent(skill.path, revision, profile).catch(() => '');
    if (!isNewest()) return;
    if (text) setDescription({ title: titleOf(skill), text });
    else say({ error: t('skills.loadFailed') });
  }

  // A copy doesn't pass through `run`, so it has to clear the old error, withdraw the offer to go
  // to the chat and start the reload itself. The dialog closes without waiting for that reload.
  function copied(): void {
    setCopy(undefined);
    say({ notice: t('skills.managedCopied'), canUseInstalled: false, error: undefined });
    void load();
  }

  // Any state other than failed or partial reads as pending here. That does no harm for a settled
  // view, because this is drawn only when `managedInDoubt` holds.
  const managedState =
    managed.state === 'failed' ? (
      <Banner tone="bad">{t('skills.managedReadFailed')}</Banner>
    ) : (
      <p className="note soft" role="status">
        {t(managed.state === 'partial' ? 'skills.managedPartial' : 'skills.managedPending')}
      </p>
    );
  const retry = (
    <Button size="small" onClick={load}>
      {t('skills.retry')}
    </Button>
  );
  // A search of mere spaces counts as none, so the headings keep their unfiltered counts.
  const searching = search.trim() !== '';

  // The refresh button is only `aria-disabled`, which keeps its focus but doesn't stop clicks; the
  // handler checks `loading` itself. Every reload sets `loading` again, so marketplace rows go
  // back to `awaited` and lose their buttons until both lists have been read.
  return (
    <>
      <p className="soft">{t('skills.unifiedIntro')}</p>
      <div className="tools">
        <SearchInput label={t('skills.search')} value={search} onChange={(next) => onView({ search: next })} />
        <Button icon="upload" aria-expanded={importOpen} onClick={() => onView({ importOpen: !importOpen })}>
          {t('skills.import')}
        </Button>
        <IconButton
          icon="refresh"
          label={t('skills.refresh')}
          aria-disabled={loaded.loading}
          onClick={() => loaded.loading || void Promise.all([load(), readManaged()])}
        />
      </div>
      {importOpen && (
        <ImportPanel
          disabled={busy !== undefined}
          importing={isImport(busy)}
          error={messages.importError}
          onPath={importFrom}
        />
      )}
      <div className="spread">
        <span className="note soft">{t('skills.installEnvironment', { profile: profile || 'default' })}</span>
        <span className="ends">
          <span className="note soft" aria-hidden>
            {t('skills.sourceFilter')}
          </span>
          <Choice
            label={t('skills.sourceFilter')}
            value={source}
            onChange={(next) => onView({ source: next })}
            options={sources.map((value) => ({ value, label: t(sourceKeys[value]) }))}
          />
        </span>
      </div>
      <Notices messages={messages} unread={lists.installedFailed ? loaded.installedError : undefined} />
      <Section
        kind="installed"
        count={lists.installed}
        searching={searching}
        state={
          loaded.loading && lists.installed.shown === 0 ? <Skeleton rows={3} /> : lists.managedInDoubt && managedState
        }
        empty={search ? t('skills.noInstalledMatch', { query: search }) : t('skills.noInstalled')}
      >
        {lists.managedRows.map((skill) => (
          <ManagedSkillRow
            key={skill.id}
            row={skill}
            onCopy={copyContext ? () => setCopy({ skill, context: copyContext }) : undefined}
          />
        ))}
        {lists.installedRows.map((row) => (
          <InstalledSkillRow
            key={row.skill.path}
            row={row}
            busy={busy}
            onUpdate={(update) => install(update, 'updated', row.skill.name)}
            onDescribe={() => describe(row.skill)}
            onRemove={() => remove(row.skill)}
          />
        ))}
      </Section>
      <Section
        kind="curated"
        count={lists.curated}
        searching={searching}
        state={
          source === 'all' && loaded.catalogError && <Banner actions={retry}>{t('skills.catalogUnavailable')}</Banner>
        }
        empty={search ? t('skills.noCuratedMatch', { query: search }) : t('skills.noCurated')}
        more={more}
      >
        {lists.curatedRows.slice(0, limit).map((item) => (
          <CuratedRow
            key={`${item.name} ${item.url}`}
            item={item}
            place={loaded.loading ? 'awaited' : loaded.installedError ? 'unknown' : 'known'}
            busy={busy}
            onInstall={() => install(item, 'installed', titleOf(item))}
          />
        ))}
      </Section>
      {copy && <CopyDialog {...copy} onClose={() => setCopy(undefined)} onCopied={copied} />}
      {description && <Description {...description} onClose={() => setDescription(undefined)} />}
      {question}
    </>
  );
}
