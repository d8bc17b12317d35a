import { render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { expect, test } from 'vitest';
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

test('a messenger is called as on the page that connects it, and who chose a recipient isn’t asked for one again', async () => {
  await setLocale('zh-CN');
  const env: Record<string, string> = {};
  stubApi({
    listCronJobs: () => [job],
    getConnectionConfig: () => ({ mode: 'local' }),
    isGatewayStopped: () => false,
    listCronDeliveryTargets: () => [
      { id: 'feishu', name: 'Feishu', home_target_set: !!env.FEISHU_HOME_CHANNEL, home_env_var: 'FEISHU_HOME_CHANNEL' },
    ],
    listApprovedPairings: () => ({ ok: true, approved: [{ platform: 'feishu', user_id: 'wang', user_name: '王芳' }] }),
    getMessagingPlatforms: () => ({ platforms: [] }),
    getEnv: () => ({ ...env }),
    setEnv: (key: string, value: string) => void Object.assign(env, { [key]: value }),
  });
  render(<Schedules profile="default" visible />);
  await screen.findByText('结果未送达：选择接收人后，结果才会发送到“飞书”。');
  expect(screen.queryByText(/Feishu/)).toBeNull();
  await userEvent.click(screen.getByText('汇总库存'));
  await userEvent.selectOptions(await screen.findByLabelText('接收人'), await screen.findByText('王芳'));
  // Long before the page asks for the messengers again by itself.
  await expect.poll(() => screen.queryByText(/结果未送达/), { timeout: 20_000 }).toBeNull();
});
