// Wine 10 knows neither junctions nor links. This has link.exe make Unix' ones, which Wine follows, and Node's `fs` call them links.
const fs = require('node:fs');
const { execFileSync } = require('node:child_process');
const { syncBuiltinESMExports } = require('node:module');
const { win32 } = require('node:path');
const { fileURLToPath } = require('node:url');
const { isMainThread } = require('node:worker_threads');

/** A line for each change: path, tab, target; without a target the link is gone. */
const LIST = 'C:\\links.txt';
/**
 * Copied before `fs` is changed below. Without these copies the replacements would call themselves
 * without end.
 */
const own = { ...fs };
const ownPromises = { ...fs.promises };
let links = new Map();
/**
 * No file has this size, so the first call reads the list.
 */
let readBytes = -1;

/**
 * The list only grows, so a new size means new lines, also those of other processes. It is then
 * read again from the start, and the last line for a path wins: a target and later an empty one
 * leave no link.
 */
function known() {
  const size = own.statSync(LIST, { throwIfNoEntry: false })?.size ?? 0;
  if (size === readBytes) return links;
  links = new Map();
  readBytes = size;
  for (const line of size ? own.readFileSync(LIST, 'utf8').split('\n').slice(0, -1) : []) {
    const [path, target] = line.split('\t');
    if (target) links.set(path, target);
    else links.delete(path);
  }
  return links;
}

const note = (path, target = '') => own.appendFileSync(LIST, `${path}\t${target}\n`);
const textOf = (path) => (path instanceof URL ? fileURLToPath(path) : String(path));
/**
 * One spelling for each path, as Windows ignores case: `\\?\C:\Data\X` becomes `c:\data\x`.
 */
const keyOf = (path) =>
  win32
    .resolve(textOf(path))
    .replace(/^\\\\\?\\/, '')
    .toLowerCase();
/**
 * A number is an open file's descriptor, which has no path to look up.
 */
const isLink = (path) => typeof path !== 'number' && known().has(keyOf(path));
/**
 * Includes `path` itself. The backslash keeps `c:\ab` from counting as something below `c:\a`.
 */
const linksBelow = (path) =>
  [...known().keys()].filter((link) => link === keyOf(path) || link.startsWith(`${keyOf(path)}\\`));
const runLink = (...words) => execFileSync('C:\\windows\\system32\\link.exe', words, { windowsHide: true });
const asLink = (entry) =>
  Object.defineProperties(entry, {
    isSymbolicLink: { value: () => true },
    isDirectory: { value: () => false },
    isFile: { value: () => false },
  });

/** The path with each link in it followed. */
function followed(path) {
  let at = win32.resolve(textOf(path));
  // Links can point to each other in a circle, so this stops after 20 turns.
  for (let turn = 0; turn < 20; turn++) {
    const key = at.toLowerCase();
    const link = [...known().keys()].find((it) => key === it || key.startsWith(`${it}\\`));
    if (!link) break;
    // With a link from `c:\a` to `D:\b`, `C:\a\x` becomes `D:\b\x`, which may lead through a
    // further link in the next turn.
    at = known().get(link) + at.slice(link.length);
  }
  return at;
}

const sync = {
  symlinkSync(target, path) {
    if (isLink(path) || own.lstatSync(path, { throwIfNoEntry: false }))
      throw Object.assign(new Error(`EEXIST: symlink '${path}'`), { code: 'EEXIST', syscall: 'symlink', path });
    // A relative target counts from the link's folder, not from the working directory.
    const whole = win32.resolve(win32.dirname(textOf(path)), textOf(target));
    runLink(textOf(path), whole);
    // Noted only once link.exe has succeeded; if it fails, the list stays as it was.
    note(keyOf(path), whole);
  },
  readlinkSync: (path, options) => (isLink(path) ? known().get(keyOf(path)) : own.readlinkSync(path, options)),
  unlinkSync(path) {
    if (!isLink(path)) return own.unlinkSync(path);
    runLink('-d', textOf(path));
    note(keyOf(path));
  },
  // A link's size and times are those of the folder it lies in; only its kind is set right.
  lstatSync: (path, options) =>
    isLink(path) ? asLink(own.lstatSync(win32.dirname(keyOf(path)), options)) : own.lstatSync(path, options),
  realpathSync: Object.assign((path, options) => own.realpathSync(followed(path), options), {
    native: (path, options) => own.realpathSync.native(followed(path), options),
  }),
  rmSync(path, options) {
    // Links go first, one by one, so that a recursive removal doesn't reach through them into
    // their targets.
    for (const link of linksBelow(path)) sync.unlinkSync(link);
    if (own.lstatSync(path, { throwIfNoEntry: false }) || !options?.force) own.rmSync(path, options);
  },
  renameSync(from, to) {
    // Collected before the move, while the old paths are still in the list. If `c:\a` becomes
    // `c:\b`, the link `c:\a\x` is noted as gone and `c:\b\x` gets its target.
    const moved = linksBelow(from).map((link) => [link, known().get(link)]);
    own.renameSync(from, to);
    for (const [link, target] of moved) {
      note(link);
      note(keyOf(to) + link.slice(keyOf(from).length), target);
    }
  },
  readdirSync(path, options) {
    const found = own.readdirSync(path, options);
    if (options?.withFileTypes)
      for (const entry of found) if (isLink(win32.join(entry.parentPath, entry.name))) asLink(entry);
    return found;
  },
};

Object.assign(fs, sync);
for (const [name, act] of Object.entries(sync)) {
  // Cuts off `Sync`: `rmSync` also replaces the promises' `rm`.
  const later = name.slice(0, -4);
  const plain = ownPromises[later];
  // Whoever touches no link keeps the call that doesn't block.
  fs.promises[later] = async (...words) => (known().size || later === 'symlink' ? act(...words) : plain(...words));
}
// Comes after the replacements, so that it wraps them, and before the last line, which hands the
// changed functions to modules that import them by name.
if (process.env.HELD_LOG && isMainThread) require('./hold-each.cjs');
syncBuiltinESMExports();
