import { all, type Off, onWindowEvent } from '../window-events.ts';

const AGAIN_AFTER_MS = 30_000;
const INPUTS = ['keydown', 'pointerdown', 'pointermove', 'wheel', 'voice:heard'] as const;
/** A click or a key stays active for five seconds. */
const ACTIVE_MS = 4000;

/** Tells the main process now and then that somebody is at the window. One that was only opened is nobody's yet. */
export function noteUse(): Off {
  let told = -AGAIN_AFTER_MS;
  function tell(): void {
    if (performance.now() - told < AGAIN_AFTER_MS || !navigator.userActivation.hasBeenActive) return;
    told = performance.now();
    window.ostrelAPI.authNoteUse().catch(() => {}); // refused while the login is being changed
  }
  // A framed page, as the office's, keeps its events to itself.
  const timer = setInterval(() => navigator.userActivation.isActive && tell(), ACTIVE_MS);
  return all(() => clearInterval(timer), ...INPUTS.map((input) => onWindowEvent(input, tell)));
}
