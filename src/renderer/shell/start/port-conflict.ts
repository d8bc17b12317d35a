import { t } from '../../i18n/index.ts';

/** Explains why a workspace could not be switched while another program holds its port; nothing for other errors. */
export function accountPortConflictHint(locale: string, error: unknown, port: unknown): string | undefined {
  if (error !== 'switch-port-conflict') return undefined;
  const known = Number.isInteger(port) && Number(port) >= 1 && Number(port) <= 65535;
  return t(known ? 'common.recovery.portConflict' : 'common.recovery.unknownPortConflict', locale, { port });
}
