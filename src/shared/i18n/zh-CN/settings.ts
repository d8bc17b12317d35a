/**
 * Simplified Chinese texts for the settings: navigation, theme, corners, font and language, and
 * the messages for a local engine that fails to start. Theme and font labels are keyed by the
 * choice they name.
 */
export const settingsZh = {
  title: '设置',
  appearanceHint: '选择你喜欢的界面外观',
  nav: {
    appearance: '外观',
    language: '语言',
    groups: {
      general: '通用',
      ostrel: 'Quorvel',
    },
  },
  theme: {
    label: '主题',
    system: '跟随系统',
    light: '浅色',
    dark: '深色',
    githubLight: '冷调浅色',
    solarizedLight: '暖调浅色',
  },
  roundedCorners: {
    label: '圆角',
    hint: '关闭后，整个应用使用直角',
  },
  font: {
    label: '字体',
    manrope: 'Manrope',
    system: '系统字体',
    hint: '选择界面字体',
  },
  language: {
    label: '语言',
  },
  backendSelfCheck: {
    startFailed: '本地引擎启动失败',
    programMissing: '本地引擎文件不完整。请使用完整安装包修复，或联系管理员。',
    open: '查看诊断',
  },
};
