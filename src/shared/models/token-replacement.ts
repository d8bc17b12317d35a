/**
 * What came of asking for another relay token: "refused" also when the service gave the same one again, "silent" when
 * it gave no usable answer.
 */
export type TokenReplacement = 'replaced' | 'refused' | 'silent';
