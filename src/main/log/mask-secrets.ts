const SECRETS: [pattern: RegExp, replacement: string][] = [
  // Chromium names a failed WebSocket by its whole address, session token included.
  [/([?&](?:token|key|api_key|access_token)=)[^&\s"']+/gi, '$1***'],
  [/\b(Bearer\s+)[\w.~+/=-]+/gi, '$1***'],
  [/\b(sk|pk|rk)-[\w-]{8,}/g, '$1-***'],
  // Begins at the word itself: with the letters before it, a long line would take quadratic time.
  [/((?:key|token|secret|password)["']?\s*[:=]\s*)(?:(["'])[^"'\n]+|[^\s"',}]{6,})/gi, '$1$2***'],
  [/(\/\/[^\s/@:]*:)[^\s/@]+(?=@)/g, '$1***'],
];

/** The text without the keys and tokens in it. */
export function maskSecrets(text: string): string {
  return SECRETS.reduce((masked, [pattern, replacement]) => masked.replace(pattern, replacement), text);
}
