import { render, screen } from '@testing-library/react';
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

test('a messenger is called as on the page that connects it', async () => {
  await setLocale('zh-CN');
  stubApi({
    listCronJobs: () => [job],
    getConnectionConfig: () => ({ mode: 'local' }),
    gatewayStatus: () => true,
    listCronDeliveryTargets: () => [
      { id: 'feishu', name: 'Feishu', home_target_set: false, home_env_var: 'FEISHU_HOME_CHANNEL' },
    ],
  });
  render(<Schedules profile="default" visible />);
  await screen.findByText('结果未送达：选择接收人后，结果才会发送到“飞书”。');
  expect(screen.queryByText(/Feishu/)).toBeNull();
});
