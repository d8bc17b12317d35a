/*
 * Shows one profile's soul text in a `TextEditor` and adds a button that resets it. The text is
 * read through `useReading`, and both the editor's save and the reset read it again afterwards
 * through `reload`. Editor and reset each have a `useSaving` of their own, but they name the same
 * unsaved text by `place` and 'soul'.
 */
import { useCallback } from 'react';
import { useI18n } from '../i18n/index.ts';
import { Banner, Button, LoadFailure, Skeleton, useConfirm, useUnsaved } from '../ui/index.ts';
import { useReading } from '../use-reading.ts';
import { TextEditor } from './text-editor.tsx';
import { useSaving } from './use-saving.ts';

export function Soul({ profile, place, visible }: { profile: string; place: string; visible: boolean }) {
  const { t } = useI18n();
  const {
    value: content,
    failure,
    reload,
  } = useReading(
    useCallback(() => window.ostrelAPI.readSoul(profile), [profile]),
    { wanted: visible },
  );
  // Only the setter is needed here: called with nothing, it discards what was typed in the editor
  // below.
  const [, setUnsaved] = useUnsaved(place, 'soul');
  const { busy, error, save } = useSaving(reload);
  const [confirm, question] = useConfirm();
  // Compared with undefined, so an empty text still opens the editor. Once a text was read, a
  // later failure to read doesn't take the editor away. The hooks all stand above this early
  // return, as React needs them in the same order at each render.
  if (content === undefined)
    return failure === undefined ? <Skeleton /> : <LoadFailure onRetry={reload}>{t('memory.loadFailed')}</LoadFailure>;

  async function reset() {
    if (
      !(await confirm({
        title: t('soul.resetTitle'),
        text: t('soul.resetConfirm'),
        confirmLabel: t('soul.reset'),
        danger: true,
      }))
    )
      return;
    // The text last read goes along with the request, as it does when writing. What was typed is
    // given up only after the reset succeeded, so a refused one costs the user nothing.
    if (await save('reset', async () => Boolean(await window.ostrelAPI.resetSoul(profile, content)))) setUnsaved();
  }

  return (
    <>
      {error && (
        <Banner tone="bad" reveal>
          {error}
        </Banner>
      )}
      <TextEditor
        place={place}
        what="soul"
        content={content}
        label={t('soul.subtitle')}
        placeholder={t('soul.placeholder')}
        rows={12}
        saveLabel={t('memory.save')}
        note={() => t('soul.hint')}
        actions={
          <Button kind="quiet" icon="undo" busy={!!busy} onClick={reset}>
            {t('soul.reset')}
          </Button>
        }
        write={(text, read) => window.ostrelAPI.writeSoul(text, profile, read)}
        onRefresh={reload}
      />
      {question}
    </>
  );
}
