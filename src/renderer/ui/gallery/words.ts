/*
 * Supplies the gallery with its languages and with sample words in the current one. The two tables
 * are tied by position: the index of a locale in `LANGUAGES` is the index of its text in every
 * entry of `SAMPLES`. `useWords` looks up that index and flattens the samples to one string per
 * name.
 */
import { useI18n } from '../../i18n/index.ts';

/**
 * A language added, removed or moved here needs the same change in each sample, or words would
 * appear in the wrong language. The values are what the gallery hands to `setLocale`.
 */
export const LANGUAGES = [
  { value: 'en', label: 'English' },
  { value: 'zh-CN', label: '简体中文' },
  { value: 'ar', label: 'العربية' },
] as const;

/** Samples in the order of `LANGUAGES`: a Latin script, a dense one, and one that runs from right to left. */
const SAMPLES = {
  title: ['Pieces', '组件', 'المكوّنات'],
  about: ['What every screen is made of.', '所有界面都由它们组成。', 'ما تتكوّن منه كل شاشة.'],
  controls: ['Controls', '控件', 'عناصر التحكم'],
  forms: ['Forms', '表单', 'النماذج'],
  data: ['Data', '数据', 'البيانات'],
  states: ['States', '状态', 'الحالات'],
  icons: ['Icons', '图标', 'الأيقونات'],
  save: ['Save', '保存', 'حفظ'],
  test: ['Test connection', '测试连接', 'اختبار الاتصال'],
  cancel: ['Cancel', '取消', 'إلغاء'],
  remove: ['Delete model', '删除模型', 'حذف النموذج'],
  add: ['Add model', '添加模型', 'إضافة نموذج'],
  rename: ['Rename', '重命名', 'إعادة التسمية'],
  move: ['Move to project', '移到项目', 'نقل إلى مشروع'],
  menu: ['Menu', '菜单', 'القائمة'],
  pointer: ['Menu at the pointer', '右键菜单', 'قائمة عند المؤشر'],
  toast: ['Toast', '提示', 'إشعار'],
  undo: ['Undo', '撤销', 'تراجع'],
  saved: ['The model was saved.', '模型已保存。', 'تم حفظ النموذج.'],
  final: ['This can’t be undone.', '此操作无法撤销。', 'لا يمكن التراجع عن ذلك.'],
  search: ['Search models', '搜索模型', 'ابحث في النماذج'],
  name: ['Name', '名称', 'الاسم'],
  required: ['Enter a name.', '请输入名称。', 'أدخل اسمًا.'],
  model: ['Model', '模型', 'النموذج'],
  provider: ['Provider', '提供商', 'المزوّد'],
  key: ['API key', 'API 密钥', 'مفتاح API'],
  local: ['Stays on this computer.', '只保存在这台电脑上。', 'يبقى على هذا الحاسوب.'],
  notes: ['Notes', '备注', 'ملاحظات'],
  rounded: ['Rounded corners', '圆角', 'زوايا مستديرة'],
  standard: ['Use as default', '设为默认', 'استخدام كافتراضي'],
  tokens: ['Tokens', '用量', 'الرموز'],
  amount: ['Amount', '金额', 'المبلغ'],
  active: ['Active', '使用中', 'نشط'],
  failed: ['Failed', '失败', 'فشل'],
  files: ['Files', '文件', 'الملفات'],
  empty: ['Nothing here yet', '还没有内容', 'لا شيء هنا بعد'],
  details: ['Details', '详情', 'التفاصيل'],
  drop: ['Choose an archive, or drop it here.', '选择压缩包，或拖到这里。', 'اختر أرشيفًا أو أفلته هنا.'],
  choose: ['Choose file', '选择文件', 'اختيار ملف'],
  unread: ['The list could not be read.', '无法读取列表。', 'تعذّرت قراءة القائمة.'],
  breakIt: ['Fail to draw', '模拟绘制失败', 'محاكاة فشل الرسم'],
} as const;

/**
 * Follows the locale through `useI18n` and builds a new object at each call, so the result is no
 * use as a dependency of an effect.
 */
export function useWords() {
  const { locale } = useI18n();
  // For `zh-CN` this is 1. For a locale that isn't listed it is -1, where no text stands, and so
  // the next line falls back to the first, English one.
  const at = LANGUAGES.findIndex(({ value }) => value === locale);
  const words = Object.entries(SAMPLES).map(([name, texts]) => [name, texts[at] ?? texts[0]]);
  // `Object.fromEntries` forgets which keys it was given; the cast restores them, so that a
  // misspelt `w.svae` is a type error. It holds because the entries come from `SAMPLES` itself and
  // none is left out.
  return Object.fromEntries(words) as Record<keyof typeof SAMPLES, string>;
}
