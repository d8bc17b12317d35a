/*
 * Renders the links to the privacy policy and the user agreement, and a dialog that asks for
 * consent to both. Nothing is stored here: the answer leaves through `onAgree` or `onCancel`, and
 * the dialog is open for as long as its parent mounts it.
 */
import { useI18n } from '../i18n/index.ts';
import { ConfirmDialog } from '../ui/index.ts';

interface LegalLinkProps {
  name: 'privacyPolicy' | 'userAgreement';
  address: 'privacyUrl' | 'termsUrl';
}

function LegalLink({ name, address }: LegalLinkProps) {
  const { t } = useI18n();
  // The address is itself a translation, so it can differ by language.
  const href = t(`settings.account.${address}`);
  return (
    <a
      href={href}
      onClick={(event) => {
        // Without this the click would also navigate the application's own window to the document.
        event.preventDefault();
        void window.ostrelAPI.openExternal(href);
      }}
    >
      {t(`settings.account.${name}`)}
    </a>
  );
}

/** The two documents that one agrees to, as part of a sentence. */
export function LegalLinks() {
  const { t } = useI18n();
  return (
    <>
      <LegalLink name="privacyPolicy" address="privacyUrl" />
      {t('settings.account.consentAnd')}
      <LegalLink name="userAgreement" address="termsUrl" />
    </>
  );
}

export function ConsentConfirm({ onAgree, onCancel }: { onAgree(): void; onCancel(): void }) {
  const { t } = useI18n();
  return (
    <ConfirmDialog
      open
      overlayClassName="above-gate"
      title={t('settings.account.consentConfirmTitle')}
      confirmLabel={t('settings.account.consentAgree')}
      cancelLabel={t('settings.account.consentCancel')}
      onConfirm={onAgree}
      onCancel={onCancel}
    >
      <p>
        {t('settings.account.consentConfirmLead')}
        <LegalLinks />
        {t('settings.account.consentConfirmTail')}
      </p>
    </ConfirmDialog>
  );
}
