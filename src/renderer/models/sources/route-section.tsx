/*
 * Shows the route in force as a summary and turns the same card into its editor on demand. The
 * state lives in the `RouteEditor` store, so `showRouteEditor` can open the card from elsewhere on
 * the page. Much of the rest looks after focus and scrolling as fields come, lock and go. The
 * submit button is there in both forms of the card, which makes it the place where lost focus
 * goes.
 */
import { useEffect, useRef } from 'react';
import { flushSync } from 'react-dom';
import { useI18n } from '../../i18n/index.ts';
import {
  BrandLogo,
  providerLabelKey,
  type RouteEditor,
  RouteFields,
  RouteNotice,
  showsAddress,
} from '../../providers/index.ts';
import { useStore } from '../../store.ts';
import { Badge, Button, Form, LoadFailure, Skeleton, SubmitButton } from '../../ui/index.ts';

/**
 * Ties the section's DOM id to the lookup in `showRouteEditor` and to the `aria-controls` of the
 * buttons that lead here.
 */
export const ROUTE_EDITOR_ID = 'provider-route-editor';

/** Opens the editor and leads there. */
export function showRouteEditor(editor: RouteEditor, atKey = false): void {
  // `flushSync` has React render the opened editor at once; without it the lookup of the key field
  // could still meet the summary.
  flushSync(editor.open);
  const section = document.getElementById(ROUTE_EDITOR_ID);
  const key = atKey && section?.querySelector<HTMLInputElement>('input[name="key"]');
  section?.scrollIntoView({ block: 'start' });
  // The section takes focus thanks to its `tabIndex` of -1, and `preventScroll` leaves the
  // position to the line above.
  section?.focus({ preventScroll: true });
  if (key) key.focus(); // which selects it
}

/** The route in force, and its editor. */
export function RouteSection({ editor, visible }: { editor: RouteEditor; visible: boolean }) {
  const { t } = useI18n();
  const { status, active, draft, editing, committing, saved } = useStore(editor.state);
  // A draft on `auto` shows the fields without anyone opening the editor, while `boxReadOnly`
  // hides them in either case.
  const isEditorShown = !active.boxReadOnly && (editing || draft.provider === 'auto');
  const button = useRef<HTMLButtonElement>(null);

  // A field that is disabled or goes away drops the focus.
  useEffect(() => {
    // Focus on a control that is still enabled is left alone. On a disabled field, or fallen back
    // to the body, it moves to the button.
    if (committing && !document.activeElement?.matches(':enabled')) button.current?.focus({ preventScroll: true });
  }, [committing]);

  // The editor was tall: what it leaves may stand above the window.
  useEffect(() => {
    // Only someone whose focus is on the button is moved, and `nearest` does not scroll if the
    // card is already in full view.
    if (!editing && document.activeElement === button.current)
      button.current?.closest('section')?.scrollIntoView({ block: 'nearest' });
  }, [editing]);

  // These returns stay below the hooks, whose order must not change between renders.
  if (status === 'loading') return <Skeleton rows={1} />;
  if (status === 'unreadable') return <LoadFailure onRetry={editor.load}>{t('providers.loadFailed')}</LoadFailure>;

  function cancel() {
    void editor.cancel();
    // The cancel button goes away together with `editing`, so the focus moves to the one that
    // stays. The effect on `editing` counts on this when it scrolls.
    button.current?.focus();
  }
  // Drops an empty model and an address that is not to be shown, so the dot appears only between
  // two parts.
  const line = [draft.model, showsAddress(draft) && draft.baseUrl].filter(Boolean).join('  ·  ');
  return (
    <section id={ROUTE_EDITOR_ID} className="card" tabIndex={-1} aria-label={t('common.model')}>
      <Form onSubmit={isEditorShown ? editor.completeModelEdit : editor.open}>
        <div className="stack route-head">
          <header className="ends">
            <h2>{t('common.model')}</h2>
            <span className="fill" role="status">
              {saved && <Badge tone="ok">{t('common.saved')}</Badge>}
              {active.boxReadOnly && <Badge>{t('models.box.readOnly')}</Badge>}
            </span>
            {editing && (
              <Button kind="quiet" disabled={committing !== undefined} onClick={cancel}>
                {t('common.cancel')}
              </Button>
            )}
            <SubmitButton
              ref={button}
              kind={isEditorShown ? 'primary' : undefined}
              busy={committing !== undefined}
              disabled={active.boxReadOnly}
            >
              {t(isEditorShown ? 'common.done' : 'common.change')}
            </SubmitButton>
          </header>
          <RouteNotice editor={editor} />
        </div>
        {isEditorShown ? (
          <RouteFields editor={editor} visible={visible} />
        ) : (
          <div className="route-summary">
            <BrandLogo provider={draft.provider} size={36} />
            <div className="fill">
              <bdi>{t(providerLabelKey(draft.provider))}</bdi>
              <p className="soft">
                <span className="code">{line}</span>
              </p>
            </div>
          </div>
        )}
      </Form>
    </section>
  );
}
