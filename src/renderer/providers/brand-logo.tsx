import { useI18n } from '../i18n/index.ts';
import { ProfileAvatar } from '../ui/index.ts';
import { providerLabelKey } from './offered.ts';

interface BrandLogoProps {
  /** A provider's id, or the name of its key. */
  provider: string;
  size?: number;
}

/** The first letter of a provider's name. Always stands beside the name. */
export function BrandLogo({ provider, size }: BrandLogoProps) {
  const { t } = useI18n();
  return <ProfileAvatar name={t(providerLabelKey(provider))} size={size} />;
}
