import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Button, CopyButton, Icon } from '../../ui/index.ts';

/** What the installer wrote, for those who want to see it. Follows the end unless the user has scrolled away. */
export function InstallLog({ log }: { log: string }) {
  const { t } = useI18n();
  const [open, setOpen] = useState(false);
  const text = useRef<HTMLPreElement>(null);
  const following = useRef(true);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a longer log is what moves the end.
  useLayoutEffect(() => {
    if (text.current && following.current) text.current.scrollTop = text.current.scrollHeight;
  }, [log, open]);

  useEffect(() => {
    if (open) text.current?.scrollIntoView({ block: 'nearest' });
  }, [open]);

  return (
    <div className="install-log">
      <div className="ends">
        <Button kind="quiet" aria-expanded={open} onClick={() => setOpen(!open)}>
          <Icon name="next" className="turn" />
          {t('install.showLog')}
        </Button>
        {open && <CopyButton worded text={log} label={t('install.copyLogs')} />}
      </div>
      {open && (
        <pre
          ref={text}
          className="code"
          // biome-ignore lint/a11y/noNoninteractiveTabindex: long output is scrolled with the keyboard.
          tabIndex={0}
          onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
            following.current = scrollHeight - scrollTop - clientHeight < 24;
          }}
        >
          {log}
        </pre>
      )}
    </div>
  );
}
