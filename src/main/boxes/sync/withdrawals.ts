/*
 * Takes a picture of a profile, its ownership binding together with the raw text of its
 * config.yaml, and later compares it with the profile as it then stands. The picture has to be
 * taken before a run changes the profile, because the comparison reads the present state itself. A
 * model or service is named only when the profile, the binding and the box's own list all show it
 * gone.
 */
import { join } from 'node:path';
import type { WithdrawalItem } from '../../../shared/boxes/snapshot.ts';
import { fieldsOf, isRecord } from '../../../shared/record.ts';
import { type ManagedBinding, profileOwnership } from '../../box-manifest/index.ts';
import { fileBytes, openYaml } from '../../shared-files/index.ts';
import { isOtherKind, type RawHello } from '../wire/hello.ts';

export interface ProfileState {
  binding: ManagedBinding;
  configYaml: string;
}

export function readProfileState(root: string, profileDir: string): ProfileState {
  const configYaml = fileBytes(join(profileDir, 'config.yaml'))?.toString('utf8') ?? '';
  return { binding: profileOwnership(root, profileDir), configYaml };
}

/** What the box no longer publishes and the profile has lost since `before`. What the user had removed isn't news. */
export function withdrawalItems(
  before: ProfileState,
  root: string,
  profileDir: string,
  hello: RawHello,
  serial: string,
): WithdrawalItem[] {
  try {
    const now = readProfileState(root, profileDir);
    const [was, is] = [entriesOf(before.configYaml), entriesOf(now.configYaml)];
    // A list that is missing or malformed proves nothing, so nothing counts as withdrawn by it. An
    // entry of another kind doesn't keep its value listed.
    const isUnlisted = (list: unknown, field: string, value: unknown) =>
      Array.isArray(list) && !list.some((it) => fieldsOf(it)[field] === value && !isOtherKind(it));
    const models = before.binding.models.flatMap(({ key, boxSerialNumber, groupKey }): WithdrawalItem | [] => {
      const row = was.provider(key);
      // A row already absent in `before` gives no item, and neither does a key that the binding
      // still owns.
      const isGone = row && !is.provider(key) && !now.binding.models.some((owner) => owner.key === key);
      const isWithdrawn = boxSerialNumber === serial && isUnlisted(hello.models, 'groupKey', groupKey);
      return isGone && isWithdrawn ? { kind: 'model', name: `${row.model || key}（${key}）` } : [];
    });
    const services = before.binding.mcpServers.flatMap(({ key, boxSerialNumber, name }): WithdrawalItem | [] => {
      const isGone =
        was.hasService(key) && !is.hasService(key) && !now.binding.mcpServers.some((owner) => owner.key === key);
      return isGone && boxSerialNumber === serial && isUnlisted(hello.mcpServers, 'name', name)
        ? { kind: 'mcp', name }
        : [];
    });
    return [...models, ...services];
  } catch {
    // It is only a message: the change itself is made, and must not count as failed for it.
    return [];
  }
}

export function entriesOf(configYaml: string) {
  const config = openYaml(configYaml);
  const rows = config.get('custom_providers');
  return {
    provider: (key: string) =>
      Array.isArray(rows) ? rows.filter(isRecord).find(({ name }) => name === key) : undefined,
    // A key that is set to null counts as absent, like one that isn't there.
    hasService: (key: string) => (config.get(['mcp_servers', key]) ?? null) !== null,
  };
}
