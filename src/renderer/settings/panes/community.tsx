/*
 * Shows the maker's name, picture code and website from the build settings, leaving out each one
 * that is empty.
 */
import { BUILD_SETTINGS } from '../../../shared/build-settings.ts';
import { useI18n } from '../../i18n/index.ts';
import { Button, Empty, Icon } from '../../ui/index.ts';
import { MarkedText } from '../marked-text.tsx';

/** The maker's channels, as far as the build names them. */
export function CommunityPane() {
  const { t } = useI18n();
  // The picture also decides the wording beside the name: `scan` when there is one, `search`
  // otherwise. The name may be missing while the picture is there, which is why the alternative
  // text is trimmed.
  const { makerName: maker, qrPicture, website } = BUILD_SETTINGS.community;
  // Empty strings count as not named. One channel is enough to show the pane.
  if (!maker && !qrPicture && !website) return <Empty icon="people" title={t('settingsPanes.community.none')} />;
  return (
    <>
      {maker && (
        <p className="soft">
          <MarkedText of={`settingsPanes.community.${qrPicture ? 'scan' : 'search'}`} values={{ maker }} />
        </p>
      )}
      {qrPicture && (
        <div className="qr community-code">
          <img src={qrPicture} alt={t('settingsPanes.community.picture', { maker }).trim()} />
        </div>
      )}
      {website && (
        <div className="ends">
          <Button icon="globe" data-tip={website} onClick={() => window.ostrelAPI.openExternal(website)}>
            {t('settings.linkWebsite')}
            <Icon name="open" size={14} className="mirror" />
          </Button>
        </div>
      )}
    </>
  );
}
