/*
 * Shows one bundle in a dialog and lets the user remove it. The caller's marker gives the heading
 * at once, while the full detail is read by name and profile and takes the place of a spinner.
 * Removal asks first, then uninstalls, and either hands over to `onRemoved` or shows the reason in
 * the dialog. `Contents` and `Members` only draw what was read.
 */
import { useEffect, useState } from 'react';
import type { BundleDetail, BundleMarker, BundleSource } from '../../../shared/skills/records.ts';
import { useI18n } from '../../i18n/index.ts';
import {
  AppModal,
  AppModalTitle,
  Badge,
  Banner,
  Button,
  Facts,
  IconButton,
  Spinner,
  useConfirm,
} from '../../ui/index.ts';
import { failureText, rejection } from '../failure-text.ts';

/**
 * Also used on the cards. Any source other than 'user' gets the factory badge.
 */
export function SourceBadge({ source }: { source: BundleSource }) {
  const { t } = useI18n();
  return <Badge>{t(source === 'user' ? 'extensions.badgeUser' : 'extensions.badgeFactory')}</Badge>;
}

interface BundleDialogProps {
  bundle: BundleMarker;
  profile: string;
  onClose(): void;
  /** Also when the dialog was closed while the removal ran. */
  onRemoved(): Promise<void>;
}

/** What a bundle holds, and the way to remove it. */
export function BundleDialog({ bundle, profile, onClose, onRemoved }: BundleDialogProps) {
  const { t } = useI18n();
  const { name, version, source } = bundle;
  const [detail, setDetail] = useState<BundleDetail>();
  const [removing, setRemoving] = useState(false);
  const [confirm, question] = useConfirm();
  const [error, setError] = useState<string>();

  // Depends on the single values, not on the `bundle` object, so a new object with the same values
  // causes no second read.
  useEffect(() => {
    // Stands in when the read fails or finds nothing. Its empty lists end the spinner and lead to
    // the sentence for an empty bundle.
    const fromCard = { name, version, source, skills: [], plugins: [] };
    window.ostrelAPI.getBundleDetail(name, profile).then(
      (read) => setDetail(read ?? fromCard),
      () => setDetail(fromCard),
    );
  }, [name, version, source, profile]);

  async function remove(): Promise<void> {
    // Nothing has changed yet at this point, so a refusal needs no undoing.
    const agreed = await confirm({
      title: t('extensions.confirmDelete'),
      text: t(source === 'user' ? 'extensions.confirmDeleteHint' : 'extensions.factoryDeleteHint'),
      confirmLabel: t('extensions.delete'),
      danger: true,
    });
    if (!agreed) return;
    setRemoving(true);
    setError(undefined);
    // A rejected call is turned into the same shape as a reported failure, so both take one path
    // below.
    const result = await window.ostrelAPI
      .uninstallBundle(name, profile)
      .catch((failure) => ({ success: false as const, ...rejection(failure) }));
    // `removing` stays true here: the button remains busy until the caller takes the dialog away,
    // and a second removal can't be started from it meanwhile.
    if (result.success) return onRemoved();
    setError(t('extensions.removeFailed') + failureText(result));
    setRemoving(false);
  }

  // For a factory bundle the description of the marker replaces the one that was read, so the
  // dialog says the same as its card. If the marker has none, no description is shown.
  return (
    <AppModal open onOpenChange={onClose}>
      <header>
        <AppModalTitle className="fill cut">
          <bdi>{bundle.displayName || name}</bdi> <SourceBadge source={source} />
        </AppModalTitle>
        <IconButton icon="close" label={t('extensions.close')} onClick={onClose} />
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long text scrolls by keyboard too. */}
      <div className="body bundle-body" tabIndex={0}>
        {error && <Banner tone="bad">{error}</Banner>}
        {detail ? (
          <Contents detail={source === 'factory' ? { ...detail, description: bundle.description } : detail} />
        ) : (
          <Spinner label={t('common.loading')} />
        )}
      </div>
      <footer>
        <Button icon="trash" busy={removing} onClick={remove}>
          {t(removing ? 'extensions.deleting' : 'extensions.delete')}
        </Button>
      </footer>
      {question}
    </AppModal>
  );
}

/**
 * The sentence for an empty bundle needs both lists to be empty. With no skills and two plugins,
 * only the plugins' heading appears, with "(2)" after it.
 */
function Contents({ detail: { description, publisher, version, skills, plugins } }: { detail: BundleDetail }) {
  const { t } = useI18n();
  return (
    <>
      {description && <p className="soft">{description}</p>}
      <Facts
        facts={[
          [t('extensions.publisher'), publisher],
          [t('extensions.version'), `v${version}`],
        ]}
      />
      {skills.length + plugins.length === 0 && <p className="soft">{t('extensions.detailEmpty')}</p>}
      <Members heading={t('extensions.skillsHeading')} members={skills} />
      <Members heading={t('extensions.pluginsHeading')} members={plugins} />
    </>
  );
}

function Members({
  heading,
  members,
}: {
  /**
   * The heading comes translated; the number of members is added here.
   */
  heading: string;
  members: { slug?: string; name: string; description?: string }[];
}) {
  // Without members the heading is left out too.
  if (members.length === 0) return null;
  return (
    <section className="stack bundle-contents">
      <h3>{`${heading} (${members.length})`}</h3>
      <ol>
        {members.map(({ slug, name, description }) => (
          <li key={slug ?? name}>
            <bdi>{name}</bdi>
            {description && <p className="soft">{description}</p>}
          </li>
        ))}
      </ol>
    </section>
  );
}
