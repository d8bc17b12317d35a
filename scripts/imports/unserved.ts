/** The channels for which no table of handlers has an entry. The page would only hear "not-available" from them. */
export function unservedChannels(channels: string[], handlerTexts: string[]): string[] {
  const served = new Set(
    handlerTexts.flatMap((text) => [...text.matchAll(/'([\w:-]+)'[(:]/g)].map(([, name]) => name)),
  );
  return channels.filter((channel) => !served.has(channel));
}
