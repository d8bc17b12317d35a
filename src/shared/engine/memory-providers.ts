/** Variables of the providers that the interface has words for. */
const KNOWN: Readonly<Record<string, string[]>> = {
  honcho: ['HONCHO_API_KEY'],
  hindsight: ['HINDSIGHT_API_KEY', 'HINDSIGHT_API_URL', 'HINDSIGHT_BANK_ID'],
  mem0: ['MEM0_API_KEY'],
  retaindb: ['RETAINDB_API_KEY'],
  supermemory: ['SUPERMEMORY_API_KEY'],
  holographic: [],
  openviking: ['OPENVIKING_ENDPOINT', 'OPENVIKING_API_KEY'],
  byterover: ['BRV_API_KEY'],
};

export const KNOWN_MEMORY_PROVIDERS = Object.keys(KNOWN);

export function describeMemoryProvider(name: string): { name: string; description: string; envVars: string[] } {
  const envVars = Object.hasOwn(KNOWN, name) ? KNOWN[name] : undefined;
  return { name, description: envVars ? `memory.providers.${name}` : name, envVars: envVars ?? [] };
}
