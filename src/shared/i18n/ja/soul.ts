export const soulJa = {
  title: 'ペルソナ',
  subtitle: 'SOUL.md でエージェントの性格、口調、常に守る指示を定義します',
  resetTitle: '既定に戻す',
  reset: 'リセット',
  resetConfirm: '既定のペルソナに戻しますか？現在の内容は失われます。',
  placeholder: 'エージェントのペルソナをここに記述...',
  hint: 'このファイルは会話のたびに読み込まれます。エージェントの性格、話し方、常に守る指示を定義できます。',
};
