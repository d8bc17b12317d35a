const ENGLISH = {
  folder: 'Choose a folder',
  file: 'Choose a file',
  save: 'Save as',
  create: 'New folder',
  cancel: 'Cancel',
  choose: 'Choose',
  replace: 'Replace',
  newName: 'New folder',
};
const CHINESE: typeof ENGLISH = {
  folder: '选择文件夹',
  file: '选择文件',
  save: '另存为',
  create: '新建文件夹',
  cancel: '取消',
  choose: '选择',
  replace: '替换',
  newName: '新建文件夹',
};

/** In the language of the desktop, like the system's own choosers. */
export function chooserTexts(locale = Intl.DateTimeFormat().resolvedOptions().locale): typeof ENGLISH {
  return locale.startsWith('zh') ? CHINESE : ENGLISH;
}
