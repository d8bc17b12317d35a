/*
 * Shows a profile's toolsets with a switch for each, next to tabs that lead to the MCP servers and
 * the skills. A switch moves at once through a local wish, while `handleToggle` saves the change,
 * reads the toolsets again and then drops the wish. What has been read therefore has the last
 * word, also after a refusal. The MCP tab opens another page through its callback, and the skills
 * tab only points to where they are found.
 */
import { useCallback, useState } from 'react';
import type { Toolset } from '../../shared/engine/toolsets.ts';
import { useI18n } from '../i18n/index.ts';
import { refusalOf } from '../refusal.ts';
import { Banner, Button, Empty, Icon, type IconName, LoadFailure, PageFrame, Switch } from '../ui/index.ts';
import { useReading } from '../use-reading.ts';
import './tools.css';

/**
 * Keyed by the toolset's key. A key that is not listed gets the wrench where the rows are drawn.
 */
const ICONS: Record<string, IconName> = {
  web: 'search',
  x_search: 'chat',
  browser: 'globe',
  terminal: 'terminal',
  file: 'folder',
  code_execution: 'code',
  computer_use: 'laptop',
  vision: 'eye',
  image_gen: 'image',
  video_gen: 'play',
  tts: 'sound',
  skills: 'puzzle',
  memory: 'data',
  session_search: 'history',
  clarify: 'question',
  delegation: 'fork',
  cronjob: 'clock',
  moa: 'people',
  todo: 'check',
};

interface ToolsProps {
  profile: string;
  visible: boolean;
  onBrowseMcps(): void;
  onBrowseSkills(): void;
}

export function Tools({ profile, visible, onBrowseMcps, onBrowseSkills }: ToolsProps) {
  const { t } = useI18n();
  // In practice never 'mcp': the tab handler calls `onBrowseMcps` for it and leaves the current
  // tab as it is.
  const [tab, setTab] = useState<'tools' | 'mcp' | 'skills'>('tools');
  const {
    value: toolsets,
    failure,
    reload,
  } = useReading(
    useCallback(() => window.ostrelAPI.getToolsets(profile), [profile]),
    { wanted: visible },
  );
  /** Shown in place of what was read, until the file has been read again. */
  const [wishes, setWishes] = useState<Record<string, { enabled: boolean } | undefined>>({});
  // An empty string means that there is nothing to report.
  const [error, setError] = useState('');

  async function handleToggle({ key }: Toolset, enabled: boolean) {
    // A new object for each press, because its identity tells later which press it belongs to.
    const wish = { enabled };
    setWishes((all) => ({ ...all, [key]: wish }));
    setError('');
    // Three outcomes: undefined when saved, '' when the answer is false, and the text from
    // `refusalOf` when the call rejects.
    const refusal = await window.ostrelAPI
      .setToolsetEnabled(key, enabled, profile)
      .then((done) => (done ? undefined : ''), refusalOf);
    // Must compare with undefined, since '' is a failure too: one without a reason, which gets the
    // general sentence.
    if (refusal !== undefined) setError(refusal || t('tools.toolsetNotSaved'));
    // Awaited before the wish goes, or the switch would jump back to the old value until the new
    // one arrived. It also runs after a refusal, which returns the switch to what is stored.
    await reload();
    // Drops the wish only if it is still this one. If the user switches on and then off before the
    // first call ends, the first call finds the second's object here and leaves it, so the switch
    // stays off.
    setWishes((all) => (all[key] === wish ? { ...all, [key]: undefined } : all));
  }

  // The count beside the title is blank until the toolsets have been read.
  const tabs = [
    {
      value: 'tools',
      label: (
        <>
          {t('tools.title')} <span className="faint">{toolsets?.length}</span>
        </>
      ),
    },
    { value: 'mcp', label: t('tools.mcpServers') },
    { value: 'skills', label: t('navigation.skills') },
  ] as const;
  return (
    <PageFrame
      className="toolsets"
      title={t('tools.title')}
      description={t('tools.subtitle')}
      tabs={{ value: tab, tabs, onChange: (next) => (next === 'mcp' ? onBrowseMcps() : setTab(next)) }}
      banner={
        failure !== undefined ? (
          <LoadFailure onRetry={reload}>{t('tools.toolsetsLoadFailed')}</LoadFailure>
        ) : (
          error && (
            <Banner tone="bad" reveal>
              {error}
            </Banner>
          )
        )
      }
      loading={tab === 'tools' && !toolsets && failure === undefined}
    >
      {tab === 'skills' ? (
        <Empty icon="puzzle" title={t('skills.unifiedLocation')}>
          <Button onClick={onBrowseSkills}>{t('skills.goToSkills')}</Button>
        </Empty>
      ) : (
        <>
          <p className="note soft">{t('tools.fromNextChat')}</p>
          <div className="pairs">
            {toolsets?.map((toolset) => (
              // biome-ignore lint/a11y/noLabelWithoutControl: the switch is its control.
              <label key={toolset.key} className="row">
                <Icon name={ICONS[toolset.key] ?? 'wrench'} />
                <span className="fill">
                  {t(`tools.${toolset.key}.label`, { defaultValue: toolset.label })}
                  <span className="note soft">
                    {t(`tools.${toolset.key}.description`, { defaultValue: toolset.description })}
                  </span>
                </span>
                <Switch
                  checked={(wishes[toolset.key] ?? toolset).enabled}
                  onChange={(enabled) => handleToggle(toolset, enabled)}
                />
              </label>
            ))}
          </div>
        </>
      )}
    </PageFrame>
  );
}
