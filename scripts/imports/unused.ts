import type { ModuleText, Offer } from './module-text.ts';

/**
 * The exports that could go. A test may take what the application has a use for, from the file that declares it: nothing
 * is there for tests alone, or handed on for them.
 */
export function unusedExports(
  modules: ReadonlyMap<string, ModuleText>,
  isForTests: (file: string) => boolean,
): Offer[] {
  const byTests = new Set<string>();
  const byOthers = new Set<string>();
  const keyOf = ({ file, name }: Offer) => `${file} ${name}`;

  function take(offer: Offer, by: Set<string>): void {
    if (by.has(keyOf(offer))) return;
    by.add(keyOf(offer));
    const origin = modules.get(offer.file)?.handedOn.get(offer.name);
    if (origin) take(origin, by);
  }

  for (const [user, { taken, whole, mentions }] of modules) {
    const by = isForTests(user) ? byTests : byOthers;
    for (const offer of taken) take(offer, by);
    for (const { file, all } of whole) {
      const { declared = new Map(), handedOn = new Map() } = modules.get(file) ?? {};
      for (const name of [...declared.keys(), ...handedOn.keys()])
        if (all || mentions(name) > 0) take({ file, name }, by);
    }
  }

  const offers = [...modules].flatMap(([file, { declared, handedOn }]) => [
    ...declared.entries().map(([name, hasOwnUse]) => ({ file, name, servesTests: hasOwnUse || isForTests(file) })),
    ...handedOn.keys().map((name) => ({ file, name, servesTests: isForTests(file) })),
  ]);
  return offers.filter((offer) => !byOthers.has(keyOf(offer)) && !(offer.servesTests && byTests.has(keyOf(offer))));
}
