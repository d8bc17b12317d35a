import { digest } from '../../shared-files/index.ts';
import { sortedJson } from '../same-json.ts';
import type { RawHello } from '../wire/hello.ts';

/** One value for all that a box brings into a profile. Its clock, its notices and the order of its keys don't change it. */
export function boxContentDigest(hello: RawHello, { skills }: { skills: unknown }): string {
  const { serialNumber, mcpServers, mcpSecretsRevision } = hello;
  const models = Object.hasOwn(hello, 'models') ? hello.models : hello.model;
  return digest(sortedJson({ serialNumber, models, mcpServers, mcpSecretsRevision, skills }));
}
