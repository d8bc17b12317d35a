/*
 * Shows two lists for an SSH host, the installed skills and those on offer, with one search over
 * both and a category filter for the offers. `useSshSkills` holds the data and makes the requests,
 * while this component keeps just the tab, the search and the category. Installing starts from an
 * offer's card; uninstalling starts from the description that an installed card opens, and goes
 * through a question first.
 */
import { useState } from 'react';
import type { ShippedSkill } from '../../../shared/skills/records.ts';
import { useI18n } from '../../i18n/index.ts';
import {
  Badge,
  Banner,
  Button,
  Card,
  Choice,
  Empty,
  IconButton,
  SearchInput,
  Skeleton,
  useConfirm,
} from '../../ui/index.ts';
import { Description } from '../unified/description.tsx';
import { useSshSkills } from './use-ssh-skills.ts';

/**
 * The fields that installed and offered skills share, so one search and one card body serve both.
 */
type Facts = Pick<ShippedSkill, 'name' | 'description' | 'category'>;

const About = ({ category, description }: Facts) => (
  <>
    {category && <p className="note faint">{category}</p>}
    {description && <p className="soft">{description}</p>}
  </>
);

/** What is installed on the SSH host, and what its engine offers. */
export function SshSkills({ profile, revision }: { profile: string; revision: string }) {
  const { t } = useI18n();
  const skills = useSshSkills(profile, revision);
  const [confirm, question] = useConfirm();
  const [tab, setTab] = useState<'installed' | 'browse'>('installed');
  const [search, setSearch] = useState('');
  const [category, setCategory] = useState('');
  const { installed, offered, detail, underWay } = skills;
  // The hooks stand above this return because React needs the same ones on each render. Tab,
  // search and category therefore survive while the skeleton is shown.
  if (skills.loading) return <Skeleton />;

  // An empty search matches each skill, since any string includes the empty one.
  const matches = ({ name, description, category }: Facts) =>
    [name, description, category].some((text) => text.toLowerCase().includes(search.toLowerCase()));
  // Compares without regard to case: with "Poem" installed, an offered "poem" gets the badge and
  // no install button.
  const isInstalled = (name: string) => installed.some((skill) => skill.name.toLowerCase() === name.toLowerCase());
  // Empty categories are dropped because '' is the state's value for no filter and stands for
  // "all" among the buttons.
  const categories = [...new Set(offered.map((skill) => skill.category))].filter(Boolean).sort();
  const browsing = tab === 'browse';

  async function askToUninstall(name: string): Promise<void> {
    const [title, text] = [t('skills.uninstall'), t('skills.uninstallConfirm', { name })];
    // Needs no catch of its own: `uninstall` turns a failed request into a toast.
    if (await confirm({ title, text, confirmLabel: title, danger: true })) await skills.uninstall(name);
  }

  // `underWay` holds one name, so only the button of that skill turns busy.
  const offer = (name: string) =>
    isInstalled(name) ? (
      <Badge>{t('skills.installedBadge')}</Badge>
    ) : (
      <Button size="small" busy={underWay === name} onClick={() => skills.install(name)}>
        {t(underWay === name ? 'skills.installing' : 'skills.install')}
      </Button>
    );
  // The category narrows the offers alone; a choice made there has no effect on the installed tab.
  // Offers are keyed by category and name, which lets one name appear in two categories.
  const cards = browsing
    ? offered
        .filter((skill) => matches(skill) && (!category || skill.category === category))
        .map((skill) => (
          <Card key={`${skill.category}/${skill.name}`} title={skill.name} end={offer(skill.name)}>
            <About {...skill} />
          </Card>
        ))
    : installed.filter(matches).map((skill) => (
        <Card key={skill.path} title={skill.name} onOpen={() => skills.open(skill)}>
          <About {...skill} />
        </Card>
      ));
  // Tells a search without hits from a host without skills; for the offers one text covers both
  // cases.
  const noneInstalled = search
    ? (['skills.noMatchingInstalled', 'skills.noMatchingHint'] as const)
    : (['skills.noInstalled', 'skills.noInstalledHint'] as const);
  const [emptyKey, hintKey] = browsing
    ? (['skills.noBrowseResults', 'skills.noBrowseResultsHint'] as const)
    : noneInstalled;
  // Counts the whole lists, not the matches: with 12 installed and 2 found, the label still says
  // 12.
  const tabs = [
    { value: 'installed', label: `${t('skills.installedTab')} (${installed.length})` },
    { value: 'browse', label: `${t('skills.browseTab')} (${offered.length})` },
  ] as const;

  // The empty state is held back while an error is shown, because a list may then be empty only
  // for want of an answer. Pressing the active category again clears the filter.
  return (
    <>
      {skills.error && (
        <Banner
          tone="bad"
          reveal
          actions={<IconButton icon="close" label={t('common.close')} onClick={skills.clearError} />}
        >
          {skills.error}
        </Banner>
      )}
      <div className="ends">
        <Choice value={tab} onChange={setTab} label={t('skills.title')} options={tabs} />
        <SearchInput
          value={search}
          onChange={setSearch}
          label={t(browsing ? 'skills.search' : 'skills.filterInstalled')}
        />
        <IconButton icon="refresh" label={t('skills.refresh')} onClick={skills.load} />
      </div>
      {browsing && categories.length > 0 && (
        <div className="tools">
          {['', ...categories].map((name) => (
            <Button
              key={name}
              kind="quiet"
              aria-pressed={name === category}
              onClick={() => setCategory(name === category ? '' : name)}
            >
              {name || t('skills.all')}
            </Button>
          ))}
        </div>
      )}
      {cards.length > 0 && <div className="cards">{cards}</div>}
      {cards.length === 0 && !skills.error && (
        <Empty icon="search" title={t(emptyKey)}>
          {t(hintKey)}
        </Empty>
      )}
      {detail && (
        <Description
          title={detail.skill.name}
          text={detail.text}
          onClose={skills.close}
          footer={
            <Button busy={underWay === detail.skill.name} onClick={() => askToUninstall(detail.skill.name)}>
              {t(underWay === detail.skill.name ? 'skills.removing' : 'skills.uninstall')}
            </Button>
          }
        />
      )}
      {question}
    </>
  );
}
