/** Also false for the same fields in another order. */
export const sameJson = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
