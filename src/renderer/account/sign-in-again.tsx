import { useI18n } from '../i18n/index.ts';
import { Banner, Button } from '../ui/index.ts';
import type { Leaving } from './use-leaving.ts';

/** For a login that the service has ended while a chat was at work. Quorvel leaves its data root by itself later, or now. */
export function SignInAgain({ leaving }: { leaving: Leaving }) {
  const { t } = useI18n();
  return (
    <Banner
      tone="warn"
      actions={
        <Button busy={leaving.busy} onClick={leaving.signOut}>
          {t('navigation.accountSignInAgain')}
        </Button>
      }
    >
      {t('settings.account.endedWhileAtWork')}
    </Banner>
  );
}
