/**
 * What came of asking for another relay token: "refused" also when the service gave the same one again, "denied" when the
 * organisation doesn't pay for this member now, "silent" when there was no usable answer.
 */
export type TokenReplacement = 'replaced' | 'refused' | 'denied' | 'silent';
