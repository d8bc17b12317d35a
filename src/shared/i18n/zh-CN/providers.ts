/**
 * Simplified Chinese texts for the page of model providers. `model` covers changes that succeeded
 * only in part, where either the library or the default model is settled and the other is not, so
 * each text says what was kept and what to do next. `sources` groups the ways to connect, and
 * `oauth` follows a sign-in from start to success or failure.
 */
export const providersZh = {
  title: '提供商',
  subtitle: '配置 LLM 提供商、API 密钥和凭据池',
  model: {
    defaultUnconfirmed: '模型库已保存，但暂时无法确认当前默认模型。填写内容已保留，请稍后重试确认。',
    librarySaveFailed: '默认模型已应用，但模型库保存失败。已保留填写内容，请点“完成”重试保存模型库。',
    selectionChanged: '默认模型已在其他位置更改。填写内容已保留，请重新确认后再点“完成”；本次未切换运行态。',
  },
  sources: {
    managed: {
      title: '托管服务',
      hint: '分别检查 Quorvel 账号、余额与可用模型。这里按配置方式分组，不代表当前运行线路的归属。',
      account: '账户',
      models: '模型库',
    },
    byok: {
      title: '自带密钥 / 订阅授权',
      hint: '管理提供商密钥、凭据条目与订阅登录；需要选择提供商时，使用同一个模型编辑器明确选择。',
      edit: '编辑提供商',
    },
    custom: {
      title: '自定义 / 本地连接',
      hint: '打开共用模型编辑器后，明确选择 Local / Others，再配置端点或预设。仅打开编辑器不会更改模型或连接。',
      edit: '编辑连接',
    },
  },
  oauth: {
    sectionTitle: '订阅 / OAuth 套餐',
    sectionHint: '使用提供商订阅而非 API 密钥登录。授权在浏览器中完成。',
    signIn: '登录',
    runningHint: '请按照下方步骤完成登录。',
    successHint: '登录成功。现在可以选择此提供商。',
    failed: '登录失败。',
    codexDesc: '使用您的 ChatGPT Codex 套餐',
    xaiDesc: '使用您的 xAI Grok 订阅',
    qwenDesc: '使用您的 Qwen 订阅',
    geminiDesc: '使用您的 Google AI Pro / Gemini 套餐',
    minimaxDesc: '使用您的 MiniMax 订阅',
    vuskDesc: '使用您的 Vusk Portal 订阅登录',
  },
};
