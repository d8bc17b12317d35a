/*
 * Types the requests for balance, past recharges, usage and a WeChat recharge. Every result is
 * wrapped in `BillingReply`.
 */
import type { BillingDateRange } from '../../shared/billing/days.ts';
import type {
  Balance,
  BillingReply,
  RechargeCancellation,
  RechargeHistoryRecord,
  RechargeOrder,
  RechargeStatus,
  UsageDetailPage,
} from '../../shared/billing/records.ts';
import { call } from '../channel.ts';

/**
 * Status and cancellation need the id of an order. Mind the units: a recharge is asked in fen,
 * usage is summed in yuan, so 10 yuan is `amountFen` 1000.
 */
export const billingChannels = {
  'billing-balance': call<[], BillingReply<Balance>>(),
  'billing-history': call<[], BillingReply<{ records: RechargeHistoryRecord[] }>>(),
  'billing-usage': call<[], BillingReply<{ models: unknown[]; totalYuan: number }>>(),
  'billing-usage-detail': call<
    [limit?: number, offset?: number, range?: BillingDateRange],
    BillingReply<UsageDetailPage>
  >(),
  'recharge-wechat-create': call<[amountFen: number], BillingReply<RechargeOrder>>(),
  'recharge-wechat-status': call<[orderId: string], BillingReply<RechargeStatus>>(),
  'recharge-wechat-cancel': call<[orderId: string], BillingReply<RechargeCancellation>>(),
};
