import { type KeyboardEvent, type MouseEvent, type SyntheticEvent, useEffect, useRef } from 'react';
import type { HeldKeys } from '../../../shared/web-view.ts';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { keyOwner, keyText } from './keys.ts';
import type { Preview } from './preview.ts';

/** In the field while its menu is open. Half is selected: that offers Copy, and lets "Select all" be noticed. */
const BAIT = '  ';

const held = ({ altKey, ctrlKey, metaKey, shiftKey }: HeldKeys) => ({ altKey, ctrlKey, metaKey, shiftKey });

function pointed(event: MouseEvent) {
  const { left, top } = event.currentTarget.getBoundingClientRect();
  return { x: event.clientX - left, y: event.clientY - top, ...held(event) };
}

interface ScreenProps {
  preview: Preview;
  inSight: boolean;
  /** The page keeps the Tab key, so the keyboard needs another way out. */
  onLeave(): void;
}

/** The page's picture, under an unseen text field that takes pointer, keys and input methods for it. */
export function PreviewScreen({ preview, inSight, onLeave }: ScreenProps) {
  const { t } = useI18n();
  const { send } = preview;
  const canvas = useRef<HTMLCanvasElement>(null);
  const cursor = useStore(preview.store, (state) => state.cursor);

  useEffect(() => {
    const surface = canvas.current;
    if (!surface || !inSight) return;
    preview.screen.draw = (jpeg) => draw(surface, jpeg);
    const sizes = new ResizeObserver(() => {
      preview.show({ width: surface.clientWidth, height: surface.clientHeight, scale: window.devicePixelRatio });
    });
    sizes.observe(surface, { box: 'device-pixel-content-box' }); // Also tells of a screen with another scale.
    return () => {
      sizes.disconnect();
      preview.show(null);
    };
  }, [preview, inSight]);

  function onMouse(action: 'down' | 'up' | 'move', event: MouseEvent<HTMLTextAreaElement>): void {
    const { button, buttons, detail: clicks, currentTarget: field } = event;
    const at = pointed(event);
    if (action === 'down') {
      event.preventDefault();
      field.focus();
      field.style.padding = `${at.y}px 0 0 ${at.x}px`; // An input method shows its choices at the field's caret.
    }
    if (action === 'move' || button === 0) send({ type: 'mouse', action, button, buttons, clicks, ...at });
  }

  function onKey(action: 'down' | 'up', event: KeyboardEvent): void {
    const press = event.nativeEvent;
    const owner = keyOwner(press);
    if (owner === 'window') return;
    event.preventDefault();
    event.stopPropagation();
    const { key, code, keyCode } = press;
    if (owner === 'page') send({ type: 'key', action, key, code, keyCode, text: keyText(press), ...held(press) });
    else if (action === 'down') (owner === 'address' ? onLeave : preview.reload)();
  }

  function onClipboard(command: 'copy' | 'cut', event: SyntheticEvent): void {
    event.preventDefault();
    send({ type: 'edit', command });
  }

  function type(text: string, field: HTMLTextAreaElement): void {
    send({ type: text ? 'text' : 'compose', text });
    field.value = '';
  }

  return (
    <div className="live-page">
      <canvas ref={canvas} />
      <textarea
        aria-label={t('panels.web.page')}
        spellCheck={false}
        autoComplete="off"
        wrap="off"
        style={{ cursor }}
        onPointerDown={(event) => event.button === 0 && event.currentTarget.setPointerCapture(event.pointerId)}
        onMouseDown={(event) => onMouse('down', event)}
        onMouseUp={(event) => onMouse('up', event)}
        onMouseMove={(event) => onMouse('move', event)}
        onWheel={(event) => send({ type: 'wheel', deltaX: event.deltaX, deltaY: event.deltaY, ...pointed(event) })}
        onKeyDown={(event) => onKey('down', event)}
        onKeyUp={(event) => onKey('up', event)}
        onCompositionUpdate={({ data }) => send({ type: 'compose', text: data })}
        onCompositionEnd={({ data, currentTarget }) => type(data, currentTarget)}
        onInput={({ nativeEvent: { inputType, data }, currentTarget }) =>
          inputType === 'insertText' && type(data ?? '', currentTarget)
        }
        onCopy={(event) => onClipboard('copy', event)}
        onCut={(event) => onClipboard('cut', event)}
        onPaste={(event) => {
          event.preventDefault();
          type(event.clipboardData.getData('text/plain'), event.currentTarget);
        }}
        onContextMenu={({ currentTarget: field }) => {
          field.value = BAIT;
          field.setSelectionRange(0, 1);
        }}
        onSelect={({ currentTarget: field }) => {
          if (field.value !== BAIT || field.selectionEnd - field.selectionStart < BAIT.length) return;
          field.value = '';
          send({ type: 'edit', command: 'selectAll' });
        }}
      />
    </div>
  );
}

async function draw(canvas: HTMLCanvasElement, jpeg: string): Promise<void> {
  const picture = await createImageBitmap(new Blob([Uint8Array.fromBase64(jpeg)], { type: 'image/jpeg' }));
  if (canvas.width !== picture.width) canvas.width = picture.width;
  if (canvas.height !== picture.height) canvas.height = picture.height;
  canvas.getContext('2d')?.drawImage(picture, 0, 0);
  picture.close();
}
