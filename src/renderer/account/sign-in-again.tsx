import { useI18n } from '../i18n/index.ts';
import { Banner, Button } from '../ui/index.ts';
import type { Leaving } from './use-leaving.ts';

/** For a login that the service has ended while its data root was in use. Quorvel leaves that by itself later, or now. */
export function SignInAgain({ leaving }: { leaving: Leaving }) {
  const { t } = useI18n();
  return (
    <Banner
      tone="warn"
      actions={
        <Button busy={leaving.busy} onClick={leaving.signInAgain}>
          {t('navigation.accountSignInAgain')}
        </Button>
      }
    >
      {t('settings.account.endedWhileAtWork')}
    </Banner>
  );
}
