/*
 * Puts a small button on the page that opens the bench panel in a dialog. The bench is held here
 * and not in the panel, so the dialog's closing can reach the call that the panel shows.
 */
import { useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Button, Dialog } from '../../ui/index.ts';
import { BenchPanel } from './panel.tsx';
import { useBench } from './use-bench.ts';

/** The test bench inside of the application. Closing it hangs up. */
export default function RealtimeVoiceDevControl({ blocked }: { blocked: boolean }) {
  const { t } = useI18n();
  const bench = useBench();
  const [open, setOpen] = useState(false);
  const title = t('voice.modes.title');
  function close(): void {
    // This component stays when its dialog closes, so the call has to be ended by hand.
    bench.stop();
    setOpen(false);
  }
  return (
    <>
      <Button kind="quiet" size="small" icon="wrench" data-tip={title} onClick={() => setOpen(true)}>
        {t('voice.bench.tag')}
      </Button>
      <Dialog open={open} onClose={close} title={title} closeLabel={t('voice.dismiss')}>
        <BenchPanel bench={bench} blocked={blocked} />
      </Dialog>
    </>
  );
}
