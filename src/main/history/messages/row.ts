/** A row of the engine's `messages` table, as far as history needs it. */
export interface StoredMessageRow {
  id: number;
  role: string;
  content: string | null;
  display_kind: string | null;
  display_metadata: string | null;
  /** What the store found in the whole result. Missing on rows of a remote engine. */
  tool_outcome?: string | null;
  /** 1 when `content` may be only the beginning. */
  tool_content_bounded?: number;
  timestamp: number;
  tool_call_id: string | null;
  tool_calls: string | null;
  tool_name: string | null;
  reasoning: string | null;
  reasoning_content: string | null;
  reasoning_details: string | null;
}
