import { lazy, type ReactNode, Suspense, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { t, useI18n } from '../i18n/index.ts';
import { useArtifactDistribution } from '../settings/index.ts';
import { createStore, useStore } from '../store.ts';
import { IconButton, Popover, toast } from '../ui/index.ts';
import type { VoiceHost, VoiceMode } from './host.ts';
import type { LoadedVoice } from './screen/load.tsx';

const RealtimeVoiceDevControl = lazy(() => import('./bench/control.tsx'));
const ASLEEP = createStore<VoiceMode>('none');

/** The three places of voice in a composer. */
export interface VoiceSlots {
  buttons: ReactNode;
  /** What is going on. */
  bar: ReactNode;
  /** What went wrong. */
  notice: ReactNode;
  /** Words are on their way into the draft. */
  dictating: boolean;
  /** Ends a dictation, if there is one. False when its words aren't in the draft, which the user knows. */
  endDictation(): Promise<boolean> | undefined;
}

/** Voice for one chat tab. Whatever has the microphone ends with the tab. */
export function useVoice(host: VoiceHost): VoiceSlots {
  const latest = useRef(host);
  const loading = useRef<Promise<LoadedVoice | undefined>>(undefined);
  const [loaded, setLoaded] = useState<LoadedVoice>();
  useLayoutEffect(() => {
    latest.current = host;
    loaded?.voice.follow();
  });
  /** Absent once the tab has gone. */
  const tab = useRef<{ detach?(): void }>(undefined);
  useEffect(() => {
    tab.current = {};
    return () => {
      tab.current?.detach?.();
      tab.current = undefined;
    };
  }, []);

  async function load(): Promise<LoadedVoice | undefined> {
    try {
      const { loadVoice } = await import('./screen/load.tsx');
      if (!tab.current) return undefined; // Nobody would close the microphone that the press asked for.
      const made = loadVoice(() => latest.current);
      tab.current.detach = made.voice.attach();
      setLoaded(made);
      return made;
    } catch (error) {
      console.warn('[voice] not loaded', error);
      loading.current = undefined;
      toast(t('voice.notLoaded'));
      return undefined;
    }
  }
  const wake = () => (loading.current ??= load());
  const mode = useStore(loaded?.voice.mode ?? ASLEEP);

  return {
    buttons: <VoiceButtons loaded={loaded} mode={mode} wake={wake} />,
    bar: loaded?.bar,
    notice: loaded?.notice,
    dictating: mode === 'recording' || mode === 'transcribing',
    endDictation: () => loaded?.voice.dictation.finishForMessage(),
  };
}

interface VoiceButtonsProps {
  loaded?: LoadedVoice;
  mode: VoiceMode;
  wake(): Promise<LoadedVoice | undefined>;
}

function VoiceButtons({ loaded, mode, wake }: VoiceButtonsProps) {
  const { t } = useI18n();
  const [open, setOpen] = useState(false);
  const recording = mode === 'recording';
  /** Calls belong to the online edition; the rest needs a voice to answer with. */
  const canTalk = useArtifactDistribution() !== 'offline' || window.ostrelAPI.supportsSpeechOutput;
  return (
    <>
      {window.quorvelRealtimeVoiceDev && (
        <Suspense>
          <RealtimeVoiceDevControl blocked={mode !== 'none'} />
        </Suspense>
      )}
      <IconButton
        icon={recording ? 'check' : 'mic'}
        label={t(recording ? 'chat.voiceStop' : 'chat.voiceInput')}
        disabled={mode === 'hands-free' || mode === 'call'}
        onClick={() => void wake().then((it) => it?.voice.toggleDictation())}
      />
      {canTalk && (
        <Popover
          label={t('voice.modes.options')}
          side="top"
          align="end"
          className="voice-modes"
          open={open}
          onOpenChange={(wanted) => (wanted ? void wake().then((it) => setOpen(Boolean(it))) : setOpen(false))}
          trigger={<IconButton icon="voice" label={t('voice.modes.title')} />}
        >
          {loaded?.chooser(() => setOpen(false))}
        </Popover>
      )}
    </>
  );
}
