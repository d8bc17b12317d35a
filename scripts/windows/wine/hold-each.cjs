// Inside Quorvel: each settings file is held for half a second when it is first read, and again when it is first replaced
// or removed. HELD_LOG gets a line for each, and one for each call that failed then and that nobody tries again.
const fs = require('node:fs');
const { sep } = require('node:path');

const { HELD_LOG, OSTREL_HOME, OSTREL_DESKTOP_USER_DATA_DIR } = process.env;
delete process.env.HELD_LOG; // the programs that Quorvel starts are left alone
const WITHOUT_SHARING = 0x10000000; // as in hold.cjs
const HELD_MS = 500;
const own = { ...fs };
const met = new Set();
const held = new Map();

const note = (line) => own.appendFileSync(HELD_LOG, `${line}\n`);
const isSettings = (path) =>
  [OSTREL_HOME, OSTREL_DESKTOP_USER_DATA_DIR].some((folder) => path.startsWith(folder)) &&
  !/\\(ostrel-agent|logs)\\/.test(path) &&
  own.statSync(path, { throwIfNoEntry: false })?.isFile();

function letGo(path) {
  if (held.has(path)) own.closeSync(held.get(path).file);
  held.delete(path);
}

function hold(path) {
  try {
    held.set(path, { file: own.openSync(path, WITHOUT_SHARING), since: performance.now() });
    setTimeout(letGo, HELD_MS, path).unref();
    return true;
  } catch {
    return false; // Quorvel has it open
  }
}

/** Answers what to do with the call's failure. */
function meet(path, step) {
  if (typeof path !== 'string' || !isSettings(path)) return () => {};
  const name = path.split(sep).slice(-2).join('/');
  // Quorvel's thread may stand still while it waits, and no timer runs then.
  if (performance.now() - held.get(path)?.since > HELD_MS) letGo(path);
  if (!met.has(step + path) && !held.has(path) && hold(path)) note(`held: ${step} ${name}`);
  met.add(step + path);
  const { stack } = new Error();
  return ({ code }) => {
    if (['EBUSY', 'EPERM', 'EACCES'].includes(code) && !stack.includes('held.ts'))
      note(`failed: ${step} ${name} ${code}${stack.split('\n').slice(3, 9).join('')}`);
  };
}

const STEPS = { readFile: 'read', open: 'read', writeFile: 'change', rename: 'change', rm: 'remove', unlink: 'remove' };
for (const [name, step] of Object.entries(STEPS)) {
  const [now, later] = [fs[`${name}Sync`], fs.promises[name]];
  const changed = (words) => words[name === 'rename' ? 1 : 0];
  fs[`${name}Sync`] = (...words) => {
    const onFailure = meet(changed(words), step);
    try {
      return now(...words);
    } catch (error) {
      onFailure(error);
      throw error;
    }
  };
  fs.promises[name] = async (...words) => {
    const onFailure = meet(changed(words), step);
    try {
      return await later(...words);
    } catch (error) {
      onFailure(error);
      throw error;
    }
  };
}
