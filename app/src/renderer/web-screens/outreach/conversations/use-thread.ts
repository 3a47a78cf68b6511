import { useRef, useState } from 'react';
import { messageOf } from '../../../../shared/error-mark.ts';
import { useEvery, useWhileShown } from '../../runtime/index.ts';
import type { AudienceApi } from '../audience-api.ts';
import { mergeMessages, type WhatsAppMessage } from './conversation-records.ts';

const POLL_MS = 15_000;

interface Thread {
  key: string;
  messages: WhatsAppMessage[];
  /** The place in the platform's list from which older messages are read; empty if there are none. */
  cursor: string;
  isLoaded: boolean;
  error: string;
}

const noThread = (key: string): Thread => ({ key, messages: [], cursor: '', isLoaded: false, error: '' });

/** The messages of one conversation, read again regularly and whenever `revision` changes. */
export function useThread(api: AudienceApi, key: string, revision: number) {
  const [state, setState] = useState(() => noThread(key));
  const [isLoadingOlder, setLoadingOlder] = useState(false);
  const thread = state.key === key ? state : noThread(key);
  const open = useRef(key);
  open.current = key;
  const change = (how: (before: Thread) => Thread) =>
    setState((before) => how(before.key === key ? before : noThread(key)));
  const ofKey = (failure: unknown) => (before: Thread) => ({
    ...before,
    error: messageOf(failure),
  });

  async function readNewest(isNewest = () => true) {
    const isWanted = () => open.current === key && isNewest();
    try {
      const { messages, cursor } = await api.messages(key);
      if (!isWanted()) return;
      setState((shown) => {
        const before = shown.key === key ? shown : noThread(key);
        const merged = mergeMessages(before.messages, messages);
        if (before.isLoaded && !before.error && merged === before.messages) return shown;
        // older pages that were loaded stay, so their cursor stays too
        const start = before.isLoaded ? before.cursor : cursor;
        return { ...before, messages: merged, cursor: start, isLoaded: true, error: '' };
      });
    } catch (failure) {
      if (isWanted()) change(ofKey(failure));
    }
  }
  useWhileShown(({ newest }) => void readNewest(newest()()), [key, revision]);
  useEvery(POLL_MS, () => readNewest());

  async function loadOlder() {
    if (!thread.cursor || isLoadingOlder) return;
    setLoadingOlder(true);
    try {
      const { messages, cursor } = await api.messages(key, thread.cursor);
      setState((shown) =>
        shown.key === key
          ? { ...shown, messages: mergeMessages(shown.messages, messages), cursor, error: '' }
          : shown,
      );
    } catch (failure) {
      setState((shown) => (shown.key === key ? ofKey(failure)(shown) : shown));
    }
    setLoadingOlder(false);
  }

  return { ...thread, isLoadingOlder, loadOlder, refresh: () => readNewest() };
}
