import type { Platform } from '../../platform/types.ts';
import { systemLocale, t } from '../../shared/i18n/index.ts';

/** Names no cause on the screen; the log has it. */
export function explainFailedStart({ app, dialogs }: Pick<Platform, 'app' | 'dialogs'>, line: string, error: unknown) {
  console.error(line, error);
  // The user's choice of language lies in the data that could not be opened: the desktop's language stands in.
  const locale = systemLocale();
  dialogs.error(t('desktop.startFailed.title', locale), t('desktop.startFailed.text', locale));
  process.exitCode = 1;
  app.quit();
}
