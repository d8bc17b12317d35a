/*
 * Shows how full the agent's memory and the user's profile are, each as a bar with figures and a
 * note. Without data the spreads add nothing, and the defaults of `CapacityBar` draw an empty bar.
 */
import type { AgentMemory } from '../../shared/engine/memory.ts';
import { useI18n } from '../i18n/index.ts';
import { Icon, type IconName, Progress } from '../ui/index.ts';

/** Without data yet, the bars keep their place. */
export function CapacityCards({ data }: { data?: AgentMemory }) {
  const { t, locale } = useI18n();
  const counted = (count: number, key: string) => `${count.toLocaleString(locale)} ${t(key, { count })}`;
  return (
    <div className="meters">
      <CapacityBar
        icon="data"
        label={t('memory.agentMemory')}
        {...data?.memory}
        note={data && counted(data.memory.entries.length, 'memory.memories')}
      />
      <CapacityBar
        icon="user"
        label={t('memory.userProfile')}
        {...data?.user}
        note={data && counted(data.stats.totalSessions, 'memory.sessions')}
      />
    </div>
  );
}

interface CapacityProps {
  icon: IconName;
  label: string;
  /**
   * Absent until the data is there; 0 of 1 then gives 0 percent without a division by zero.
   */
  charCount?: number;
  charLimit?: number;
  note?: string;
}

function CapacityBar({ icon, label, charCount = 0, charLimit = 1, note }: CapacityProps) {
  const { t, locale } = useI18n();
  // 1850 of 2200 characters give 84, which warns; 2300 would give 105 and is capped at 100. The
  // limits are exclusive: 70 is still fine, 90 still only a warning.
  const percent = Math.min(100, Math.round((charCount * 100) / charLimit));
  const figures = { used: charCount.toLocaleString(locale), limit: charLimit.toLocaleString(locale), percent };
  // `note` also tells whether there is data: without it the figures are left out, and a no-break
  // space holds the line open.
  return (
    <section className="meter">
      <Icon name={icon} />
      <h2>{label}</h2>
      <bdi className="num soft">{note && t('memory.capacity', figures)}</bdi>
      <Progress label={label} value={percent} tone={percent > 90 ? 'bad' : percent > 70 ? 'warn' : 'ok'} />
      <span className="note soft" dir="auto">
        {note ?? '\u00a0'}
      </span>
    </section>
  );
}
