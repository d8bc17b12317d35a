import { later } from '../channel.ts';

export const billingChannels = {
  'billing-balance': later(),
  'billing-history': later(),
  'billing-usage': later(),
  'billing-usage-detail': later(),
  'recharge-wechat-create': later(),
  'recharge-wechat-status': later(),
  'recharge-wechat-cancel': later(),
};
