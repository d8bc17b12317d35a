/*
 * Edits one profile: a picture or colour is saved as soon as it is chosen, and deletion comes
 * after a question. Changes go through `save`, which shows a failure and then has the owner read
 * the profiles again. The result returns through the `profile` prop; only a colour just picked is
 * held here meanwhile. Pictures are scaled down before they are sent, and a later choice overtakes
 * one still being read.
 */
import { type CSSProperties, useId, useRef, useState } from 'react';
import { PROFILE_COLORS, type ProfileSummary } from '../../../shared/engine/profiles.ts';
import { whileBusy } from '../../../shared/while-busy.ts';
import { useI18n } from '../../i18n/index.ts';
import { refusalOf } from '../../refusal.ts';
import { Banner, Button, Dialog, Field, ProfileAvatar, useConfirm } from '../../ui/index.ts';
import { useLatest } from '../../use-latest.ts';
import { explain } from '../refusals.ts';
import { scaledAvatar } from './picture.ts';
import '../agents.css';

export interface ProfileModalProps {
  name: string;
  /**
   * Missing when the list has no profile of that name; the dialog then goes by `name` alone.
   */
  profile?: ProfileSummary;
  open: boolean;
  onClose(): void;
  /**
   * The dialog has finished leaving. The owner unmounts the editor only then.
   */
  onExited(): void;
  onChanged(): unknown;
  /** Closes the profile's tabs and deletes it. */
  remove(): Promise<{ success: boolean; error?: string }>;
}

/** A profile's face, which changes at once, and its end. */
export default function ProfileModal({ name, profile, open, onClose, onExited, onChanged, remove }: ProfileModalProps) {
  const { t } = useI18n();
  const api = window.ostrelAPI;
  const group = useId();
  // The file input is hidden; the visible button clicks it through this.
  const chooser = useRef<HTMLInputElement>(null);
  const [confirm, question] = useConfirm();
  /** Shown while it is being saved: arrow keys go on from it. */
  const [picked, setPicked] = useState<string>();
  const [error, setError] = useState<string>();
  const [deleting, setDeleting] = useState(false);
  const beginPicture = useLatest();
  // The list still has the old colour while a new one is being saved, so the pick goes first. It
  // stays after a success and is dropped when a save fails.
  const color = picked ?? profile?.color;

  // Takes a function instead of a promise, so the old error is gone before the change starts. A
  // failed change ends here as a message, which is why callers needn't catch it.
  async function save(change: () => Promise<unknown>) {
    setError(undefined);
    try {
      await change();
    } catch (failure) {
      // Without the pick, the swatches and the face fall back to the colour in the list.
      setPicked(undefined);
      setError(explain(refusalOf(failure), 'profiles.saveFailed'));
    }
    // Runs after a failure too, so the page shows what is stored and not what was hoped for.
    onChanged();
  }

  async function takePicture(file: File) {
    const isNewest = beginPicture(); // A large file may be read long after another choice.
    // Scaling rejects for a file that is no picture; undefined stands for that. The message waits
    // for the check below, so a file that has been overtaken doesn't complain either.
    const avatar = await scaledAvatar(file).catch(() => undefined);
    if (!isNewest()) return;
    if (!avatar) setError(t('profiles.pictureUnreadable'));
    else await save(() => api.setProfileAvatar(name, avatar));
  }

  async function removePicture() {
    // Outdates a picture that is still being scaled. It would otherwise be saved after the removal
    // and bring a face back.
    beginPicture();
    await save(() => api.removeProfileAvatar(name));
  }

  // Out of reach for 'default', which gets no delete button.
  async function askAndDelete() {
    const title = t('profiles.deleteQuestion', { name });
    if (
      !(await confirm({
        title,
        text: t('profiles.deleteWarning'),
        confirmLabel: t('agents.deleteTitle'),
        danger: true,
      }))
    )
      return;
    setError(undefined);
    // `remove` reports failure in its result, so nothing is caught here. On failure the dialog
    // stays open with the reason.
    const result = await whileBusy(setDeleting, remove);
    if (result.success) onClose();
    else setError(explain(result.error, 'agents.deleteFailed'));
  }

  // Serves the button and the dialog's own ways of closing. Neither works during a deletion, whose
  // failure would otherwise have no place to show.
  const close = () => deleting || onClose();
  return (
    <Dialog
      open={open}
      onClose={close}
      onExitComplete={onExited}
      title={profile?.name ?? name}
      className="profile-dialog"
      footer={
        <>
          {name !== 'default' && (
            <Button kind="quiet" icon="trash" busy={deleting} onClick={askAndDelete}>
              {t('agents.deleteTitle')}
            </Button>
          )}
          <span className="fill" />
          <Button disabled={deleting} onClick={close}>
            {t('common.close')}
          </Button>
        </>
      }
    >
      {error && <Banner tone="bad">{error}</Banner>}
      <Field group label={t('profiles.picture')}>
        <div className="ends face">
          <ProfileAvatar name={name} color={color} avatar={profile?.avatar} size={56} />
          <Button onClick={() => chooser.current?.click()}>{t('profiles.choosePicture')}</Button>
          {profile?.avatar && (
            <Button kind="quiet" onClick={removePicture}>
              {t('profiles.removePicture')}
            </Button>
          )}
          <input
            ref={chooser}
            type="file"
            accept="image/png,image/jpeg,image/webp,image/gif"
            hidden
            onChange={({ target }) => {
              // Taken before the field is emptied, since that clears its files as well.
              const file = target.files?.[0];
              target.value = ''; // The same file may be chosen again.
              if (file) void takePicture(file);
            }}
          />
        </div>
      </Field>
      <Field group label={t('profiles.color')}>
        <div className="swatches" role="radiogroup" aria-label={t('profiles.color')}>
          {PROFILE_COLORS.map((swatch, at) => (
            <input
              key={swatch}
              type="radio"
              name={group}
              aria-label={t('profiles.colorNumber', { number: at + 1 })}
              style={{ '--own': swatch } as CSSProperties}
              checked={swatch === color}
              onChange={() => {
                // Set before the call: the radio is controlled and would jump back to the old
                // colour until the list was read again.
                setPicked(swatch);
                void save(() => api.setProfileColor(name, swatch));
              }}
            />
          ))}
        </div>
      </Field>
      {question}
    </Dialog>
  );
}
