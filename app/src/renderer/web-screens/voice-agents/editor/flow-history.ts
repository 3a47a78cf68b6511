import { useCallback, useMemo, useRef, useState } from 'react';
import type { SetFlow } from '../panels.ts';
import { isSameFlow, type VoiceFlowDocument } from '../records.ts';

export interface FlowHistory {
  /** Oldest first. */
  past: VoiceFlowDocument[];
  present: VoiceFlowDocument;
  /** What was undone, the last of it first. */
  future: VoiceFlowDocument[];
}

const MOST_STEPS = 80;
const TYPED = 'textarea, input:not([type=checkbox], [type=range])';

/** An edit that changes nothing is none, and keeps what can be redone. `continues` makes it one with the edit before it. */
export function stepFlowHistory(
  history: FlowHistory,
  step: 'undo' | 'redo' | Parameters<SetFlow>[0],
  continues = false,
): FlowHistory {
  const { past, present, future } = history;
  if (step === 'undo') {
    const before = past.at(-1);
    return before ? { past: past.slice(0, -1), present: before, future: [present, ...future] } : history;
  }
  if (step === 'redo') {
    const [after, ...later] = future;
    return after ? { past: [...past, present], present: after, future: later } : history;
  }
  const next = typeof step === 'function' ? step(present) : step;
  if (isSameFlow(next, present)) return history;
  const before = continues && past.length ? past : [...past, present].slice(-MOST_STEPS);
  return { past: before, present: next, future: [] };
}

/** The flow that is edited. Everything that changes it goes through `setDoc`. */
export function useFlowHistory(first: VoiceFlowDocument) {
  const [history, setHistory] = useState<FlowHistory>(() => ({ past: [], present: first, future: [] }));
  // the letters typed in one field, until it is left, are one step: else a sentence would push out all that came before
  const typedIn = useRef<Element>(undefined);
  const setDoc = useCallback<SetFlow>((next) => {
    const field = document.activeElement?.matches(TYPED) ? document.activeElement : undefined;
    const continues = !!field && field === typedIn.current;
    typedIn.current = field;
    setHistory((now) => stepFlowHistory(now, next, continues));
  }, []);
  const steps = useMemo(() => {
    const endTyping = () => void (typedIn.current = undefined);
    const step = (way: 'undo' | 'redo') => () => {
      endTyping();
      setHistory((now) => stepFlowHistory(now, way));
    };
    return { undo: step('undo'), redo: step('redo'), endTyping };
  }, []);
  return {
    doc: history.present,
    setDoc,
    ...steps,
    canUndo: history.past.length > 0,
    canRedo: history.future.length > 0,
  };
}
