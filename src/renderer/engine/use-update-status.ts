import { useCallback, useEffect, useRef, useState } from 'react';
import type { BackendUpdateStatus } from '../../shared/engine/update.ts';
import { askTogether } from '../ask-together.ts';
import { useI18n } from '../i18n/index.ts';
import { progressKey } from './update-words.ts';

const DONE_SHOWN_MS = 4000;
/** An update that takes longer no longer keeps people from trying to send. */
const HOLDS_CHATS_MS = 300_000;

const readStatus = askTogether(() => window.ostrelAPI.getBackendUpdateStatus());

/** Follows the automatic update of the engine. */
export function useBackendUpdateStatus() {
  const { t } = useI18n();
  const [backendUpdate, setStatus] = useState<BackendUpdateStatus | null>(null);
  const [detailKey, setDetailKey] = useState('');
  const [backendRetryError, setRetryError] = useState(false);
  /** Raised by each event, and at the end: an answer that was asked for before is older news. */
  const events = useRef(0);

  const read = useCallback(async (asked: number) => {
    const status = await readStatus().catch(() => undefined); // the events still come
    if (status !== undefined && events.current === asked) setStatus(status);
  }, []);

  useEffect(() => {
    const offStatus = window.ostrelAPI.onBackendUpdate((status) => {
      events.current += 1;
      setStatus(status);
      setRetryError(false);
      if (status?.state === 'running') setDetailKey('');
    });
    const offProgress = window.ostrelAPI.onBackendUpdateProgress((progress) =>
      setDetailKey((before) => progressKey(progress) ?? before),
    );
    void read(events.current);
    return () => {
      offStatus();
      offProgress();
      events.current += 1;
    };
  }, [read]);

  useEffect(() => {
    if (backendUpdate?.state !== 'done') return;
    const timer = setTimeout(() => setStatus(null), DONE_SHOWN_MS);
    return () => clearTimeout(timer);
  }, [backendUpdate]);

  async function handleBackendRetry(): Promise<void> {
    const asked = events.current;
    setRetryError(false);
    await window.ostrelAPI.retryBackendUpdate().catch(() => events.current === asked && setRetryError(true));
    await read(asked);
  }

  return { backendUpdate, backendUpdateDetail: detailKey && t(detailKey), backendRetryError, handleBackendRetry };
}

/** True while a message would go to an engine that is just going away. */
export function useUpdateHoldsChats(): boolean {
  const { backendUpdate } = useBackendUpdateStatus();
  const [timedOut, setTimedOut] = useState<BackendUpdateStatus>();
  const running = backendUpdate?.state === 'running' ? backendUpdate : undefined;

  useEffect(() => {
    if (!running) return;
    const left = HOLDS_CHATS_MS - (Date.now() - (running.startedAt ?? Date.now()));
    const timer = setTimeout(() => setTimedOut(running), Math.max(0, left));
    return () => clearTimeout(timer);
  }, [running]);

  return running !== undefined && timedOut !== running;
}
