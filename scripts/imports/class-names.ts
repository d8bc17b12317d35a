/**
 * A stylesheet counts for the whole window, whoever brings it: a class with a rule of its own would also change whoever
 * else uses that name. What several places share stands in `ui/`.
 */

/** What every answer is written in, also outside the chat. */
const SHARED = ['prose'];

type Source = readonly [file: string, text: string];

const placeOf = (file: string) => /^renderer\/(\w+)\//.exec(file)?.[1];

/** The classes that have a rule of their own: alone, or beside others. Rules within one count for its parts only. */
function ruledClasses(stylesheet: string): string[] {
  const text = stylesheet.replace(/\/\*.*?\*\//gs, '');
  const found: string[] = [];
  let depth = 0;
  for (const [, selector = '', sign] of text.matchAll(/([^{};]*)([{};])/g)) {
    const isRule = sign === '{' && !selector.trim().startsWith('@');
    if (isRule && depth === 0)
      found.push(...selector.split(',').flatMap((it) => /^\s*\.([\w-]+)\s*$/.exec(it)?.[1] ?? []));
    if (isRule || (sign === '{' && depth > 0)) depth++;
    else if (sign === '}' && depth > 0) depth--;
  }
  return found;
}

/** The classes that a component names. */
const usedClasses = (component: string) =>
  [...component.matchAll(/className=(?:"([^"]*)"|\{((?:[^{}]|\{[^{}]*\})*)\})/gi)]
    .flatMap(([, plain, code = '']) => plain ?? [...code.matchAll(/'([^']*)'/g)].map(([, text]) => text))
    .flatMap((text = '') => text.split(/\s+/));

/** Where a class of one place of the interface is used by another. */
export function classClashes(stylesheets: readonly Source[], components: readonly Source[]): string[] {
  const used = components.map(([file, text]) => [file, new Set(usedClasses(text))] as const);
  return stylesheets.flatMap(([sheet, text]) => {
    const place = placeOf(sheet);
    if (place === 'ui') return [];
    const own = new Set(ruledClasses(text).filter((name) => !SHARED.includes(name)));
    return [...own].flatMap((name) =>
      used.flatMap(([file, names]) =>
        names.has(name) && placeOf(file) !== place
          ? [`src/${sheet} has a rule for .${name}, which changes src/${file} too`]
          : [],
      ),
    );
  });
}
