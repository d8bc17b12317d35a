/*
 * Asks the window, by an event, to go to the tools or skills page for the box's profile, and
 * closes the settings if that was taken up.
 */
import { useState } from 'react';
import { Banner, Button, Icon } from '../../ui/index.ts';
import { raise } from '../../window-events.ts';
import { useSettings } from '../settings-data.ts';
import type { Box } from './use-box.ts';
import { useWords } from './words.ts';

/** Leaves the settings for the page on which the box's tools or skills stand among the others. */
export function ViewLink({ box, target }: { box: Box; target: 'tools' | 'skills' }) {
  const { say } = useWords();
  const { close } = useSettings();
  const [refused, setRefused] = useState(false);
  function view(): void {
    const taken = raise('navigation:goto', { target, profile: box.profile });
    // When nobody took the event the settings stay open, since the banner that says so stands in
    // them. A later try that succeeds clears it.
    setRefused(!taken);
    if (taken) close?.();
  }
  return (
    <>
      {refused && <Banner tone="bad">{say('viewFailed')}</Banner>}
      <div className="ends">
        <Button disabled={!box.sameProfile} onClick={view}>
          {say(`view.${target}`)}
          <Icon name="arrow" className="mirror" />
        </Button>
      </div>
    </>
  );
}
