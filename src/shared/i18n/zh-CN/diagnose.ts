export const diagnoseZh = {
  title: '配置健康检查',
  description:
    '审计桌面端的配置(环境变量、config.yaml、模型),揭示常导致聊天失败的不一致项,并在可安全自动应用时提供一键修复。',
  rerun: '重新检查',
  loading: '正在检查配置…',
  lastKnownReport: '以下问题来自上次成功检查，不代表本次已验证的结果。',
  allGood: '未检测到问题。您的配置看起来一致。',
  errors: {
    load: '无法读取配置健康状态',
    rerun: '无法重新检查配置健康状态',
    readback: '修复请求已返回，但未能重查确认健康状态',
    fix: '配置修复请求失败',
  },
  banner: {
    lead: '检测到配置问题:',
    errors: '{{count}} 个错误',
    warnings: '{{count}} 个警告',
    infos: '{{count}} 条提示',
    showDetails: '查看详情',
  },
  apiKeyBanner: {
    lead: '未设置 API Server Key — 聊天将失败。',
    setNow: '立即设置',
  },
  apiKeyModal: {
    title: '设置 API Server Key',
    description:
      '引擎网关需要 API_SERVER_KEY 来验证请求，现在设置即可开始聊天。如果密钥存在 secrets.provider 指向的密码库（KeePassXC、Bitwarden 等）里，可以忽略这条提醒，密钥会由密码库提供。',
    label: 'API Server Key',
    placeholder: 'sk-… 或任意密钥',
    autoGenerate: '自动生成',
    hint: '您可以粘贴自己的密钥,或生成一个随机 UUID。',
  },
  fix: {
    apply: '修复',
    running: '正在修复…',
    success: '修复已应用。',
    failure: '修复失败。',
  },
};
