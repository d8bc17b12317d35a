export const providersZh = {
  oauth: {
    qwenDesc: '使用您的 Qwen 订阅',
    minimaxDesc: '使用您的 MiniMax 订阅',
  },
};
