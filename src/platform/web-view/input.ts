/*
 * Maps one user input to the name and parameters of a single call in the browser's protocol. It
 * sends nothing and keeps no state, so the order and timing of calls lie with whoever passes the
 * pair on to the page.
 */
import type { HeldKeys, ViewInput } from '../../shared/web-view.ts';

const MOUSE = { down: 'mousePressed', up: 'mouseReleased', move: 'mouseMoved' };
/** On macOS the menu bar gives these keys their meaning, and this browser has none. */
const WITH_COMMAND: Record<string, string> = {
  a: 'selectAll',
  z: 'undo',
  Z: 'redo',
  ArrowLeft: 'moveToBeginningOfLine',
  ArrowRight: 'moveToEndOfLine',
};

/**
 * One bit for each held key, added up: Ctrl with Shift gives 2 + 8 = 10.
 */
const modifiers = (keys: HeldKeys) => +keys.altKey + 2 * +keys.ctrlKey + 4 * +keys.metaKey + 8 * +keys.shiftKey;

/** What the user did, in the browser's protocol. */
export function inputMessage(input: ViewInput): [method: string, params: object] {
  switch (input.type) {
    case 'mouse': {
      const { action, x, y, buttons, clicks: clickCount } = input;
      // A move names the left button only while the lowest bit of `buttons` is set, so that a drag
      // is told from hovering. A press or release always counts as the left button.
      const button = action !== 'move' || buttons & 1 ? 'left' : 'none';
      return [
        'Input.dispatchMouseEvent',
        { type: MOUSE[action], x, y, button, buttons, clickCount, modifiers: modifiers(input) },
      ];
    }
    case 'wheel': {
      const { x, y, deltaX, deltaY } = input;
      return ['Input.dispatchMouseEvent', { type: 'mouseWheel', x, y, deltaX, deltaY, modifiers: modifiers(input) }];
    }
    case 'key': {
      const { action, key, code, keyCode: windowsVirtualKeyCode, text } = input;
      const press = { key, code, windowsVirtualKeyCode, modifiers: modifiers(input) };
      if (action === 'up') return ['Input.dispatchKeyEvent', { type: 'keyUp', ...press }];
      // Shift picks the entry by case: Command+Shift+z looks up `Z` and gives `redo`. A key
      // without an entry sends an empty list.
      const command = input.metaKey && WITH_COMMAND[input.shiftKey ? key.toUpperCase() : key];
      return [
        'Input.dispatchKeyEvent',
        { type: text ? 'keyDown' : 'rawKeyDown', ...press, text, commands: command ? [command] : [] },
      ];
    }
    case 'edit':
      return ['Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [input.command] }];
    case 'text':
      return ['Input.insertText', { text: input.text }];
    case 'compose':
      return [
        'Input.imeSetComposition',
        { text: input.text, selectionStart: input.text.length, selectionEnd: input.text.length },
      ];
  }
}
