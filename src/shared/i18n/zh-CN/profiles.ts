/**
 * Simplified Chinese texts for listing, switching, editing and deleting profiles. The keys under
 * `refusals` are codes with hyphens, hence the quotes, and must match the code that a refusal
 * carries. The 64 characters in the first one are plain text.
 */
export const profilesZh = {
  loadFailed: '档案列表读取失败。',
  switchGone: '切换档案失败：{{name}} 已不存在。',
  remoteNotice: {
    title: '当前连接无法使用“{{feature}}”',
    text: '通过地址连接的引擎不开放它的文件。改用本地或 SSH 连接后即可使用。',
  },
  refusals: {
    'profile-name-invalid': '名称要以字母或数字开头，最多 64 个字符。',
    'profile-name-reserved': '这是 Windows 的保留名称，请换一个。',
    'profile-exists': '已有同名档案，换一个名称。',
    'profile-not-found': '这个档案已不存在。',
    'profile-still-running': '档案正在进行的工作没有停下，所以什么都没删除。请稍后重试。',
  },
  picture: '头像',
  choosePicture: '选择图片',
  removePicture: '移除图片',
  pictureUnreadable: '这个文件不是可用的图片，请选择 PNG、JPEG 或 WebP 文件。',
  color: '颜色',
  colorNumber: '颜色 {{number}}',
  saveFailed: '修改没有保存',
  deleteQuestion: '删除 {{name}}？',
  deleteWarning:
    '它的对话、计划任务、看板、记忆、技能、设置、密钥和登录信息会被永久删除。它的标签页会关闭，正在进行的任务会停止。',
};
