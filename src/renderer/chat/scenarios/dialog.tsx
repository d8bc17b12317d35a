/*
 * Shows one scenario in a modal, with its instruction open for editing, and passes the text to the
 * chat's draft through `filling`. `ScenarioDialog` picks the view from `filling.conflict`:
 * `Details` while there is none, `Replacing` while the user must decide between two texts. Neither
 * view holds state about the attempt, so a change in `filling` alone switches between them. An
 * effect moves the focus after each such switch, finding its element by a `data-place` mark.
 */
import { useEffect, useId, useRef } from 'react';
import { AppModal, AppModalTitle, Banner, Button, Field, Form, IconButton, TextArea } from '../../ui/index.ts';
import { type Copy, copy } from './copy.ts';
import type { Conflict, CopyLanguage, WorkScenarioTarget, WorkScenarioText } from './types.ts';
import type { useFill } from './use-fill.ts';

interface ScenarioDialogProps {
  locale: CopyLanguage;
  scenario: WorkScenarioText;
  /** The instruction as the user has edited it. */
  text: string;
  /**
   * Called on each change, an emptied field included; the owner holds the text and hands it back
   * as `text`.
   */
  onEdit(text: string): void;
  filling: ReturnType<typeof useFill>;
  /**
   * Runs for the buttons of the details and also when the modal is closed in another way, as long
   * as no conflict is shown.
   */
  onBack(): void;
  onReturnToChat(): void;
}

/**
 * Both views put `hintId` on their footer hint, so the modal's description and the focus lookup
 * work whichever of them is shown.
 */
type StepProps = ScenarioDialogProps & { words: Copy; hintId: string };

/** One scenario; when the chat has a draft already, the question about that takes its place. */
export function ScenarioDialog(props: ScenarioDialogProps) {
  const { conflict, keep } = props.filling;
  const hintId = useId();
  const step = { ...props, words: copy[props.locale], hintId };

  const status = conflict?.status;
  // Remembers across renders whether the last effect run saw a conflict, which tells a return from
  // the question apart from a first opening.
  const hadConflict = useRef(false);
  useEffect(() => {
    // Focus goes to the title on opening, to the keep button when a conflict appears or its status
    // changes, and back to the fill button once the conflict is gone. Keeping the draft is thus
    // the choice a stray Enter makes, not replacing it. The ref must be updated after `place` is
    // worked out, or the return would look like an opening.
    const place = status ? 'keep' : hadConflict.current ? 'fill' : 'title';
    hadConflict.current = status !== undefined;
    // The lookup starts from the hint's id and climbs to the enclosing '.dialog', so marks
    // elsewhere in the page are not hit. If either is absent, the focus stays where it is.
    const frame = requestAnimationFrame(() => {
      const dialog = document.getElementById(hintId)?.closest('.dialog');
      dialog?.querySelector<HTMLElement>(`[data-place="${place}"]`)?.focus();
    });
    // A status that changes before the frame comes cancels the older request, so it can't take the
    // focus afterwards.
    return () => cancelAnimationFrame(frame);
  }, [status, hintId]);

  // While a conflict is shown, closing the modal means keeping the draft and returns to the
  // details; without one it leaves the scenario.
  return (
    <AppModal open onOpenChange={conflict ? keep : props.onBack} className="scenario" describedBy={hintId}>
      {conflict ? <Replacing {...step} conflict={conflict} /> : <Details {...step} />}
    </AppModal>
  );
}

function Details({ locale, scenario, text, onEdit, filling, onBack, onReturnToChat, words, hintId }: StepProps) {
  const formId = useId();
  const { target } = filling;
  // Spaces and line breaks alone count as blank, but the text itself is passed on untrimmed.
  const blank = text.trim() === '';
  const section = (name: 'needs' | 'output' | 'boundary') => (
    <section>
      <h3>{words[name]}</h3>
      <p className="soft">{scenario[name]}</p>
    </section>
  );
  // The fill button stands in the footer, outside the form, and submits it through `formId`. Blank
  // text doesn't disable the button: the field shows its error, and the submit handler stops
  // before `filling.fill`. An unavailable target does disable it, and the handler checks for that
  // as well.
  return (
    <>
      <header lang={locale}>
        <AppModalTitle className="fill" tabIndex={-1} data-place="title">
          {scenario.title}
        </AppModalTitle>
        <IconButton icon="close" label={words.close} onClick={onBack} />
      </header>
      <div className="body" lang={locale}>
        <p className="soft">{scenario.desc}</p>
        <TargetLine target={target} words={words} />
        <div className="two">
          {section('needs')}
          {section('output')}
        </div>
        <Form id={formId} onSubmit={() => blank || !target?.available || filling.fill(text)}>
          <Field label={words.editor} error={blank ? words.blank : undefined}>
            <TextArea rows={6} value={text} onChange={(event) => onEdit(event.target.value)} />
          </Field>
        </Form>
        {section('boundary')}
        {!target?.available && (
          <Banner
            tone="bad"
            actions={
              <Button size="small" onClick={onReturnToChat}>
                {words.returnChat}
              </Button>
            }
          >
            {words.unavailable}
          </Banner>
        )}
      </div>
      <footer lang={locale}>
        <span id={hintId} className="fill note soft">
          {words.hint}
        </span>
        <Button onClick={onBack}>{words.back}</Button>
        <Button type="submit" form={formId} kind="primary" data-place="fill" disabled={!target?.available}>
          {words.prepare}
        </Button>
      </footer>
    </>
  );
}

function Replacing({
  locale,
  text,
  filling,
  conflict,
  onReturnToChat,
  words,
  hintId,
}: StepProps & { conflict: Conflict }) {
  // The draft is no longer in the state the user was asked about, so replacing is disabled until a
  // new attempt has been made.
  const changed = conflict.status === 'changed';
  const available = filling.target?.available;
  const side = (heading: string, shown: string) => (
    <section>
      <h3>{heading}</h3>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long text scrolls by keyboard too. */}
      <pre tabIndex={0} dir="auto">
        {shown}
      </pre>
    </section>
  );
  // After a change, the extra button either calls `fill` again, which tries with the draft's
  // present revision, or leads back to the chat when the target is gone. The old text shown is the
  // draft's live text for as long as it can be read.
  return (
    <>
      <header lang={locale}>
        <AppModalTitle>{words.conflict}</AppModalTitle>
      </header>
      <div className="body" lang={locale}>
        <TargetLine target={filling.target} words={words} />
        {changed && <Banner tone="bad">{available ? words.changed : words.unavailable}</Banner>}
        <div className="two versus">
          {side(words.old, conflict.currentText)}
          {side(words.next, conflict.incomingText)}
        </div>
      </div>
      <footer lang={locale}>
        <span id={hintId} className="fill note soft">
          {words.replaceHint}
        </span>
        <Button kind="quiet" onClick={filling.keep}>
          {words.cancel}
        </Button>
        <Button data-place="keep" onClick={filling.keep}>
          {words.keep}
        </Button>
        {changed && (
          <Button onClick={available ? () => filling.fill(text) : onReturnToChat}>
            {available ? words.recheck : words.returnChat}
          </Button>
        )}
        <Button kind="primary" disabled={changed} onClick={filling.replace}>
          {words.replace}
        </Button>
      </footer>
    </>
  );
}

/**
 * Names the chat that would be filled, in both views, since it may differ from the tab chosen
 * meanwhile. Without a request there is no target and nothing is shown.
 */
function TargetLine({ target, words }: { target: WorkScenarioTarget | null; words: Copy }) {
  if (!target) return null;
  return (
    <p>
      {words.target + words.colon}
      <strong>
        <bdi>{target.title}</bdi>
      </strong>
      <br />
      <span className="note soft">{`${target.profileLabel} · ${target.connectionLabel}`}</span>
    </p>
  );
}
