/** What a file takes from others and offers them, read from its text. Enough for code that the formatter has laid out. */
import { posix } from 'node:path';

/** An export: the file that has it, and its name there. */
export interface Offer {
  file: string;
  name: string;
}

export interface ModuleText {
  /** What it offers of its own, and whether it has a use for that itself. */
  declared: Map<string, boolean>;
  /** What it only hands on, by the name that it gives it. */
  handedOn: Map<string, Offer>;
  taken: Offer[];
  /** Files taken as a whole: all of their exports, or those that this one mentions. */
  whole: { file: string; all: boolean }[];
  /** How often a name stands in it. */
  mentions(name: string): number;
}

const DECLARATION =
  /^export (default )?(?:(?:async|abstract|declare) )*(?:function\*?|const|class|interface|type|enum) (\w+)/gm;
/** `export const { a, b: c } = …`, also with brackets. */
const UNPACKED = /^export const [{[]([^=]*?)[}\]] =/gm;
const LIST = /^(import|export) (?:type )?(?:(\w+)(?:, )?)?(?:\{([^}]*)\})?(?: from '(\.[^'?]+)[^']*')?;/gm;
const NAMESPACE = /^(?:import|export) (?:type )?\* as \w+ from '(\.[^']+)'/gm;
// What a test only replaces, it doesn't take.
const ON_DEMAND = /(?<!\bvi\.mock\()(\b(?:await|typeof) )?\bimport\(\s*'(\.[^']+)'/g;

/** The entries of a list in braces, each with its name there and the name that it gets. */
function entriesOf(list: string): [name: string, newName: string][] {
  const entries = list.replace(/\/\*[\s\S]*?\*\/|\/\/.*/g, '').split(',');
  return entries.flatMap((entry) => {
    const [, name = '', newName = name] = /^\s*(?:type )?(\w+)(?:(?: as |: )(\w+))?/.exec(entry) ?? [];
    return name ? [[name, newName]] : [];
  });
}

export function readModule(file: string, text: string): ModuleText {
  const at = (path = '') => posix.join(posix.dirname(file), path);
  const mentions = (name: string) => text.match(new RegExp(`\\b${name}\\b`, 'g'))?.length ?? 0;
  const declared = new Map<string, boolean>();
  for (const [, isDefault, name = ''] of text.matchAll(DECLARATION))
    declared.set(isDefault ? 'default' : name, mentions(name) > 1);
  // The object that they come from has a use for them.
  for (const [, list = ''] of text.matchAll(UNPACKED)) for (const [, name] of entriesOf(list)) declared.set(name, true);
  const taken: Offer[] = [];
  const handedOn = new Map<string, Offer>();
  for (const [, word, standard, list = '', path] of text.matchAll(LIST)) {
    if (path && standard) taken.push({ file: at(path), name: 'default' });
    for (const [name, newName] of entriesOf(list)) {
      if (!path) declared.set(newName, mentions(name) > 2);
      else if (word === 'import') taken.push({ file: at(path), name });
      else handedOn.set(newName, { file: at(path), name });
    }
  }
  const whole = [
    ...text.matchAll(NAMESPACE).map(([, path]) => ({ file: at(path), all: true })),
    ...text.matchAll(ON_DEMAND).map(([, isUnpacked, path]) => ({ file: at(path), all: !isUnpacked })),
  ];
  return { declared, handedOn, taken, whole, mentions };
}
