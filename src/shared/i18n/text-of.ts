import type * as en from './en/index.ts';

type KeysOf<Catalog> = {
  [Name in keyof Catalog & string]: Catalog[Name] extends string ? Name : `${Name}.${KeysOf<Catalog[Name]>}`;
}[keyof Catalog & string];

type WithoutForm<Key> = Key extends `${infer Counted}_${'one' | 'other'}` ? Counted : never;
type TextKey = KeysOf<typeof en> | WithoutForm<KeysOf<typeof en>>;

/** A key that can have any text in it says nothing to the compiler, and lacks nothing. */
type Lacking<Key extends string> = Key extends TextKey ? never : Record<never, 1> extends Record<Key, 1> ? never : Key;

/**
 * What a key stands for: a text, or something that fits nowhere if the compiler can tell that English has none for it.
 * As a symbol it fits into no template either.
 */
export type TextOf<Key extends string> = [Lacking<Key>] extends [never] ? string : symbol & { noTextFor: Lacking<Key> };
