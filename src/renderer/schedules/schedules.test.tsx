/*
 * Drives the whole schedules page in Chinese against a stubbed engine, as a user would: clicking,
 * typing and waiting for text. `open` sets up the stub and renders the page; tests then change the
 * arrays and objects they handed in, or replace single calls, to play what happens on the engine's
 * side. Several tests make the connection fail or hold back a reply, since the order in which
 * answers arrive is what they are about.
 */
import { render, screen, within } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { expect, test, vi } from 'vitest';
import type { CronJob } from '../../shared/engine/schedules.ts';
import { stubApi } from '../api.fixture.ts';
import { setLocale } from '../i18n/index.ts';
import { Schedules } from './schedules.tsx';

const job = {
  id: '1',
  name: '汇总库存',
  schedule: '0 9 * * *',
  state: 'active',
  deliver: ['feishu'],
  skills: [],
  last_delivery_error: 'FEISHU_HOME_CHANNEL is not set.',
} as Partial<CronJob>;

/**
 * `platform` has to equal the target's id, by which the page picks a messenger's contacts.
 */
const li = { platform: 'feishu', user_id: 'li', user_name: '李明' };
const wang = { platform: 'feishu', user_id: 'wang', user_name: '王芳' };

/**
 * `env` ties the calls together: storing a recipient through `setEnv` makes the next list of
 * targets say `home_target_set`, which is what ends the complaint about a missing recipient. The
 * arrays are read at each call, so a test can add to them later.
 */
async function open(jobs: Partial<CronJob>[], approved: object[]) {
  await setLocale('zh-CN');
  const env: Record<string, string> = {};
  stubApi({
    listCronJobs: () => jobs,
    getConnectionConfig: () => ({ mode: 'local' }),
    isGatewayStopped: () => false,
    listCronDeliveryTargets: () => [
      { id: 'feishu', name: 'Feishu', home_target_set: !!env.FEISHU_HOME_CHANNEL, home_env_var: 'FEISHU_HOME_CHANNEL' },
    ],
    listApprovedPairings: () => ({ ok: true, approved: [...approved] }),
    getMessagingPlatforms: () => ({ platforms: [] }),
    getEnv: () => ({ ...env }),
    setEnv: (key: string, value: string) => void Object.assign(env, { [key]: value }),
  });
  return render(<Schedules profile="default" visible />);
}

// The stub calls the messenger "Feishu", so that name showing up anywhere would mean that the
// engine's name was used instead of the page's own.
test('a messenger is called as on the page that connects it, and who chose a recipient isn’t asked for one again', async () => {
  await open([job], [wang]);
  await screen.findByText('结果未送达：选择接收人后，结果才会发送到“飞书”。');
  expect(screen.queryByText(/Feishu/)).toBeNull();
  await userEvent.click(screen.getByText('汇总库存'));
  // Waiting for the option makes sure that the contacts have been read, as the field is disabled
  // before that.
  await userEvent.selectOptions(await screen.findByLabelText('接收人'), await screen.findByText('王芳'));
  // Long before the page asks for the messengers again by itself.
  await expect.poll(() => screen.queryByText(/结果未送达/), { timeout: 20_000 }).toBeNull();
});

// The stub offers only Feishu as a target, so DingTalk counts as switched off although an older
// delivery error is stored as well.
test('a task for a messenger that is switched off says so, without the engine’s names', async () => {
  await open([{ ...job, deliver: ['dingtalk'], last_delivery_error: 'DINGTALK_HOME_CHANNEL is not set.' }], []);
  await screen.findByText('“钉钉”未启用，结果不会发送到那里。请在“网关”页面中启用。');
  expect(screen.getByText(/^每天 09:00/).textContent).toBe('每天 09:00 · 钉钉');
  // Ignoring case, this catches both the id and the variable's name from the stored error.
  expect(screen.queryByText(/dingtalk/i)).toBeNull();
});

test('every open task names the one who gets its results, whoever chose them where, and contacts approved meanwhile', async () => {
  const approved: object[] = [];
  await open([job, { ...job, id: '2', name: '晨报' }], approved);
  for (const name of ['汇总库存', '晨报']) await userEvent.click(await screen.findByText(name));
  // Looks the fields up anew at each call instead of holding on to elements from an earlier
  // render.
  const shown = () => screen.getAllByLabelText<HTMLSelectElement>('接收人');
  await expect.poll(() => screen.queryAllByText(/还没有可以接收结果的联系人/)).toHaveLength(2);
  approved.push(li, wang);
  await userEvent.click(screen.getByRole('button', { name: '刷新' }));
  // The first row chooses one contact, then the second row the other. Both fields must follow each
  // time, because the recipient is one setting for the messenger and not one for each job.
  for (const [at, name] of ['李明', '王芳'].entries()) {
    const field = shown()[at] as HTMLSelectElement;
    // Searched within the field, since both fields offer an option of the same name.
    await userEvent.selectOptions(field, await within(field).findByText(name));
    await expect.poll(() => shown().map((it) => it.selectedOptions[0]?.text)).toEqual([name, name]);
  }
});

test('a paused task keeps its row until the page comes in front again', async () => {
  // The second job runs a day earlier, so it is expected first although it is handed in last.
  const at = (day: number) => `2030-01-0${day}T09:00:00+08:00`;
  const jobs = [
    { ...job, next_run_at: at(2) },
    { ...job, id: '2', name: '晨报', next_run_at: at(1) },
  ];
  const page = await open(jobs, []);
  const names = () => screen.getAllByText(/^(汇总库存|晨报)$/).map((it) => it.textContent);
  await screen.findByText('晨报');
  expect(names()).toEqual(['晨报', '汇总库存']);
  Object.assign(window.ostrelAPI, {
    // Changes the job that the list returns, so the reload after the pause already tells of the
    // new state. `Object.assign` gives back the object, which is truthy, and so the reply is the
    // success.
    pauseCronJob: async () => Object.assign(jobs[1] as object, { state: 'paused' }) && { success: true },
  });
  await userEvent.click(screen.getByText('晨报'));
  await userEvent.click(screen.getByRole('button', { name: '暂停' }));
  await screen.findByText('已暂停');
  expect(names()).toEqual(['晨报', '汇总库存']);
  // Hiding and showing the page is what lets the order change: the paused job then falls behind
  // the active one.
  for (const visible of [false, true]) page.rerender(<Schedules profile="default" visible={visible} />);
  await expect.poll(names).toEqual(['汇总库存', '晨报']);
});

test('a new task gets the focus in its place among the others, unless somebody types elsewhere by then', async () => {
  const jobs: Partial<CronJob>[] = [job, { ...job, id: '2', name: '晨报' }];
  await open(jobs, []);
  // The page scrolls to the new row, and the test needs no more of that than a call that does
  // nothing.
  Element.prototype.scrollIntoView = () => {};
  Object.assign(window.ostrelAPI, {
    getModelConfig: async () => ({ provider: 'custom', model: 'practice', baseUrl: '' }),
    createCronJob: async (_: string, name: string) => {
      // Put between the two others, so the page can't find the new task by looking at the end of
      // the list.
      jobs.splice(1, 0, { ...job, id: name, name });
      return { success: true };
    },
  });
  async function create(name: string) {
    await userEvent.click(screen.getByRole('button', { name: '新建任务' }));
    await userEvent.type(screen.getByRole('textbox', { name: '要做什么' }), name);
    await userEvent.click(screen.getByRole('button', { name: '创建任务' }));
  }
  await screen.findByText('晨报');
  await create('天气');
  await expect.poll(() => document.activeElement?.textContent).toMatch(/^天气/);
  const field = document.body.appendChild(document.createElement('input'));
  // Holds back the list until the test has moved the focus. Otherwise the new row could arrive
  // first and take it rightly.
  const listed = Promise.withResolvers<void>();
  Object.assign(window.ostrelAPI, { listCronJobs: () => listed.promise.then(() => [...jobs]) });
  await create('新闻');
  // The dialog has to close while the list is still pending; only then is there a gap in which
  // somebody could type elsewhere.
  await expect.poll(() => screen.queryByRole('dialog')).toBeNull();
  field.focus();
  listed.resolve();
  await screen.findByText('新闻');
  expect(document.activeElement).toBe(field);
  field.remove();
});

test('a task whose line broke is looked for in the list, and not made twice', async () => {
  // This older job already has the prompt that is about to be typed, so finding that prompt in the
  // list doesn't prove that the new task was made.
  const jobs: Partial<CronJob>[] = [{ ...job, prompt: '天气' }];
  await open(jobs, []);
  let isListed = false;
  // The reply for a request whose fate is unknown: the task may exist or not.
  const createCronJob = vi.fn(async () => ({ success: false, error: 'job-in-doubt' }));
  Object.assign(window.ostrelAPI, {
    getModelConfig: async () => ({ provider: 'custom', model: 'practice', baseUrl: '' }),
    createCronJob,
    listCronJobs: () => (isListed ? Promise.resolve([...jobs]) : Promise.reject(new Error('no line'))),
  });
  await screen.findByText('汇总库存');
  await userEvent.click(screen.getByRole('button', { name: '新建任务' }));
  await userEvent.type(screen.getByRole('textbox', { name: '要做什么' }), '天气');
  const create = screen.getByRole('button', { name: '创建任务' });
  await userEvent.click(create);
  await screen.findByText(/任务可能已经创建/);
  // As if the first request had reached the engine after all. The second click must find this job
  // and close the dialog without creating another.
  jobs.push({ ...job, id: '2', name: '天气', prompt: '天气' });
  isListed = true;
  await userEvent.click(create);
  await expect.poll(() => screen.queryByRole('dialog')).toBeNull();
  expect(createCronJob).toHaveBeenCalledTimes(1);
});

test('what was changed after the line broke counts: the task that was made before goes', async () => {
  const jobs: Partial<CronJob>[] = [{ ...job, prompt: '天气' }];
  await open(jobs, []);
  let isBroken = true;
  Object.assign(window.ostrelAPI, {
    getModelConfig: async () => ({ provider: 'custom', model: 'practice', baseUrl: '' }),
    async createCronJob(schedule: string, prompt: string) {
      // The job is added even when the reply tells of a broken line, so the first attempt does
      // leave a task behind.
      jobs.push({ ...job, id: `new ${jobs.length}`, schedule, prompt });
      return isBroken ? { success: false, error: 'job-in-doubt' } : { success: true };
    },
    async removeCronJob(id: string) {
      jobs.splice(
        jobs.findIndex((it) => it.id === id),
        1,
      );
      return { success: true };
    },
    listCronJobs: async () => {
      if (isBroken) throw new Error('no line');
      return [...jobs];
    },
  });
  await screen.findByText('汇总库存');
  await userEvent.click(screen.getByRole('button', { name: '新建任务' }));
  await userEvent.type(screen.getByRole('textbox', { name: '要做什么' }), '天气');
  const create = screen.getByRole('button', { name: '创建任务' });
  await userEvent.click(create);
  await screen.findByText(/任务可能已经创建/);
  // The form no longer matches the task from the first attempt, so that one can't simply be
  // accepted as the result.
  await userEvent.selectOptions(screen.getByLabelText('频率'), 'hourly');
  isBroken = false;
  await userEvent.click(create);
  await expect.poll(() => screen.queryByRole('dialog')).toBeNull();
  // Three entries would mean that the first attempt's daily task was left beside the hourly one.
  // The daily one that remains is the job from the start.
  expect(jobs.map(({ schedule }) => schedule)).toEqual(['0 9 * * *', '0 */1 * * *']);
});

test('a run that nobody heard to the end is open until the list tells of it', async () => {
  const run = { ...job, last_run_at: '2030-01-01T09:00:00+08:00' };
  await open([run], []);
  Object.assign(window.ostrelAPI, { triggerCronJob: async () => ({ success: false, outcome: 'unheard' }) });
  await userEvent.click(await screen.findByText('汇总库存'));
  await userEvent.click(screen.getByRole('button', { name: '立即运行' }));
  await screen.findByText(/任务可能仍在运行/);
  // The list returns this same object, so the refresh brings a later run than the one noted at the
  // click, and the notice has to go.
  run.last_run_at = '2030-01-01T10:00:00+08:00';
  await userEvent.click(screen.getByRole('button', { name: '刷新' }));
  await expect.poll(() => screen.queryByText(/任务可能仍在运行/)).toBeNull();
});
