/*
 * Checks the rules behind the schedules page without drawing it: how a form becomes a cron
 * expression and is put into words, which target is preselected, and how a delivery error is told.
 * The words are compared in English.
 */
import { expect, test } from 'vitest';
import { t } from '../i18n/index.ts';
import { deliveryChoice, deliveryFailure, targetName } from './delivery.ts';
import { buildSchedule, DEFAULT_TIMING, describeSchedule } from './schedule-text.ts';

const describe = (schedule: string) => describeSchedule(schedule, (key, values) => t(key, 'en', values));

// Each form overrides only some of the defaults. '07:05' is split and reversed into "5 7"; an
// empty time leaves three fields, too few for cron. A step of 45 is valid cron, but uneven within
// the hour, so it gets no words, while 99 is beyond the 59 of the minutes.
test.each([
  [{ frequency: 'minutes' }, '*/30 * * * *', 'Every 30 minutes'],
  [{ frequency: 'hourly' }, '0 */1 * * *', 'Every hour'],
  [{ dailyTime: '07:05' }, '5 7 * * *', 'Every day at 07:05'],
  [{ frequency: 'weekly', weeklyDay: '0' }, '0 9 * * 0', 'Every Sunday at 09:00'],
  [{ frequency: 'custom', customCron: ' */45  * * * *' }, '*/45 * * * *', undefined],
  [{ frequency: 'custom', customCron: '5,10-20/5 2 * JAN mon-fri' }, '5,10-20/5 2 * JAN mon-fri', undefined],
  [{ frequency: 'custom', customCron: '0 2 * *' }, undefined, undefined],
  [{ frequency: 'custom', customCron: '99 2 * * 1' }, undefined, undefined],
  [{ dailyTime: '' }, undefined, undefined],
])('%j', (form, schedule, words) => {
  expect(buildSchedule({ ...DEFAULT_TIMING, ...form })).toBe(schedule);
  expect(describe(schedule ?? '')).toBe(words);
});

test('a messenger is preselected only for an engine that is known to run elsewhere', () => {
  const targets = [{ id: 'weixin', name: 'Weixin', home_target_set: true, home_env_var: null }];
  const modes = ['local', 'ssh', undefined] as const;
  // An undefined mode means that it isn't known yet: nothing is preselected then.
  expect(modes.map((mode) => deliveryChoice('local', targets, mode))).toEqual(['local', 'weixin', '']);
  const shown = modes.map((mode) => targetName('local', { targets, mode }, (key) => t(key, 'en')));
  expect(shown).toEqual(['Save locally only', 'Save on the host only', 'Save locally only']);
});

test.each([
  ['TELEGRAM_HOME_CHANNEL is not set.', false, 'Nothing reaches Telegram until you choose who gets it there.'],
  ['TELEGRAM_HOME_CHANNEL is not set.', true, undefined],
  ['Telegram is down.', true, 'Telegram is down.'],
])('why a result did not arrive: %s (chosen since: %s)', (reason, home_target_set, words) => {
  const targets = [{ id: 'telegram', name: 'Telegram', home_target_set, home_env_var: 'TELEGRAM_HOME_CHANNEL' }];
  const say = (key: string, values: { name: string }) => t(key, 'en', values);
  expect(deliveryFailure(reason, ['telegram'], { targets, mode: 'local' }, say)).toBe(words);
  // Without the list of targets no reason is given, not even one that would otherwise pass through
  // unchanged.
  expect(deliveryFailure(reason, ['telegram'], { mode: 'local' }, say)).toBeUndefined();
});
