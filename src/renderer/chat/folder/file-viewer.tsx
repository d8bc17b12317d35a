/*
 * Shows one file in a dialog, as a picture, rendered Markdown, coloured code or a notice that it
 * can't be shown. The path goes through `load`, which settles on one `Shown`, and the body is
 * rendered by its kind. A second, independent request asks whether an editor opens the file; its
 * answer picks the button in the header, and both buttons call the same `open`.
 */
import { useEffect, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { AppModal, AppModalTitle, Badge, Banner, Button, Empty, Icon, IconButton, Spinner } from '../../ui/index.ts';
import { onWindowEvent } from '../../window-events.ts';
import { AgentMarkdown, ColouredCode, DocumentFolderContext } from '../transcript/index.ts';
import { fileIcon, isBinaryFile, isImageFile, isMarkdownFile, languageOf } from './file-kinds.ts';
import { displayName, parentPath } from './paths.ts';

/**
 * 100 × 1024. The same figure limits the reading and goes to the colouring as `longest`, so raise
 * both together through this constant.
 */
const MOST_BYTES = 102_400;

/**
 * The kind decides which fields exist: `imageUrl` and `content` can be reached only after a check
 * of `kind`.
 */
type Shown =
  | { kind: 'loading' | 'failed' | 'binary' }
  | { kind: 'image'; imageUrl: string }
  | { kind: 'text'; content: string; truncated: boolean };

/**
 * The name is judged first, so a file with a known binary ending is never read. What remains is
 * read as text and judged by its content.
 */
async function load(path: string): Promise<Shown> {
  if (isBinaryFile(path)) return { kind: 'binary' };
  if (isImageFile(path)) {
    const imageUrl = await window.ostrelAPI.readImageFile(path);
    return imageUrl ? { kind: 'image', imageUrl } : { kind: 'failed' };
  }
  const text = await window.ostrelAPI.readFile(path, MOST_BYTES);
  // Tests the answer, not its content: an empty file still counts as text.
  if (!text) return { kind: 'failed' };
  // A NUL character gives away binary data behind an ending that isn't listed.
  return text.content.includes('\0') ? { kind: 'binary' } : { kind: 'text', ...text };
}

interface FileViewerProps {
  filePath: string;
  /** Only a file of this machine opens in another application. */
  canOpen: boolean;
  onClose(): void;
}

/** One file of the chat's folder, over the chat. For another file, mount another viewer. */
export function FileViewer({ filePath, canOpen, onClose }: FileViewerProps) {
  const { t } = useI18n();
  const [shown, setShown] = useState<Shown>({ kind: 'loading' });
  const [notOpened, setNotOpened] = useState(false);
  // Undefined until the answer comes, and for good if `canOpen` is false: then neither button
  // shows. True offers to open the file, false to show it in its folder.
  const [opens, setOpens] = useState<boolean>();
  // Neither goes back to loading nor drops a late answer when the path changes, which is why
  // another file needs another viewer.
  useEffect(() => void load(filePath).then(setShown, () => setShown({ kind: 'failed' })), [filePath]);

  // A question that fails counts as a no, so the folder button still appears.
  useEffect(() => {
    if (canOpen) void window.ostrelAPI.opensInEditor(filePath).then(setOpens, () => setOpens(false));
  }, [canOpen, filePath]);

  // A link in the file opens behind this dialog.
  useEffect(() => onWindowEvent('web-preview:navigate', onClose), [onClose]);

  const name = displayName(filePath);
  const truncated = shown.kind === 'text' && shown.truncated;
  // Both a refusal and a rejected call raise the banner; a later success takes it away.
  const open = async () => setNotOpened(!(await window.ostrelAPI.openFileInEditor(filePath).catch(() => false)));
  return (
    <AppModal open onOpenChange={onClose} className="file-viewer">
      <header>
        <Icon name={isImageFile(filePath) ? 'image' : fileIcon(name)} />
        <div className="fill">
          <div className="ends">
            <AppModalTitle className="cut">
              <bdi>{name}</bdi>
            </AppModalTitle>
            {truncated && <Badge>{t('chat.worktree.fileTruncated')}</Badge>}
            {shown.kind === 'image' && <Badge>{t('chat.worktree.imageLabel')}</Badge>}
          </div>
          <p className="note soft code cut" data-tip={filePath}>
            {filePath}
          </p>
        </div>
        {opens && (
          <Button size="small" icon="open" data-tip={t('chat.worktree.openInEditor')} onClick={open}>
            {t('chat.worktree.open')}
          </Button>
        )}
        {opens === false && (
          <Button size="small" icon="folder" onClick={open}>
            {t('skills.showInFolder')}
          </Button>
        )}
        <IconButton icon="close" label={t('chat.worktree.closeFile')} onClick={onClose} />
      </header>
      {notOpened && <Banner tone="bad">{t('panels.cannotOpenFile')}</Banner>}
      {truncated && !notOpened && <Banner>{t('chat.worktree.fileTruncatedWarning')}</Banner>}
      <section
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by keyboard too.
        tabIndex={0}
        aria-label={name}
        data-kind={isMarkdownFile(name) && shown.kind === 'text' ? 'prose' : shown.kind}
      >
        {shown.kind === 'loading' && <Spinner label={t('chat.worktree.loading')} />}
        {shown.kind === 'failed' && <Empty icon="alert" title={t('panels.fileUnreadable')} />}
        {shown.kind === 'binary' && (
          <Empty icon="file" title={t('chat.worktree.binaryCannotPreview')}>
            {opens && t('chat.worktree.binaryOpenHint')}
          </Empty>
        )}
        {shown.kind === 'image' && <img src={shown.imageUrl} alt={name} onError={() => setShown({ kind: 'failed' })} />}
        {shown.kind === 'text' &&
          (isMarkdownFile(name) ? (
            <div className="prose">
              <DocumentFolderContext value={parentPath(filePath)}>
                <AgentMarkdown>{shown.content}</AgentMarkdown>
              </DocumentFolderContext>
            </div>
          ) : (
            <pre>
              <ColouredCode
                code={shown.content.replaceAll('\r\n', '\n')}
                language={languageOf(name) ?? ''}
                longest={MOST_BYTES}
              />
            </pre>
          ))}
      </section>
    </AppModal>
  );
}
