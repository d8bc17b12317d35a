import { useEffect, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Button } from '../../ui/index.ts';
import { OstrelLogo } from './logo.tsx';
import { accountPortConflictHint } from './port-conflict.ts';

/** For a window whose saved sign-in could not be verified: the workspace stays locked until a safe restart. */
export default function AccountRecovery() {
  const { locale } = useI18n();
  const say = (english: string, chinese: string) => (locale === 'en' ? english : chinese);
  const restarting = say('Restarting safely…', '正在安全重启…');
  const [busy, setBusy] = useState(false);
  const [note, setNote] = useState('');

  useEffect(() => {
    let open = true;
    window.ostrelAPI
      .authStatus()
      .then((status) => {
        if (!open) return;
        if (status.relaunching === true) {
          setBusy(true);
          setNote(restarting);
        } else {
          const conflict = accountPortConflictHint(locale, status.error, status.port);
          if (conflict) setNote(conflict);
        }
      })
      .catch(() => {}); // The screen works without the status; "restart" reads it anew.
    return () => {
      open = false;
    };
  }, [locale, restarting]);

  async function restart() {
    setBusy(true);
    setNote('');
    try {
      const reply = await window.ostrelAPI.authRecoveryRestart();
      if (reply.ok && reply.relaunching) {
        setNote(restarting);
        return;
      }
      setNote(accountPortConflictHint(locale, reply.error, reply.port) ?? say(...refusal(reply.error)));
    } catch {
      setNote(say('Recovery is unavailable. Your data is retained.', '恢复暂不可用，原数据已保留。'));
    }
    setBusy(false);
  }

  return (
    <main className="screen" aria-label={say('Account recovery', '账号恢复')}>
      <div className="column">
        <header>
          <OstrelLogo size={44} />
          <h1>{say('Recover your local workspace', '恢复本机数据空间')}</h1>
          <p className="read">
            {say(
              'Your saved sign-in could not be verified. Your original data has not been removed. Workspace access remains locked.',
              '暂时无法验证已保存的登录凭据。原数据未删除，数据空间保持锁定。',
            )}
          </p>
        </header>
        <div className="do">
          <Button kind="primary" size="large" busy={busy} onClick={restart}>
            {say('Restart and recheck', '重启后重新检查')}
          </Button>
          <Button size="large" onClick={() => window.ostrelAPI.quitApp()}>
            {say('Quit', '退出应用')}
          </Button>
        </div>
        <p className="soft" role="status">
          {note}
        </p>
      </div>
    </main>
  );
}

function refusal(error: unknown): [english: string, chinese: string] {
  return error === 'switch-busy'
    ? [
        'An installation or account transition is in progress. Try again when it finishes.',
        '正在安装或切换账号，请完成后再试。',
      ]
    : [
        'Recovery could not be completed. Your original data and credentials are retained.',
        '暂时无法完成恢复，原数据和登录凭据已保留。',
      ];
}
