/*
 * Draws the key fields of a credential section in two layouts: cards for the vendors and a plain
 * list for the tools. Both hand `editor.keys` to their fields and disable them while the editor
 * commits a route. The vendors' cards are filtered by visibility and may edit another variable
 * than their key, depending on `editor.local`; the tools' rows do neither.
 */
import { useState } from 'react';
import { personalCredentialSlot } from '../../../shared/models/provider-keys.ts';
import { useI18n } from '../../i18n/index.ts';
import {
  BrandLogo,
  type CredentialSection,
  isVisibleCredentialEntry,
  KeyField,
  type RouteEditor,
} from '../../providers/index.ts';
import { useStore } from '../../store.ts';
import { UnusedKey } from './unused-key.tsx';

interface KeySectionProps {
  section: CredentialSection;
  editor: RouteEditor;
}

/**
 * Boils the state down to yes or no: `undefined` alone means that no commit is under way.
 */
const useIsCommitting = (editor: RouteEditor) => useStore(editor.state, ({ committing }) => committing !== undefined);

/** A card for each vendor's key. */
export function VendorKeys({ section, editor }: KeySectionProps) {
  const { t } = useI18n();
  const values = useStore(editor.keys.values);
  const disabled = useIsCommitting(editor);
  // A card that is shown only for its value must not vanish under the hand that empties it.
  const [typedIn, setTypedIn] = useState<ReadonlySet<string>>(new Set());
  // Keys are added to `typedIn` and never taken out, so a card that was typed in stays until the
  // section unmounts.
  const shown = section.items.filter(({ key }) => typedIn.has(key) || isVisibleCredentialEntry(key, values[key]));
  return (
    <section className="key-section">
      <h3>{t(section.title)}</h3>
      <div className="cards">
        {shown.map(({ key, label, hint, vendor = key }) => {
          // If `label` has no translation, the vendor's text stands in, and an item without a
          // `vendor` falls back on its key.
          const name = t(label, { defaultValue: t(vendor) });
          // The field and the `UnusedKey` notice must get the same variable, because the notice
          // looks up the value under it.
          const variable = editor.local ? personalCredentialSlot(key) : key;
          return (
            <div key={key} className="card">
              <KeyField
                keys={editor.keys}
                variable={variable}
                label={
                  <span className="ends">
                    <BrandLogo provider={key} size={20} />
                    {name}
                  </span>
                }
                placeholder={name}
                help={t(hint)}
                disabled={disabled}
                onTyped={() => setTypedIn(new Set(typedIn).add(key))}
              />
              <UnusedKey editor={editor} variable={variable} />
            </div>
          );
        })}
      </div>
    </section>
  );
}

/**
 * Shows the section's items unfiltered, so there is no need to remember which were typed in. An
 * item of type `text` gets a plain field.
 */
export function ToolKeys({ section, editor }: KeySectionProps) {
  const { t } = useI18n();
  const disabled = useIsCommitting(editor);
  return (
    <section className="key-section">
      <h2>{t(section.title)}</h2>
      <div className="list">
        {section.items.map(({ key, label, hint, type }) => (
          <KeyField
            key={key}
            across
            keys={editor.keys}
            variable={key}
            plain={type === 'text'}
            label={t(label)}
            placeholder={t(label)}
            help={t(hint)}
            disabled={disabled}
          />
        ))}
      </div>
    </section>
  );
}
