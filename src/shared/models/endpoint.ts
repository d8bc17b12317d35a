/**
 * A server's address, where it decides about keys. A backslash refuses it: here it ends the host, and to other programs
 * it belongs to a name before that, so that they would go elsewhere.
 */
export const parseEndpoint = (text: string): URL | null => (text.includes('\\') ? null : URL.parse(text.trim()));
