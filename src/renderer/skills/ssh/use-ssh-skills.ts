/*
 * Loads the installed and offered skills and carries out changes to them. Each request carries the
 * connection's revision. `install` and `uninstall` both run through `change`, which marks the
 * skill as under way, turns any failure into a text and rereads the installed list after a
 * success. All failures end up in the one `error`, which the next load or change clears.
 */
import { useCallback, useEffect, useState } from 'react';
import type { InstalledSkill, ShippedSkill } from '../../../shared/skills/records.ts';
import { whileBusy } from '../../../shared/while-busy.ts';
import { useI18n } from '../../i18n/index.ts';
import { toast } from '../../ui/index.ts';
import { failureText, rejection } from '../failure-text.ts';

/** The skills of one profile on one SSH host. Another profile or connection gets a new list. */
export function useSshSkills(profile: string, revision: string) {
  const { t } = useI18n();
  const [installed, setInstalled] = useState<InstalledSkill[]>([]);
  const [offered, setOffered] = useState<ShippedSkill[]>([]);
  const [loading, setLoading] = useState(true);
  const [error, setError] = useState('');
  const [underWay, setUnderWay] = useState<string>();
  const [detail, setDetail] = useState<{ skill: InstalledSkill; text: string }>();
  const api = window.ostrelAPI;

  const fail = useCallback((failure: unknown) => setError(failureText(rejection(failure))), []);
  const loadInstalled = useCallback(
    () => api.listInstalledSkills(profile, revision).then(setInstalled),
    [profile, revision],
  );
  const load = useCallback(async () => {
    setError('');
    // Each list is stored as soon as its own answer arrives, so one that could be read is still
    // shown when the other fails.
    const read = () => Promise.all([loadInstalled(), api.listBundledSkills(revision).then(setOffered)]);
    await whileBusy(setLoading, read).catch(fail);
  }, [loadInstalled, revision, fail]);
  useEffect(() => void load(), [load]);

  function open(skill: InstalledSkill): void {
    // Opens at once with an empty text. The answer is taken only while this same skill is shown,
    // so a slow one can't reopen a closed description or overwrite another.
    setDetail({ skill, text: '' });
    api
      .getSkillContent(skill.path, revision, profile)
      .then((text) => setDetail((shown) => (shown?.skill === skill ? { skill, text } : shown)), fail);
  }

  /** Answers why it failed. */
  function change(name: string, request: Promise<{ success: boolean; error?: string }>, failureKey: string) {
    const mark = (busy: boolean) => setUnderWay(busy ? name : undefined);
    return whileBusy(mark, async () => {
      setError('');
      // A rejected request takes the form of a failed reply, so both go the same way from here.
      const reply = await request.catch((failure) => ({ success: false, ...rejection(failure) }));
      // Empty means success. A failure without a code, such as { success: false }, gets the text
      // of `failureKey`.
      const reason = reply.success ? '' : reply.error ? failureText({ error: reply.error }) : t(failureKey);
      setError(reason);
      // If only this reading fails, the error is shown but `reason` stays empty, so an uninstall
      // still counts as done.
      if (reply.success) await loadInstalled().catch(fail);
      return reason;
    });
  }

  const install = (name: string) => change(name, api.installSkill(name, profile, revision), 'skills.installFailed');

  async function uninstall(name: string): Promise<void> {
    const reason = await change(name, api.uninstallSkill(name, profile, revision), 'skills.uninstallFailed');
    // The description stays open after a failure and closes only once the skill is gone.
    if (reason) return void toast(reason, { tone: 'bad' });
    setDetail(undefined);
    toast(t('skills.uninstallSuccess', { name }));
  }

  return {
    installed,
    offered,
    loading,
    error,
    underWay,
    detail,
    load,
    open,
    install,
    uninstall,
    close: () => setDetail(undefined),
    clearError: () => setError(''),
  };
}
