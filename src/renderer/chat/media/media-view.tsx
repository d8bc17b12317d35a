import { type ReactNode, useEffect, useState } from 'react';
import { mediaPlace } from '../../../shared/media.ts';
import { useI18n } from '../../i18n/index.ts';
import { Icon, toast } from '../../ui/index.ts';
import { Lightbox } from './lightbox.tsx';
import { lookInTurn } from './look-ups.ts';
import type { MediaToken } from './tokens.ts';
import { useMediaContextMenu, useSaveMedia } from './use-media-menu.ts';
import './media.css';

interface MediaProps {
  token: MediaToken;
  /** What the answer wrote; it stands as long as there is no such file. */
  raw: ReactNode;
}

/**
 * A picture or a file in an answer. What lies on another machine is touched only after a click: its address could carry
 * the conversation away, or make this machine sign in there. Mount it anew for another source.
 */
export function MediaSegmentView({ token, raw }: MediaProps) {
  const { t } = useI18n();
  const place = mediaPlace(token.src);
  const [allowed, setAllowed] = useState(false);
  if (place === 'web' && !token.isImage) return <DownloadChip token={token} />;
  if ((place === 'web' || place === 'network') && !allowed) {
    // The page may draw no picture from an address without encryption; the browser may.
    const load = () => (/^http:/i.test(token.src) ? void window.ostrelAPI.openExternal(token.src) : setAllowed(true));
    const from = place === 'web' ? (URL.parse(token.src)?.host ?? '') : token.src;
    return (
      <button type="button" className="file-chip" data-tip={token.src} onClick={load}>
        <Icon name={place === 'web' ? 'image' : 'server'} size={14} />
        <span className="cut">{t(place === 'web' ? 'reading.loadImage' : 'reading.loadNetwork', { from })}</span>
      </button>
    );
  }
  if (place === 'web' || place === 'embedded') {
    return token.isImage ? (
      <MediaImage token={token} shown={token.src} focus={allowed} />
    ) : (
      <DownloadChip token={token} />
    );
  }
  return <FileView token={token} raw={raw} asked={allowed} />;
}

function FileView({ token, raw, asked }: MediaProps & { asked: boolean }) {
  const { t } = useI18n();
  const { src, name, isImage } = token;
  const [found, setFound] = useState<{ picture: string | null }>();

  useEffect(() => {
    let live = true;
    async function look() {
      const exists = await window.ostrelAPI.mediaFileExists(src);
      const picture = exists && isImage && live ? await window.ostrelAPI.readMediaFile(src) : null;
      if (live && exists) setFound({ picture });
      else if (live && asked) toast(t('chat.attachReadFailed', { name }), { tone: 'bad' });
    }
    const callOff = lookInTurn(look);
    return () => {
      live = false;
      callOff();
    };
  }, [src, name, isImage, asked, t]);

  if (!found) return raw;
  return found.picture ? (
    <MediaImage token={token} shown={found.picture} focus={asked} />
  ) : (
    <DownloadChip token={token} />
  );
}

/** With `focus` it takes the place of the button that was just pressed. */
function MediaImage({ token, shown, focus }: { token: MediaToken; shown: string; focus: boolean }) {
  const [state, setState] = useState<'small' | 'large' | 'broken'>('small');
  const onContextMenu = useMediaContextMenu(token);
  if (state === 'broken') return <DownloadChip token={token} />;
  return (
    <>
      <button
        type="button"
        className="picture"
        // biome-ignore lint/a11y/noAutofocus: the focus would be lost otherwise.
        autoFocus={focus}
        onClick={() => setState('large')}
        onContextMenu={onContextMenu}
      >
        <img
          src={shown}
          alt={token.name}
          decoding="async"
          referrerPolicy="no-referrer"
          onError={() => setState('broken')}
        />
      </button>
      {state === 'large' && (
        <Lightbox shown={shown} src={token.src} name={token.name} onClose={() => setState('small')} />
      )}
    </>
  );
}

function DownloadChip({ token }: { token: MediaToken }) {
  const onContextMenu = useMediaContextMenu(token);
  const save = useSaveMedia(token);
  const hint = mediaPlace(token.src) === 'embedded' ? undefined : token.src;
  return (
    <button type="button" className="file-chip" data-tip={hint} onClick={save} onContextMenu={onContextMenu}>
      <Icon name="download" size={14} />
      <bdi className="cut">{token.name}</bdi>
    </button>
  );
}
