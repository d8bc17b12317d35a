/**
 * Simplified Chinese texts for a check of the configuration and for the repairs it offers. Under
 * `issues` the key is a problem's code: `message` says what is wrong, `detail`, where there is
 * one, what follows from it, and `fix` what the automatic repair would do. `commandFailures` gives
 * the reason why a secrets command yielded nothing, and `fixes` the outcome of a repair. Names in
 * double braces are filled in from outside, so a translation may move them but has to spell them
 * the same. The 3 seconds and the 1 MB are plain text and don't follow a changed limit.
 */
export const healthZh = {
  unreadable: '{{name}} 无法读取。',
  unreadableAt: '{{name}} 第 {{line}} 行无法读取。',
  issues: {
    EMPTY_API_SERVER_KEY: {
      message: '未设置 API Server Key。',
      detail: '在 .env 里填好 API_SERVER_KEY 之前，经过网关的聊天会失败。',
    },
    API_SERVER_KEY_NON_CANONICAL: {
      message: 'API_SERVER_KEY 写在 config.yaml 里，而不是 .env。',
      detail: '引擎只从 .env 读取这个密钥。自动修复会把它复制过去，原来的条目不变。',
      fix: '把 API_SERVER_KEY 复制到 .env。',
    },
    MODEL_KEY_MISSING: {
      message: '当前模型使用 {{provider}}，但 .env 里没有 {{expectedKey}}，auth.json 里也没有凭据。',
      detail: '配好密钥之前，聊天会被模型服务拒绝。你可以在“提供商”里添加密钥、用 OAuth 登录，或换一个已有凭据的模型。',
    },
    UI_RUNTIME_ENVKEY_MISMATCH: {
      message: '{{to}} 是空的，而 {{from}} 有值，可能存错了名字。',
      detail:
        '当前模型的接口地址（{{baseUrl}}）需要 {{to}}，但只有 {{from}} 有值。自动修复会把值复制过去，原来的条目不变。',
      fix: '在 .env 里把 {{from}} 复制到 {{to}}。',
    },
    NON_ASCII_CREDENTIAL: {
      message: '{{keys}} 里有不该出现在密钥中的字符。',
      detail: '粘贴密钥时常会带上看不见的字符或全角字符，提供商会因此拒绝它。',
      fix: '从 .env 的 {{keys}} 里去掉这些字符。',
    },
    INTRANET_RECOVERY_REQUIRED: {
      message: '一体机已停用：它的一次配置变更被中断。',
      detail:
        '相关文件之后又被修改过，这次变更既无法完成也无法撤销。请检查 config.yaml 和 .env，再移走这里列出的文件，然后打开一体机设置。',
    },
    SECRETS_COMMAND_FAILED: { message: 'config.yaml 里的 secrets.command 没有给出密钥。' },
  },
  commandFailures: {
    'not-a-list': '请写成列表：第一项是程序，后面是参数。',
    'not-started': '程序无法启动，请检查名称和路径。',
    timeout: '它没有在 3 秒内结束。',
    'too-much-output': '它的输出超过了 1 MB。',
    failed: '它出错退出了。在终端里运行一次就能看到原因。',
  },
  fixes: {
    none: '{{code}} 无法自动修复。',
    nothingToMigrate: '没有需要迁移的内容。',
    hasServerKey: '.env 里已有 API_SERVER_KEY。',
    copiedServerKey: '已把 API_SERVER_KEY 复制到 .env。',
    missingContext: '缺少修复所需的密钥名称。',
    nothingToCopy: '{{from}} 是空的，没有可复制的值。',
    alreadyPopulated: '{{to}} 已有值，无需复制。',
    copied: '已把 {{from}} 复制到 {{to}}。',
    noKeys: '没有需要清理的密钥。',
    nothingToClean: '没有需要清理的内容。',
    cleaned: '已清理：{{keys}}。',
  },
};
