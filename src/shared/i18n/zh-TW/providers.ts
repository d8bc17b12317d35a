/**
 * Traditional Chinese texts for the providers page: its heading and the sign-in with a
 * subscription, from the hint through success or failure to a line for each plan.
 */
export const providersZhTw = {
  title: '供應商',
  subtitle: '設定 LLM 供應商、API 金鑰與憑證集區',
  oauth: {
    sectionTitle: '訂閱 / OAuth 方案',
    sectionHint: '使用供應商訂閱而非 API 金鑰登入。授權會在瀏覽器中完成。',
    signIn: '登入',
    runningHint: '請依照下方步驟完成登入。',
    successHint: '登入成功。現在可以選擇此供應商。',
    failed: '登入失敗。',
    codexDesc: '使用你的 ChatGPT Codex 方案',
    xaiDesc: '使用你的 xAI Grok 訂閱',
    qwenDesc: '使用你的 Qwen 訂閱',
    geminiDesc: '使用你的 Google AI Pro / Gemini 方案',
    minimaxDesc: '使用你的 MiniMax 訂閱',
  },
};
