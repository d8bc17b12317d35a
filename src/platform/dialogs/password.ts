import type { DialogWindow } from './dialog-window.ts';

/** The given page with its field and two buttons, the second one being the one that goes on. */
export function passwordDialog(page: string): DialogWindow {
  return {
    html: page,
    width: 440,
    height: 300,
    script: `
      const field = document.querySelector('input[type=password]');
      const [cancel, goOn] = document.querySelectorAll('button, input[type=submit], input[type=button]');
      const give = (event) => { event.preventDefault(); answer(field.value); };
      goOn.onclick = give;
      field.onkeydown = (event) => { if (event.key === 'Enter') give(event); };
      cancel.onclick = (event) => { event.preventDefault(); answer(null); };
      onkeydown = ({ key }) => { if (key === 'Escape') answer(null); };
      field.focus();`,
  };
}
