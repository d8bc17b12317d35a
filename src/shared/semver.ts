const numbers = (version: unknown) =>
  /^(\d+)\.(\d+)\.(\d+)/.exec(String(version).trim())?.slice(1).map(Number) ?? [0, 0, 0];

/** Which of two versions is the later, by x.y.z alone: 1, 0 or -1. What doesn't begin so counts as 0.0.0. */
export function cmpSemver(one: unknown, other: unknown): number {
  const others = numbers(other);
  const differences = numbers(one).map((number, place) => number - (others[place] ?? 0));
  return Math.sign(differences.find(Boolean) ?? 0);
}
