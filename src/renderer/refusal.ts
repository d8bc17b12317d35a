/** What a failed request says, without the words that the bridge puts before it: a code, a sentence, or nothing. */
export function refusalOf(failure: unknown): string {
  return failure instanceof Error ? failure.message.replace(/^Error invoking remote method '[^']*': /, '') : '';
}
