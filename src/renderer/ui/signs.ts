const HAN = /[\u3040-\u30ff\u3400-\u9fff]/;

/** The class of a text that may be in another script than the interface: “ ”, — and … are drawn as its script has them. */
export const signsOf = (text: string): string => (HAN.test(text) ? 'han-signs' : 'latin-signs');
