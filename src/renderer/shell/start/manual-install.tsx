import { useEffect, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { CopyButton } from '../../ui/index.ts';

/** The line that installs the engine from a terminal; nothing until it is known, and in builds without one. */
export function useManualInstallCommand(wanted: boolean): string | null {
  const [command, setCommand] = useState<string | null>(null);
  useEffect(() => {
    if (!wanted) return;
    let current = true;
    window.ostrelAPI
      .getManualInstallCommand()
      .then((found) => current && setCommand(found ?? null))
      .catch(() => {}); // The other ways on are still there.
    return () => {
      current = false;
    };
  }, [wanted]);
  return wanted ? command : null;
}

/** For those who would rather install by hand. */
export function ManualInstall({ command }: { command: string }) {
  const { t } = useI18n();
  return (
    <section className="manual">
      <p className="or note faint">{t('welcome.dividerOr')}</p>
      <p className="soft">{t('welcome.terminalInstallHint')}</p>
      <div className="line">
        <code className="fill cut code">{command}</code>
        <CopyButton text={command} label={t('welcome.copyInstallCommand')} />
      </div>
    </section>
  );
}
