import { useRef, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { type AttachmentError, attachmentErrorText, PastedText, processFiles } from '../attachments/index.ts';
import { commitDraft, type DraftBinding } from '../drafts/index.ts';
import type { ChatRunActivity } from '../runs/index.ts';

/** An Enter that follows a refusal so closely was pressed without having seen it. */
const UNSEEN_MS = 1000;

/** Reads files into the draft, one batch after the other, whatever is typed meanwhile, and whichever chat is looked at. */
export function useFileIntake(binding: DraftBinding, remoteMode: boolean, activity?: ChatRunActivity) {
  const { t } = useI18n();
  const [reading, setReading] = useState(0);
  const [error, setError] = useState('');
  const queue = useRef({ last: Promise.resolve<unknown>(undefined), batches: 0, refusedAt: -Infinity, refused: false });

  async function read(files: readonly File[]): Promise<AttachmentError[]> {
    const { attachments: present = [], sessionId } = binding.read() ?? {};
    const named = files.map((file) => (file instanceof PastedText ? file.beside(present) : file));
    const { attachments, errors } = await processFiles(named, present.length, { sessionId, remoteMode });
    const joined = commitDraft(binding, (draft) => ({ attachments: [...draft.attachments, ...attachments] }));
    const refusal = joined ? errors[0] && attachmentErrorText(errors[0], t) : t('chat.draftChangedDuringAttachment');
    if (refusal) {
      Object.assign(queue.current, { refused: true, refusedAt: performance.now() });
      setError(refusal);
    }
    return errors;
  }

  /** `files` may itself take a moment: it counts as being read from now on. */
  function ingestFiles(files: readonly File[] | Promise<readonly File[]>): Promise<AttachmentError[]> {
    const state = queue.current;
    if (state.batches === 0) {
      Object.assign(state, { refused: false, refusedAt: -Infinity });
      setError('');
    }
    setReading(++state.batches);
    const done = state.last.then(async () => read(await files)).finally(() => setReading(--state.batches));
    state.last = done;
    void activity?.holdPage(done, true);
    return done;
  }

  /**
   * Whether a message may go now: at once when no file is on its way, else when those of now are read. A file that was
   * refused keeps it back, once.
   */
  function clearance(): boolean | Promise<boolean> {
    const state = queue.current;
    const answer = (isClear: boolean) => {
      state.refusedAt = -Infinity;
      return isClear;
    };
    if (state.batches === 0) return answer(performance.now() - state.refusedAt > UNSEEN_MS);
    return state.last.then(() => answer(!state.refused));
  }

  return { isReading: reading > 0, error, clearError: () => setError(''), ingestFiles, clearance };
}

/** Cells of a spreadsheet come as text and as a picture of that text: beside text, only real files count. */
export async function withoutRenderings(files: readonly File[]): Promise<File[]> {
  const isReal = async (file: File) =>
    !file.type.startsWith('image/') || (await window.ostrelAPI.inspectAttachmentFile(file).catch(() => null)) !== null;
  const real = await Promise.all(files.map(isReal));
  return files.filter((_, index) => real[index]);
}
