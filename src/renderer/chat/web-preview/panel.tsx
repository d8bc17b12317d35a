/*
 * Shows the web preview's panel: address bar, controls, the page's screen, and the banners and
 * questions that belong to it. One preview object is made at the mount and holds the state; the
 * handlers change its store or send it commands, and the panel renders what the store then says.
 * Addresses come in through `destination` or the form and both end in `preview.navigate`, while
 * the address reached goes back out through `onVisit`. Unmounting closes the preview.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Banner, Button, Empty, IconButton, InputGroup, SidePanel } from '../../ui/index.ts';
import { usePanelWidth } from '../panel-width.ts';
import { typedAddress } from './address.ts';
import type { InspectResult } from './inspector.ts';
import { PageQuestion } from './page-dialog.tsx';
import { createPreview } from './preview.ts';
import { PreviewScreen } from './screen.tsx';
import './web-preview.css';

const MIN_PANEL_WIDTH = 320;
const WIDTH_STORAGE_KEY = 'ostrel:webPreviewWidth';

interface WebPreviewPanelProps {
  /** Each new record sends the page there. */
  destination: { url: string };
  /**
   * Only handed on to the screen; the panel keeps its state and its preview either way.
   */
  inSight: boolean;
  /** It was opened by its button. */
  takesFocus: boolean;
  /** A page is shown at this address. */
  onVisit(url: string): void;
  onClose(): void;
  /** The one given at the mount counts. */
  onInspectElement(result: InspectResult): void;
}

export function WebPreviewPanel(props: WebPreviewPanelProps) {
  const { destination, inSight, takesFocus, onClose, onVisit, onInspectElement } = props;
  const { t } = useI18n();
  const width = usePanelWidth(WIDTH_STORAGE_KEY, MIN_PANEL_WIDTH, 470);
  // Created in the initializer, so renders don't make further previews. That is also why a later
  // `onInspectElement` isn't picked up.
  const [preview] = useState(() => createPreview(onInspectElement));
  const state = useStore(preview.store);
  const { refused, loadError, dialog } = state;
  const address = useRef<HTMLInputElement>(null);
  // Searches only the `aside` around the address field, so a field elsewhere in the window, such
  // as the chat's, is never focused by mistake.
  const inPanel = (selector: string) => address.current?.closest('aside')?.querySelector<HTMLElement>(selector);
  const focusPage = () => inPanel('textarea')?.focus();

  // Depends on the record and not on its `url`: a new record with the same address navigates
  // again.
  useEffect(() => preview.navigate(destination.url), [preview, destination]);
  // The effect itself does nothing; `close` is returned as its cleanup and runs at the unmount.
  useEffect(() => preview.close, [preview]);
  // Calls the latest `onVisit` without being a dependency, so a parent that passes a new function
  // doesn't get the same address reported again.
  const visit = useEffectEvent(onVisit);
  useEffect(() => {
    // Empty until there is a page, and then there is nothing to report.
    if (state.currentUrl) visit(state.currentUrl);
  }, [state.currentUrl]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only at its opening.
  useEffect(() => {
    // Whoever opens it wants to go somewhere.
    if (takesFocus)
      requestAnimationFrame(() => {
        address.current?.focus();
        address.current?.select();
      });
  }, []);

  const openOutside = (url: string) => void window.ostrelAPI.openExternal(url);
  const header = (
    <>
      <form
        onSubmit={(event) => {
          // Without this the submit would load the app's own window anew.
          event.preventDefault();
          const url = typedAddress(state.inputUrl);
          if (url) preview.navigate(url);
        }}
      >
        <InputGroup
          ref={address}
          icon="globe"
          className="code"
          spellCheck={false}
          aria-label={t('chat.webPreview.address')}
          placeholder={t('chat.webPreview.address')}
          value={state.inputUrl}
          onMouseDown={(event) => {
            // Only the first left press selects the whole address. Once the field has the focus,
            // presses place the caret as usual.
            if (event.button !== 0 || event.currentTarget === document.activeElement) return;
            event.preventDefault(); // The press would put its caret into the old address.
            event.currentTarget.focus();
            event.currentTarget.select();
          }}
          onChange={(event) => preview.change({ inputUrl: event.target.value })}
        />
      </form>
      <div>
        <IconButton
          icon="arrow"
          className="back"
          label={t('chat.webPreview.back')}
          disabled={!state.canGoBack}
          onClick={() => preview.send({ type: 'back' })}
        />
        <IconButton
          icon="arrow"
          className="forward"
          label={t('chat.webPreview.forward')}
          disabled={!state.canGoForward}
          onClick={() => preview.send({ type: 'forward' })}
        />
        <IconButton
          icon="refresh"
          className="turns-while-busy"
          label={t('chat.webPreview.reload')}
          aria-busy={state.isLoading}
          onClick={preview.reload}
        />
        <IconButton
          icon="aim"
          label={t('chat.webPreview.inspect')}
          aria-pressed={state.isInspecting}
          onClick={() => {
            preview.change({ isInspecting: !state.isInspecting });
            // `state` is still that of the render in which the button was pressed, so false here
            // means that inspecting has just been switched on.
            if (!state.isInspecting) focusPage(); // Escape must reach the picker.
          }}
        />
        <span className="fill" />
        <IconButton icon="open" label={t('chat.webPreview.external')} onClick={() => openOutside(state.currentUrl)} />
        <IconButton icon="close" label={t('chat.webPreview.close')} onClick={onClose} />
      </div>
    </>
  );
  // The banner tests for null, so even an empty refused address would show it. Opening outside is
  // offered for `http`, `https` and `mailto` alone: an `ftp:` address is shown without the button.
  // Load errors and dialogs are siblings of the screen, which therefore stays mounted while they
  // come and go. If the page is gone, that message takes precedence over a load error.
  return (
    <SidePanel {...width} label={t('panels.web.title')} className="web-preview" header={header}>
      {refused !== null && (
        <Banner
          tone="warn"
          actions={
            <IconButton icon="close" label={t('common.close')} onClick={() => preview.change({ refused: null })} />
          }
        >
          <p>{t('panels.web.refused')}</p>
          <p className="code cut" data-tip={refused}>
            {refused}
          </p>
          {/^(?:https?|mailto):/i.test(refused) && (
            <Button size="small" onClick={() => openOutside(refused)}>
              {t('chat.webPreview.external')}
            </Button>
          )}
        </Banner>
      )}
      <div className="stage-of-page">
        <PreviewScreen preview={preview} inSight={inSight} onLeave={() => address.current?.select()} />
        {(loadError || state.gone) && (
          <div className="load-error" role="alert">
            <Empty icon="alert" title={t('common.errorTitle')}>
              {state.gone ? t('panels.web.failed') : loadError?.description}
              <span className="code">{loadError?.url ?? state.currentUrl}</span>
              <Button onClick={preview.reload}>{t('chat.webPreview.reload')}</Button>
            </Empty>
          </div>
        )}
        {dialog && (
          <PageQuestion
            dialog={dialog}
            onAnswer={(accept, text) => {
              // Moves the focus while the dialog still exists; if its focused field were removed
              // first, the focus would fall back to the document's body.
              focusPage();
              preview.change({ dialog: null });
              // Cancelling comes through here too, with `accept` false and an empty text, so the
              // page gets its answer either way.
              preview.send({ type: 'answer', accept, text });
            }}
          />
        )}
      </div>
    </SidePanel>
  );
}
