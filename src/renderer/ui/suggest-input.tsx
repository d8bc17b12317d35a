/*
 * Lets free text be typed while a list of suggestions opens beneath it. The caller owns the text;
 * the component only keeps what the list is filtered by and which option is highlighted, and
 * derives the options and whether the list is open from that on each render. Focus stays in the
 * field, so the keys are handled there and the highlight is an index, not a focused element.
 */
import { Popover } from 'radix-ui';
import { type KeyboardEvent, type ReactNode, useId, useRef, useState } from 'react';
import { classes } from './classes.ts';
import { InputGroup, type InputGroupProps } from './input-group.tsx';

interface Suggestion {
  value: string;
  /** Shown in place of the value. */
  label?: string;
  note?: ReactNode;
}

interface SuggestInputProps extends Omit<InputGroupProps, 'value' | 'onChange'> {
  value: string;
  onChange(value: string): void;
  suggestions: readonly (string | Suggestion)[];
  /** A suggestion was taken; `onChange` has been told before. */
  onPick?(value: string): void;
}

/** A provider may list thousands of models; typing finds the rest. */
const MOST_SHOWN = 200;

/**
 * Blank text matches everything, because every string includes the empty one. The cut comes after
 * the filter, so entries beyond it can still be found by typing.
 */
function matching(suggestions: SuggestInputProps['suggestions'], typed: string): Suggestion[] {
  const wanted = typed.trim().toLowerCase();
  return suggestions
    .map((one) => (typeof one === 'string' ? { value: one } : one))
    .filter(({ value, label }: Suggestion) => [value, label].some((text) => text?.toLowerCase().includes(wanted)))
    .slice(0, MOST_SHOWN);
}

/**
 * Being one constant function, it runs when an option becomes the active one, not on each render.
 * React also calls it with null when the option loses the ref.
 */
const reveal = (option: HTMLElement | null) => void option?.scrollIntoView({ block: 'nearest' });

/** A text field that takes any text and offers some. A press or the arrows show all; typing narrows them down. */
export function SuggestInput({ value, onChange, suggestions, onPick, onKeyDown, onBlur, ...rest }: SuggestInputProps) {
  const id = useId();
  const anchor = useRef<HTMLDivElement>(null);
  // Undefined means closed, and `at` is -1 while nothing is highlighted. The filter is kept apart
  // from the value so that a filled field can still offer everything.
  const [list, setList] = useState<{ filter: string; at: number }>();
  const shown = list ? matching(suggestions, list.filter) : [];
  const open = shown.length > 0;
  const at = list?.at ?? -1;
  const active = shown[at];

  function pick(picked: string) {
    setList(undefined);
    onChange(picked);
    onPick?.(picked);
  }

  function onKey(event: KeyboardEvent<HTMLInputElement>) {
    // While an input method composes, Enter and the arrows belong to it.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      event.preventDefault();
      const filter = open && list ? list.filter : '';
      const count = matching(suggestions, filter).length;
      const from = active ? at : -1;
      // Wraps at both ends. With 5 options, down goes from -1 to 0 and from 4 to 0; up goes from
      // -1 or 0 to 4 and from 3 to 2.
      setList({ filter, at: event.key === 'ArrowDown' ? (from + 1) % count : (from > 0 ? from : count) - 1 });
    } else if (event.key === 'Enter' && active) {
      event.preventDefault();
      pick(active.value);
    } else {
      // With nothing highlighted the typed text stands, and the caller's handler still gets the
      // Enter.
      if (event.key === 'Enter') setList(undefined);
      onKeyDown?.(event);
    }
  }

  return (
    <Popover.Root open={open} onOpenChange={() => setList(undefined)}>
      <Popover.Anchor ref={anchor}>
        <InputGroup
          spellCheck={false}
          {...rest}
          role="combobox"
          aria-autocomplete="list"
          aria-expanded={open}
          aria-controls={open ? id : undefined}
          aria-activedescendant={active && `${id}-${at}`}
          value={value}
          onChange={(event) => {
            // Drops the highlight, since the same index could mean another option in the narrowed
            // list.
            setList({ filter: event.target.value, at: -1 });
            onChange(event.target.value);
          }}
          onClick={() => setList(list ?? { filter: '', at: -1 })}
          onKeyDown={onKey}
          onBlur={(event) => {
            // Pressing an option doesn't get here: the list prevents the default of mousedown, so
            // it is still open when the click arrives.
            setList(undefined);
            onBlur?.(event);
          }}
        />
      </Popover.Anchor>
      <Popover.Portal>
        <Popover.Content
          id={id}
          role="listbox"
          className="menu suggestions"
          align="start"
          sideOffset={4}
          collisionPadding={8}
          // The focus never leaves the text.
          onOpenAutoFocus={(event) => event.preventDefault()}
          onCloseAutoFocus={(event) => event.preventDefault()}
          onMouseDown={(event) => event.preventDefault()}
          onInteractOutside={(event) => anchor.current?.contains(event.target as Node) && event.preventDefault()}
          // A dialog forbids scrolling to all that isn't inside it.
          onWheel={(event) => event.stopPropagation()}
        >
          {shown.map((option, index) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/useFocusableInteractive: the text field has the keys.
            <div
              key={option.value}
              id={`${id}-${index}`}
              ref={index === at ? reveal : undefined}
              role="option"
              aria-selected={index === at}
              className="row"
              onClick={() => pick(option.value)}
            >
              <bdi className={classes('fill cut', !option.label && rest.className)}>{option.label ?? option.value}</bdi>
              {option.note && <span className="note faint">{option.note}</span>}
            </div>
          ))}
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}
