export const providersEn = {
  oauth: {
    qwenDesc: 'Use your Qwen subscription',
    minimaxDesc: 'Use your MiniMax subscription',
  },
};
