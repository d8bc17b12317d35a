import { createClosedBox } from './closed-box.ts';

const STYLE = 'dialog { all: initial; outline: none } dialog::backdrop { background: rgb(0 0 0 / 0.12) }';

/**
 * While a dialog stands over the window, the page takes no input; its scripts go on. The browser's own way to ignore
 * input would also hide the click that has to bring the dialog back to the front.
 */
export function createCurtain(onPress: () => void): (drawn: boolean) => void {
  let lift: (() => void) | undefined;
  return (drawn) => {
    if (drawn) {
      lift ??= draw(onPress);
    } else {
      lift?.();
      lift = undefined;
    }
  };
}

function draw(onPress: () => void): () => void {
  const { host, box } = createClosedBox(STYLE);
  const curtain = document.createElement('dialog');
  curtain.setAttribute('closedby', 'none');
  curtain.addEventListener('pointerdown', onPress);
  box.append(curtain);
  document.body.append(host);
  curtain.showModal();
  return () => {
    curtain.close(); // gives the focus back to where it was
    host.remove();
  };
}
