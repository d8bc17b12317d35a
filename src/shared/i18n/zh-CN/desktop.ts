export const desktopZh = {
  startFailed: {
    noWindow: '窗口未能打开，原因见日志。',
    noBrowser: '请先安装 Chromium、Google Chrome 或 Microsoft Edge，然后重新启动。',
    title: 'Quorvel 启动失败',
    text: '无法安全打开本机数据空间，请重启应用后重试。',
  },
  chooser: {
    folder: '选择文件夹',
    file: '选择文件',
    save: '另存为',
    create: '新建文件夹',
    cancel: '取消',
    choose: '选择',
    replace: '替换',
    newName: '新建文件夹',
  },
};
