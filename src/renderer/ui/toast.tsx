import { createStore, useStore } from '../store.ts';
import { Button, IconButton } from './button.tsx';
import { type Tone, toneIcons } from './feedback.tsx';
import { Icon } from './icon.tsx';

interface ToastOptions {
  /** A toast with the same id is replaced, not repeated. */
  id?: string;
  tone?: Tone;
  action?: { label: string; run(): void };
  /** How long it stays; null: until it is dismissed. */
  durationMs?: number | null;
}

interface Toast extends ToastOptions {
  id: string;
  text: string;
}

const SHOWN_MS = 5000;
/** A timer that is to wait for longer doesn't wait at all. */
const LONGEST_MS = 2 ** 31 - 1;

const toasts = createStore<readonly Toast[]>([]);
let count = 0;
const timers = new Map<string, ReturnType<typeof setTimeout>>();

/** Says what was just done, if the screen doesn't show it already; the same words stand there once. Gives the id that takes it away. */
export function toast(text: string, options: ToastOptions = {}): string {
  const id = options.id ?? `toast-${++count}`;
  const next = { ...options, id, text };
  toasts.update((all) =>
    all.some((one) => one.id === id)
      ? all.map((one) => (one.id === id ? next : one))
      : [...all.filter((one) => one.text !== text || one.action), next],
  );
  countDown(id, options.durationMs);
  return id;
}

export function dismissToast(id: string): void {
  keep(id);
  toasts.update((all) => all.filter((one) => one.id !== id));
}

function countDown(id: string, duration: number | null = SHOWN_MS) {
  keep(id);
  if (duration === null) return;
  timers.set(
    id,
    setTimeout(() => dismissToast(id), Math.min(duration, LONGEST_MS)),
  );
}

function keep(id: string) {
  clearTimeout(timers.get(id));
  timers.delete(id);
}

/** Where toasts appear; mounted once. A toast that is pointed at or holds the focus stays. */
export function Toasts({ closeLabel }: { closeLabel: string }) {
  const shown = useStore(toasts);
  return (
    <div className="toasts" role="status" aria-live="polite">
      {shown.map(({ id, text, tone = 'info', action, durationMs }) => (
        // biome-ignore lint/a11y/noStaticElementInteractions: the events only make it stay.
        <div
          key={id}
          className={`toast ${tone}`}
          onPointerMove={() => keep(id)} // A mouse that rests where it appears doesn't point at it.
          onPointerLeave={() => countDown(id, durationMs)}
          onFocus={() => keep(id)}
          onBlur={() => countDown(id, durationMs)}
        >
          <Icon name={toneIcons[tone]} />
          <span className="fill">{text}</span>
          {action && (
            <Button
              size="small"
              onClick={() => {
                dismissToast(id);
                action.run();
              }}
            >
              {action.label}
            </Button>
          )}
          <IconButton icon="close" label={closeLabel} onClick={() => dismissToast(id)} />
        </div>
      ))}
    </div>
  );
}
