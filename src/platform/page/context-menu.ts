import { OWN } from '../wire/messages.ts';
import { type EditCommand, editText } from './edit-texts.ts';
import type { Send } from './line-to-main.ts';
import { isOwnPage, linkAt } from './links.ts';
import { showMenu } from './menu.ts';

/**
 * The menu of texts and links. The browser's own one speaks another language and offers to reload, print and cast.
 * Where the page shows a menu of its own, it stays alone.
 */
export function offerEditing(send: Send): void {
  addEventListener('contextmenu', async (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    const [target] = event.composedPath();
    const link = linkAt(event);
    const address = link && !isOwnPage(link.href) ? link.href : null;
    const commands: EditCommand[] = [...editCommands(target), ...(address ? (['copyLink'] as const) : [])];
    if (commands.length === 0) return;
    const chosen = await showMenu(commands.map((command) => editText(command, document.documentElement.lang)));
    const command = chosen === null ? undefined : commands[chosen];
    if (command === 'copyLink') navigator.clipboard.writeText((address ?? '').replace(/^mailto:/, ''));
    // Only the browser itself may paste, and only so the page hears of it as if a key had been pressed.
    else if (command) send(OWN.edit, command);
  });
}

function editCommands(target: EventTarget | undefined): EditCommand[] {
  if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) {
    if (target.disabled || !isTextField(target)) return [];
    const selected = target.type !== 'password' && target.selectionStart !== target.selectionEnd;
    return editing(selected, !target.readOnly);
  }
  const selection = getSelection();
  if (!selection || !(target instanceof HTMLElement)) return [];
  const selected = selection.toString() !== '' && selection.containsNode(target, true);
  if (target.isContentEditable) return editing(selected, true);
  return selected ? ['copy'] : [];
}

function editing(selected: boolean, writable: boolean): EditCommand[] {
  return [
    ...(selected && writable ? (['cut'] as const) : []),
    ...(selected ? (['copy'] as const) : []),
    ...(writable ? (['paste'] as const) : []),
    'selectAll',
  ];
}

function isTextField(field: HTMLInputElement | HTMLTextAreaElement): boolean {
  return (
    field instanceof HTMLTextAreaElement ||
    !/^(button|checkbox|radio|range|file|color|submit|reset|image)$/.test(field.type)
  );
}
