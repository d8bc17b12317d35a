/*
 * Shows the update's state as one button, drawn only in states whose look has a sidebar text. The
 * shared store feeds both the label and the click, so the row keeps no state of its own.
 */
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Icon, Spinner } from '../../ui/index.ts';
import { lookOf } from './states.ts';
import { useDesktopUpdate } from './store.ts';

/** The sidebar's button for an update of the application; after a failure it downloads again. */
export function DesktopUpdateRow({ compact }: { compact: boolean }) {
  const { t } = useI18n();
  const updates = useDesktopUpdate();
  const update = useStore(updates);
  const { sidebar, values } = lookOf(update);
  if (!sidebar) return null;
  const text = t(sidebar, values);
  // While downloading, the button is only marked aria-disabled and still takes clicks;
  // handleDesktopUpdate itself returns early in that state.
  const [waits, failed] = [update.state === 'downloading', update.state === 'error'];
  return (
    <button
      type="button"
      className="row"
      aria-disabled={waits || undefined}
      aria-label={update.error ? `${text}: ${update.error}` : text}
      data-tip={update.error || (compact ? text : undefined)}
      onClick={updates.handleDesktopUpdate}
    >
      {waits ? <Spinner /> : <Icon name={failed ? 'alert' : 'download'} className={failed ? 'bad' : 'accent'} />}
      {!compact && <span className="fill num">{text}</span>}
    </button>
  );
}
