import { useEffect, useEffectEvent, useState } from 'react';
import { Field, Switch } from '../ui/index.ts';

interface StoredSwitchProps {
  label: string;
  help?: string;
  /** Said when it couldn't be read or written. */
  failure: string;
  read(): Promise<boolean>;
  /** Answers the position that is stored now. */
  write(on: boolean): Promise<boolean>;
}

/** A switch that the main process keeps. It shows only what is stored, and can't be used before that is known. */
export function StoredSwitch({ label, help, failure, read, write }: StoredSwitchProps) {
  const [on, setOn] = useState<boolean>();
  const [phase, setPhase] = useState<'saving' | 'failed'>();

  const load = useEffectEvent(() => read().then(setOn, () => setPhase('failed')));
  useEffect(() => void load(), []);

  async function turn(next: boolean): Promise<void> {
    if (phase === 'saving') return;
    setPhase('saving');
    try {
      setOn(await write(next));
      setPhase(undefined);
    } catch {
      setPhase('failed'); // it stays where it was
    }
  }

  return (
    <Field across label={label} help={help} error={phase === 'failed' && failure}>
      {/* While it saves it isn't disabled: it would lose the focus. Before it is known it only keeps its room. */}
      <Switch
        checked={on ?? false}
        disabled={on === undefined}
        aria-busy={phase === 'saving'}
        style={{ visibility: on === undefined && !phase ? 'hidden' : undefined }}
        onChange={turn}
      />
    </Field>
  );
}
