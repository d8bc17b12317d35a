export const filesZh = {
  atLine: '{{file}} 第 {{line}} 行',
  withPlace: '{{text}}（{{place}}）',
  errors: {
    'yaml-unreadable': '配置 YAML 无法解析，原件已保留',
    'yaml-repeated-key': '配置里有两个 {{key}}，删掉其中一个即可',
    'yaml-bad-path': '不支持的 YAML 路径',
    'yaml-no-container': '无法写入 {{key}}：YAML 父节点不是容器',
    'yaml-no-scalar': '{{key}}：配置目标不是可替换标量，原件已保留',
    'yaml-unverified': '{{key}}：YAML 窄修改核对失败，请手动修改',
    'env-unreadable': '有一行不是“名称=值”的格式，请检查引号',
    'env-bad-key': '“{{key}}”不能用作环境变量名',
    'env-bad-value': '{{key}} 的值不能换行',
    'file-changed': '文件刚被其他程序改过，这次没有保存，请重试',
    'file-busy': '另一个 Quorvel 正在写这个文件，请重试',
    'file-read-only': '文件是只读的，没有保存',
    'file-not-utf8': '文件不是 UTF-8 文本，请另存为 UTF-8',
  },
};
