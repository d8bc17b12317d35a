/*
 * Shows the form pieces twice, in a `Form` on the page and in a `FormDialog`, from one hook that
 * supplies both the fields and the submit function. Each use of the hook has its own state, so
 * typing in one doesn't touch the other. Submitting checks just the name, then shows a toast and,
 * in the dialog, closes it through `onSaved`.
 */
import { useState } from 'react';
import {
  Button,
  Check,
  Field,
  Form,
  FormDialog,
  Input,
  InputGroup,
  SearchInput,
  SecretInput,
  Select,
  SubmitButton,
  SuggestInput,
  Switch,
  TextArea,
  toast,
} from '../index.ts';
import { useWords } from './words.ts';

/**
 * Suggestions may be plain strings or objects with a note; both kinds stand here side by side.
 */
const MODELS = ['atlas-large', 'atlas-small', { value: 'atlas-vision', note: '128K' }, 'borealis-2', 'borealis-mini'];

/** The same fields on a page and in a dialog. */
function useModelForm(onSaved?: () => void) {
  const w = useWords();
  const [name, setName] = useState('');
  const [model, setModel] = useState('');
  const [provider, setProvider] = useState('Atlas');
  const [query, setQuery] = useState('');
  const [standard, setStandard] = useState(true);
  // Holds the error back until the first attempt. With an empty name, `tried && !name &&
  // w.required` is false before it and the message after it; typing one letter makes it false
  // again without another attempt.
  const [tried, setTried] = useState(false);

  function submit() {
    // Has to come before the check of the name, since an attempt that fails is just the one that
    // must show the error.
    setTried(true);
    // Returning nothing is enough here: `useSubmission` looks for invalid fields after the next
    // drawing and moves the focus there. False is for a failure that leaves no error in the form.
    if (!name) return;
    toast(w.saved, { tone: 'ok' });
    onSaved?.();
  }

  // Elements and not a component: one defined in here would be a new type at each drawing, and
  // React would remount the inputs and lose the focus at every letter.
  const fields = (
    <>
      <div className="two">
        <Field label={w.provider}>
          <Select value={provider} onChange={setProvider}>
            <option>Atlas</option>
            <option>Borealis</option>
            <option disabled>Cirrus</option>
          </Select>
        </Field>
        <Field label={w.model}>
          <SuggestInput className="code" value={model} onChange={setModel} suggestions={MODELS} />
        </Field>
        <Field label={w.name} error={tried && !name && w.required}>
          <InputGroup
            value={name}
            onChange={(event) => setName(event.target.value)}
            end={
              <Button size="small" kind="quiet">
                {w.test}
              </Button>
            }
          />
        </Field>
        <Field label={w.key} help={w.local}>
          <SecretInput defaultValue="not-a-key" />
        </Field>
        <Field label={w.search}>
          <SearchInput value={query} onChange={setQuery} />
        </Field>
        <Field label={w.amount}>
          <Input disabled value="12.50" />
        </Field>
      </div>
      <Field label={w.notes}>
        <TextArea rows={2} />
      </Field>
      <Field across label={w.standard}>
        <Check checked={standard} onChange={setStandard} />
      </Field>
    </>
  );
  return { submit, fields };
}

export function Forms() {
  const w = useWords();
  const [on, setOn] = useState(true);
  const [open, setOpen] = useState(false);
  const onPage = useModelForm();
  // `FormDialog` leaves closing after a success to its `onSubmit`, so `onSaved` does it. This
  // state lives in `Forms`, not in the dialog, and so name, model and `tried` outlast closing it.
  const inDialog = useModelForm(() => setOpen(false));
  return (
    <>
      <Form onSubmit={onPage.submit}>
        {onPage.fields}
        <div className="ends">
          <SubmitButton>{w.save}</SubmitButton>
          <Button onClick={() => setOpen(true)}>{w.add}</Button>
        </div>
      </Form>
      <div className="list">
        <Field across label={w.rounded} help={w.local}>
          <Switch checked={on} onChange={setOn} />
        </Field>
      </div>
      <FormDialog
        open={open}
        onClose={() => setOpen(false)}
        title={w.add}
        submitLabel={w.save}
        onSubmit={inDialog.submit}
      >
        {inDialog.fields}
      </FormDialog>
    </>
  );
}
