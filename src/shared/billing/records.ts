/** Top-ups are whole fen; balances and costs are yuan. Times are milliseconds since the epoch. */

export type BillingReply<Fields> = ({ ok: true } & Fields) | { ok: false; error: string };

export interface Balance {
  balanceYuan?: number;
  lowBalanceYuan?: number;
}

export interface OrderTerms {
  expiresAt?: number;
  /** The service's clock, which `expiresAt` goes by. */
  serverNow?: number;
  supportsCancel: boolean;
}

export interface RechargeOrder extends OrderTerms {
  orderId?: string;
  qrPngBase64?: string;
  /** What will be charged. That of a reused order may differ from what was asked for. */
  amountFen?: number;
  reused: boolean;
}

/** An order that waits for its money, as the page remembers it. */
export interface PendingRechargeOrder {
  orderId: string;
  qrPngBase64: string;
  amountFen: number;
  /** By this machine's clock. */
  expiresAt: number;
}

export interface RechargeStatus extends OrderTerms {
  status: 'credited' | 'pending';
  state?: string;
  /** Null where the service says that nobody cancelled; absent where it says nothing. */
  cancelledAt?: number | null;
}

export interface RechargeCancellation {
  state?: string;
  retryAfterMs?: number;
}

export interface RechargeHistoryRecord {
  id: string;
  channel: string;
  status: 'credited' | 'pending' | 'expired' | 'refunded_full' | 'refunded_partial';
  cancelledAt?: number | null;
  amountYuan: number;
  /** Old records have no date. */
  createdAt?: number | null;
}

export interface UsageDetailRow {
  id: string;
  model?: string;
  promptTokens?: number;
  completionTokens?: number;
  cacheTokens?: number;
  costYuan?: number;
  costYuanExact?: string;
  occurredAt: number;
}

/** The totals are those of the whole range, not of the page. */
export interface UsageDetailPage {
  rows: UsageDetailRow[];
  total: number;
  totalTokens: number;
  totalPriceYuan: number;
  totalPriceYuanExact?: string;
}
