/*
 * Lets the user walk through folders, type a path or create a folder until one path is settled.
 * The page remembers just the folder on show; its clicks and keys become questions that reach
 * `answerList` through `onAsk`, on the side that can read the disk. The answer is a `Place` to
 * draw, `done` with the final path, `exists` when a file would be replaced, or null, on which the
 * page stays as it is and selects the typed path.
 */
import { mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, extname, join, resolve } from 'node:path';
import type { Choice } from './chooser-commands.ts';
import { chooserTexts } from './chooser-texts.ts';
import type { DialogWindow } from './dialog-window.ts';
import { dialogPage, escapeHtml } from './markup.ts';

const STYLE = `
  body { height: 100vh; }
  ul { flex: 1; min-height: 0; margin: 0; padding: 4px; overflow: auto; list-style: none; border: 1px solid #8884; border-radius: 7px; }
  li { padding: 4px 8px; border-radius: 5px; }
  li:focus { outline: none; background: #8883; }
  li.folder::after { content: ' /'; opacity: .5; }
  #create { margin-inline-end: auto; }
`;

interface Place {
  /**
   * Absolute; the page sends it back as the base of its next `open`, `pick` or `create`.
   */
  folder: string;
  /** Suggested path: the folder itself, or a file in it. */
  path: string;
  folders: string[];
  files: string[];
}

/** A chooser in a window of our own, for systems without one. */
export function pathListDialog(choice: Choice): DialogWindow {
  const texts = chooserTexts();
  // A file to open has to exist already, so a new folder is of use only when choosing a folder or
  // saving.
  const create = choice.kind === 'file' ? '' : `<button id=create>${texts.create}</button>`;
  return {
    width: 560,
    height: 440,
    html: dialogPage(
      texts[choice.kind],
      `<input id=path aria-label="${escapeHtml(texts[choice.kind])}"><ul></ul>` +
        `<footer>${create}<button id=cancel>${texts.cancel}</button>` +
        `<button id=choose class=primary>${texts.choose}</button></footer>`,
      STYLE,
    ),
    script: `
      const [path, list, choose] = ['#path', 'ul', '#choose'].map((name) => document.querySelector(name));
      let folder;
      const show = async (question) => {
        const place = await ask(question);
        if (!place) return path.select();
        if (place.done) return answer(place.done);
        if (place.exists) { choose.textContent = ${JSON.stringify(texts.replace)}; return; }
        folder = place.folder;
        path.value = place.path;
        list.replaceChildren(...['..', ...place.folders].map((name) => item(name, true)), ...place.files.map((name) => item(name)));
      };
      const item = (name, isFolder) => {
        const entry = document.createElement('li');
        entry.textContent = name;
        entry.tabIndex = 0;
        entry.className = isFolder ? 'folder' : '';
        entry.onclick = () => show(isFolder ? { open: [folder, name] } : { pick: [folder, name] });
        entry.onkeydown = ({ key }) => { if (key === 'Enter') entry.click(); };
        return entry;
      };
      path.oninput = () => { choose.textContent = ${JSON.stringify(texts.choose)}; };
      path.onkeydown = ({ key }) => { if (key === 'Enter') choose.click(); };
      choose.onclick = () => show({ take: path.value, replace: choose.textContent === ${JSON.stringify(texts.replace)} });
      document.querySelector('#cancel').onclick = () => answer(null);
      document.querySelector('#create')?.addEventListener('click', () => show({ create: folder }));
      onkeydown = ({ key }) => { if (key === 'Escape') answer(null); };
      show({ open: [''] }).then(() => path.select());`,
    onAsk: (question) => answerList(question as ListQuestion, choice, texts.newName),
  };
}

/**
 * `open` and `pick` carry the folder on show and the name clicked, `take` the text in the field.
 * `replace` is true when the button already bears the label for replacing.
 */
type ListQuestion = { open: string[] } | { pick: string[] } | { create: string } | { take: string; replace: boolean };

/** What the list shows next; null when the wish can't be met. */
async function answerList(question: ListQuestion, choice: Choice, newName: string): Promise<unknown> {
  if ('pick' in question) return { done: join(...question.pick) };
  // An absolute folder on show takes the place of the home folder as base: `/srv/docs` with `..`
  // gives `/srv`.
  if ('open' in question) return look(resolve(homedir(), ...question.open), choice);
  if ('create' in question) {
    const made = join(question.create, newName);
    // With `recursive`, a folder of that name that is already there counts as made and is simply
    // opened.
    await mkdir(made, { recursive: true }).catch(() => {}); // a folder that refuses shows as one without it
    return look(made, choice);
  }
  // Relative text counts from the home folder, whatever folder is on show.
  const path = resolve(homedir(), question.take);
  const kind = await stat(path).catch(() => null); // nothing there
  if (choice.kind === 'folder') return kind?.isDirectory() ? { done: path } : null;
  // Naming a folder while looking for a file means going into it. This has to come before the save
  // case, which would otherwise offer to replace the folder.
  if (kind?.isDirectory()) return look(path, choice);
  // Saving over a file takes two presses. The first is answered with `exists`, which changes the
  // button's label, and the second then arrives with `replace: true`. Typing in the field puts the
  // label back, so another path is asked about anew.
  if (choice.kind === 'save') return kind && !question.replace ? { exists: true } : { done: path };
  return kind ? { done: path } : null;
}

async function look(folder: string, choice: Choice): Promise<Place | null> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => null); // gone, or closed to us
  if (!entries) return null;
  const visible = entries.filter((entry) => !entry.name.startsWith('.')).sort((a, b) => a.name.localeCompare(b.name));
  // `extname` gives the dot, which is cut off, and keeps the case: `a.PNG` is compared as `PNG`,
  // so `png` in `extensions` doesn't match it. For folders and saving, no files are listed.
  const wanted = (name: string) => choice.kind === 'file' && choice.extensions.includes(extname(name).slice(1));
  // Only the last part of a suggested name is used: `x/report.txt` in `/srv` becomes
  // `/srv/report.txt`.
  return {
    folder,
    path: choice.kind === 'save' ? join(folder, basename(choice.name)) : folder,
    folders: visible.filter((entry) => entry.isDirectory()).map((entry) => entry.name),
    files: visible.filter((entry) => !entry.isDirectory() && wanted(entry.name)).map((entry) => entry.name),
  };
}
