/** A dozen answers as models write them, with what readers of Markdown stumble over. Whoever draws answers looks at these. */
export const ANSWERS: readonly string[] = [
  `部署分三步：
1. 安装依赖：

   \`\`\`bash
   npm install --registry https://registry.example.com --fetch-timeout 600000 --prefer-offline --no-audit --no-fund --loglevel warn
   \`\`\`
2. 检查配置：

   | 名称 | 说明 | 默认值 | 地址 |
   |---|---|---|---|
   | 端口 | 服务监听的端口，重启后生效 | 8080 | https://docs.example.com/configuration/server/port-and-address#default-values |
3. 启动。`,

  `> The report says:
>
> \`\`\`text
> 2026-12-27 10:15:32.481 WARN  [pool-3-thread-12] com.example.service.OrderService - order 20261227-0001 took 18234 ms
> \`\`\`
>
> So it was the database.`,

  '白天10~20度，夜里5~10度，适合~~徒步~~骑行。降水概率约30~40%。',

  `**注意：**请先备份数据。**重要！**不要在**高峰期**运行，**“只读模式”**下除外。

- **第一步：**停止服务
- **第二步（可选）：**清理缓存`,

  '请打开 https://nodejs.org/，点击“下载”。文档在https://nodejs.org/docs/latest/api/（英文），镜像见 www.example.com。**完成后**重启终端。',

  `你喜欢哪一种？
A. 苹果
B. 香蕉
C. 橙子

Ada Example
12 Long Street
London`,

  `| 方案 | 优点 | 缺点 | 参考 |
|---|---|---|---|
| 自建机房，由自己的团队维护 | 数据完全留在公司内部，可以按需要扩展 | 前期投入高，需要专人值守 | https://example.com/reports/2026/infrastructure/on-premises-versus-cloud-total-cost-of-ownership.pdf |
| 云服务 | 开通快 | 长期费用高 | https://example.com/reports/2026/infrastructure/cloud.pdf |`,

  `The function, whole:

\`\`\`python
${Array.from({ length: 60 }, (_, line) => `def step_${line + 1}(value: int) -> int:  # ${'x'.repeat(line % 7)}`).join('\n')}
\`\`\``,

  `\`\`\`diff
--- a/server.ts
+++ b/server.ts
@@ -1,3 +1,3 @@
 const port = 8080;
-listen(port);
+listen(port, '127.0.0.1');
\`\`\``,

  `##### Deep headings

They are no smaller than the text.

###### And deeper

1. One
   - inside
     > quoted \`code that is rather long and goes on and on without a good place to break it anywhere at all\`
2. Two[^1]

[^1]: 来源：内部报告。`,

  `الخطوات:

1. افتح الملف \`config.yaml\`.
2. غيّر القيمة إلى 8080.`,

  `总结如下
---
| 月份 | 收入 | 支出 | 结余 | 同比 | 环比 | 备注 |
|---|---:|---:|---:|---:|---:|---|
| 一月 | 12,500.00 | 8,300.50 | 4,199.50 | +12% | -3% | 春节前备货 |
| 二月 | 9,800.00 | 7,100.00 | 2,700.00 | +5% | -22% | |`,

  `Your README:

\`\`\`markdown
# Project

\`\`\`bash
npm install
\`\`\`

## Use
\`\`\`

Questions 3, 7 and 12 were wrong:

3. 2*3*4 = 24, and 2**10 = 1024
7. See ~/project/__init__.py, C:\\Users\\ada\\.ssh\\config and *.ts, *.tsx
12. \\[ a_1 \\\\ b_{2} \\]

| 早餐 | 午餐 |
|---|---|
| 豆浆<br>油条 | 面条 |
以上。
---
###还有别的吗？`,
];
