import { useCallback, useMemo, useState } from 'react';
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

/** An edit that changes nothing is none, and keeps what can be redone. */
export function stepFlowHistory(
  history: FlowHistory,
  step: 'undo' | 'redo' | Parameters<SetFlow>[0],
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
  return { past: [...past, present].slice(-MOST_STEPS), present: next, future: [] };
}

/** The flow that is edited. Everything that changes it goes through `setDoc`. */
export function useFlowHistory(first: VoiceFlowDocument) {
  const [history, setHistory] = useState<FlowHistory>(() => ({ past: [], present: first, future: [] }));
  const setDoc = useCallback<SetFlow>((next) => setHistory((now) => stepFlowHistory(now, next)), []);
  const steps = useMemo(
    () => ({
      undo: () => setHistory((now) => stepFlowHistory(now, 'undo')),
      redo: () => setHistory((now) => stepFlowHistory(now, 'redo')),
    }),
    [],
  );
  return {
    doc: history.present,
    setDoc,
    ...steps,
    canUndo: history.past.length > 0,
    canRedo: history.future.length > 0,
  };
}
