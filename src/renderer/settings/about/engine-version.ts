/** The parts of what the engine prints for `--version`; those that it doesn't name are absent. */
export function parseEngineVersion(text: string): { version?: string; python?: string; sdk?: string } {
  const after = (name: string) => text.match(new RegExp(`${name}:?\\s+v?(\\d[\\w.+-]*)`, 'i'))?.[1];
  return {
    version: text
      .trim()
      .split('\n', 1)[0]
      ?.match(/\d+\.\d[\w.+-]*/)?.[0],
    python: after('Python'),
    sdk: after('OpenAI SDK'),
  };
}
