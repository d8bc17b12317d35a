/*
 * Shows the gateway and its messaging platforms, refreshed by polling, and opens the dialogs for
 * settings, sign-in and pairing. `reload` gathers three requests into one view, from which the
 * card, the rows and the dialogs are fed. Changes to a platform, whether from a row, the settings
 * or the Weixin sign-in, go through `save`, which may ask before it ends running work and reloads
 * afterwards. On a local connection it also stops deliveries to users whom the change has put out.
 */
import { useState } from 'react';
import type { GatewayStartResult } from '../../shared/engine/gateway.ts';
import { CHINA_MESSAGING_PLATFORM_IDS } from '../../shared/messaging/catalog.ts';
import {
  type MessagingPlatform,
  type MessagingPlatformUpdate,
  mendedLists,
  putOutBy,
  type WeixinCredentials,
} from '../../shared/messaging/records.ts';
import { useI18n } from '../i18n/index.ts';
import { refusalOf } from '../refusal.ts';
import { Empty, IconButton, LoadFailure, PageFrame, SearchInput, useConfirm } from '../ui/index.ts';
import { useLatest } from '../use-latest.ts';
import { usePolling } from '../use-polling.ts';
import { endDelivery } from './end-delivery.ts';
import { GatewayCard } from './gateway-card.tsx';
import { PairingApprovalModal } from './pairing-modal.tsx';
import { PlatformDialog } from './platform-dialog.tsx';
import { type PlatformDialogKind, PlatformRow } from './platform-row.tsx';
import { WeixinQrModal } from './weixin-qr-modal.tsx';
import { failureText, platformDescription, platformName } from './words.ts';
import './messaging.css';

const REFRESH_MS = 4000;

/**
 * Empty until the first answer. A failed refresh fills in `error` alone and keeps the rest from
 * the last good one.
 */
interface GatewayView {
  platforms?: MessagingPlatform[];
  port?: number;
  isStarting?: boolean;
  isSavedForLater?: boolean;
  failure?: GatewayStartResult;
  hasKey?: boolean;
  isLocal?: boolean;
  error?: string;
}

export function GatewayPage({ profile, visible }: { profile: string; visible: boolean }) {
  const { t } = useI18n();
  const api = window.ostrelAPI;
  // Until the connection is known it counts as not local, so the card would rather ask before it
  // stops something.
  const [{ platforms, port, isStarting, isSavedForLater, failure, hasKey, isLocal = false, error }, setView] =
    useState<GatewayView>({});
  const [search, setSearch] = useState('');
  // Keeps the id, not the platform, so that an open dialog gets the newest record after each
  // refresh.
  const [dialog, setDialog] = useState<{ kind: PlatformDialogKind; id: string }>();
  const [confirm, question] = useConfirm();
  const begin = useLatest();

  async function reload(): Promise<void> {
    // Polling, the refresh button and a finished save can overlap. Only the answer to the latest
    // call is shown, whatever order the answers come in.
    const isNewest = begin();
    const found = await Promise.all([
      api.getMessagingPlatforms(profile),
      api.getApiServerKeyStatus(profile).catch(() => undefined), // then nothing is said of the key
      api.getConnectionConfig(),
    ]).then(
      ([list, key, { mode }]) => ({
        platforms: list.platforms,
        port: list.gatewayPort,
        isStarting: list.isGatewayStarting,
        isSavedForLater: list.isSavedForLater,
        failure: list.gatewayFailure,
        hasKey: key?.hasKey,
        isLocal: mode === 'local',
        error: undefined,
      }),
      (failure) => ({ error: failureText(failure, t) }),
    );
    // A good answer carries `error: undefined` and so clears an earlier error in the merge.
    if (isNewest()) setView((old) => ({ ...old, ...found }));
  }
  usePolling(reload, REFRESH_MS, visible);

  const lockOut = {
    title: t('gateway.lockOut.title'),
    text: t('gateway.lockOut.text'),
    confirmLabel: t('gateway.lockOut.confirm'),
    danger: true,
  };

  async function save(id: string, update: MessagingPlatformUpdate): Promise<void> {
    const before = platforms?.find((it) => it.id === id);
    // The mended lists of the current record go along with each change, even a mere switch. The
    // values in `update.env` come last and win over them.
    const env = { ...(before && mendedLists(before)), ...update.env };
    const send = (endsWork?: true) => api.updateMessagingPlatform(id, { ...update, env }, profile, endsWork);
    // The first try doesn't allow ending work. If it is refused for that reason, the user is
    // asked, and a yes sends the same change again with permission; a no passes the refusal on.
    // The reload runs in either case and is over before `sent` settles.
    const sent = send()
      .catch(async (failure) => {
        if (refusalOf(failure) !== 'gateway-at-work' || !(await confirm(lockOut))) throw failure;
        await send(true);
      })
      .finally(reload);
    // `sent` is awaited twice. Here the refusal 'gateway-goes-on' is let pass, because the change
    // was saved and the deliveries still have to be dealt with. Any other failure ends the method
    // before that.
    await sent.catch((failure) => {
      if (refusalOf(failure) !== 'gateway-goes-on') throw failure; // else it was saved
    });
    // Compared with the record from before the change. Over a remote connection, or for an unknown
    // platform, nobody counts as put out.
    const out = isLocal && before ? putOutBy(update, before) : [];
    if (out.length > 0) await endDeliveryTo(id, out);
    // Now a 'gateway-goes-on' reaches the caller after all, so it can be told to the user.
    await sent;
  }

  async function endDeliveryTo(id: string, out: string[]): Promise<void> {
    const reply = await api.listApprovedPairings(profile);
    // Someone approved by pairing may still write even if a list no longer names them. With a and
    // b put out and b approved on this platform, only a goes on to `endDelivery`. If the reply
    // isn't ok, nobody counts as approved.
    const mayStill = new Set(reply.ok ? reply.approved.flatMap((it) => (it.platform === id ? it.user_id : [])) : []);
    await endDelivery(
      id,
      out.filter((it) => !mayStill.has(it)),
      profile,
    );
  }

  // Signing in also switches the platform on, in the same update as the credentials.
  const landWeixinCredentials = ({ account_id, token, base_url }: WeixinCredentials) =>
    save('weixin', {
      env: { WEIXIN_ACCOUNT_ID: account_id, WEIXIN_TOKEN: token, WEIXIN_BASE_URL: base_url },
      enabled: true,
    });

  const sought = search.trim().toLowerCase();
  // An empty search is contained in each text, so it finds everything. Translated names and
  // descriptions are searched as well as the raw id and name.
  const found = (platforms ?? []).filter((it) =>
    [it.id, it.name, platformName(it, t), platformDescription(it, t)].some((text) =>
      text.toLowerCase().includes(sought),
    ),
  );
  // The first group follows the order of the catalogue, the second the order in which the
  // platforms were listed.
  const groups = {
    'gateway.chinaPlatforms': CHINA_MESSAGING_PLATFORM_IDS.flatMap((id) => found.filter((it) => it.id === id)),
    'gateway.otherPlatforms': found.filter(({ id }) => !CHINA_MESSAGING_PLATFORM_IDS.includes(id)),
  };
  // Undefined once the platform is no longer listed; the settings and pairing dialogs then close
  // by not being rendered. The sign-in needs no platform.
  const opened = platforms?.find(({ id }) => id === dialog?.id);
  const close = () => setDialog(undefined);

  // Whether the gateway runs is read from the first platform's record. An empty list leaves it
  // unknown, which disables the card's buttons. The loading state ends with the first answer or
  // the first failure.
  return (
    <PageFrame
      title={t('gateway.title')}
      description={t('gateway.subtitle')}
      loading={!platforms && !error}
      actions={
        <IconButton icon="refresh" label={t('gateway.refresh')} hint={t('gateway.refreshTooltip')} onClick={reload} />
      }
      banner={error && <LoadFailure onRetry={reload}>{error}</LoadFailure>}
    >
      <GatewayCard
        profile={profile}
        running={platforms?.[0]?.gateway_running}
        port={port}
        isStarting={isStarting}
        isSavedForLater={isSavedForLater}
        failure={failure}
        hasKey={hasKey}
        isLocal={isLocal}
        reload={reload}
      />
      <div className="tools">
        <SearchInput label={t('gateway.searchPlaceholder')} value={search} onChange={setSearch} />
      </div>
      {platforms && found.length === 0 && <Empty icon="search" title={t('gateway.emptyState')} />}
      {Object.entries(groups)
        .filter(([, members]) => members.length > 0)
        .map(([title, members]) => (
          <section key={title} className="stack">
            <h2>{t(title)}</h2>
            <ul className="list messaging-list">
              {members.map((platform) => (
                <PlatformRow
                  key={platform.id}
                  platform={platform}
                  isLocal={isLocal}
                  setEnabled={(enabled) => save(platform.id, { enabled })}
                  onOpen={(kind) => setDialog({ kind, id: platform.id })}
                />
              ))}
            </ul>
          </section>
        ))}
      {opened && dialog?.kind === 'settings' && (
        <PlatformDialog
          platform={opened}
          profile={profile}
          save={(update) => save(opened.id, update)}
          onClose={close}
        />
      )}
      {dialog?.kind === 'sign-in' && (
        <WeixinQrModal profile={profile} onConfirmed={landWeixinCredentials} onClose={close} />
      )}
      {opened && dialog?.kind === 'pairing' && (
        <PairingApprovalModal platform={opened.id} name={platformName(opened, t)} profile={profile} onClose={close} />
      )}
      {question}
    </PageFrame>
  );
}
