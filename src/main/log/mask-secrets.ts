const SECRETS: [pattern: RegExp, replacement: string][] = [
  // Chromium names a failed WebSocket by its whole address, session token included.
  [/([?&](?:token|key|api_key|access_token)=)[^&\s"']+/gi, '$1***'],
  [/\b(Bearer\s+|Authorization["']?\s*[:=]\s*["']?(?:Basic|Token|Bot)\s+)[\w.~+/=-]+/gi, '$1***'],
  [/\b(gsk_|gh[pousr]_|github_pat_|glpat-|hf_|xai-|xox[abprs]-|nvapi-|pplx-|AIza|AKIA|eyJ)[\w.-]{12,}/g, '$1***'],
  // A provider that refuses a key often quotes it, in a sentence: "Incorrect API key provided: …".
  [/(\b(?:key|token)\b[^\n\d]{0,24}?[\s:"'(])(?=[\w.*-]{0,200}\d)[\w*][\w.*-]{19,}/gi, '$1***'],
  [/\b(sk|pk|rk)-[\w-]{8,}/g, '$1-***'],
  // Begins at the word itself: with the letters before it, a long line would take quadratic time.
  // In YAML a name on the next line ("onepassword:", "enabled: false") is no value.
  [
    /((?:key|token|secret|password)["']?\s*[:=](?![^\S\n]*\n\s*[\w-]+:(?:\s|$))\s*)(?:(["'])[^"'\n]+|[^\s"',}]{6,})/gi,
    '$1$2***',
  ],
  [/(\/\/[^\s/@:]*:)[^\s/@]+(?=@)/g, '$1***'],
];

/** The text without the keys and tokens in it. */
export function maskSecrets(text: string): string {
  return SECRETS.reduce((masked, [pattern, replacement]) => masked.replace(pattern, replacement), text);
}
