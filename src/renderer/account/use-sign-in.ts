import { useEffect, useState } from 'react';
import type { AuthVerifyReply } from '../../shared/account.ts';
import { whileBusy } from '../../shared/while-busy.ts';
import { mayQuit } from '../quitting/index.ts';
import { raise } from '../window-events.ts';
import type { Refusal } from './error-texts.ts';

const PHONE = /^1[3-9]\d{9}$/;
const CODE = /^\d{6}$/;
const COOLDOWN_SECONDS = 60;

type Action = 'send' | 'login';

export type SignIn = ReturnType<typeof useSignIn>;

const digits = (text: string, most: number) => text.replace(/\D/g, '').slice(0, most);

/** The state of the sign-in form, held by whoever shows it. */
export function useSignIn(onSignedIn?: (reply: AuthVerifyReply) => void) {
  const [phone, setPhone] = useState('');
  const [code, setCode] = useState('');
  const [consent, setConsent] = useState(false);
  const [awaitingConsent, setAwaitingConsent] = useState<Action>();
  const [running, setRunning] = useState<Action>();
  const [sent, setSent] = useState(false);
  const [cooldown, setCooldown] = useState(0);
  const [errors, setErrors] = useState<{ phone?: Refusal; code?: Refusal }>({});
  /** Key of the text that says so; nothing can be done from then on. */
  const [relaunch, setRelaunch] = useState<string>();
  const busy = running !== undefined || relaunch !== undefined;

  useEffect(() => {
    if (cooldown === 0) return;
    const timer = setTimeout(() => setCooldown(cooldown - 1), 1000);
    return () => clearTimeout(timer);
  }, [cooldown]);

  async function send(): Promise<void> {
    const reply = await window.ostrelAPI.authSendCode(phone, true);
    if (!reply.ok) return setErrors({ code: reply });
    setCode('');
    setSent(true);
    setCooldown(COOLDOWN_SECONDS);
  }

  async function login(): Promise<void> {
    // Nothing of the guest's is shown in the account. Any other root may stay open.
    if (window.ostrelAPI.dataRootTag === 'guest') {
      // Whatever is at work would refuse the sign-in, though the user had agreed to lose it.
      const { isChatAtWork, isServerAtWork } = window.ostrelAPI;
      if ((await isChatAtWork()) || (await isServerAtWork().catch(() => false)))
        return setErrors({ code: { error: 'chat-at-work' } });
      if (!(await mayQuit('sign-in'))) return;
    }
    const reply = await window.ostrelAPI.authVerify(phone, code);
    if (reply.relaunching) return setRelaunch(`settings.account.${reply.ok ? 'relaunching' : 'restartRelaunching'}`);
    if (reply.ok || reply.error === 'wrong-code') setCode(''); // the next one is pasted or typed into an empty field
    if (!reply.ok) return setErrors({ code: reply });
    setSent(false);
    raise('auth:changed');
    onSignedIn?.(reply);
  }

  async function run(action: Action, agreed = consent): Promise<void> {
    if (busy) return;
    if (!PHONE.test(phone)) return setErrors({ phone: { error: 'invalid-phone' } });
    if (action === 'login' && !CODE.test(code)) return setErrors({ code: { error: 'invalid-input' } });
    setErrors({});
    if (!agreed) return setAwaitingConsent(action);
    const mark = (now: boolean) => setRunning(now ? action : undefined);
    await whileBusy(mark, action === 'send' ? send : login).catch(() => setErrors({ code: {} }));
  }

  return {
    phone,
    code,
    consent,
    asksConsent: awaitingConsent !== undefined,
    running,
    busy,
    sent,
    cooldown,
    errors,
    relaunch,
    // A number often comes with its country's prefix, in one of its forms. None of here begins with that.
    setPhone(text: string) {
      setPhone(digits(text.replace(/\D/g, '').replace(/^(00)?86(?=1)/, ''), 11));
      setErrors((all) => ({ ...all, phone: undefined }));
    },
    setCode(text: string) {
      setCode(digits(text, 6));
      setErrors((all) => ({ ...all, code: undefined }));
    },
    setConsent,
    run,
    agree() {
      setAwaitingConsent(undefined);
      setConsent(true);
      if (awaitingConsent) void run(awaitingConsent, true);
    },
    decline: () => setAwaitingConsent(undefined),
  };
}
