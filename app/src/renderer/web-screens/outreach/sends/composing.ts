import { useRef, useState, type RefObject } from 'react';

/** What the composer was opened for: a new campaign, perhaps like another one, or a planned send that is changed. */
export interface ComposerRequest {
  /** Each opening is one of its own. */
  key: string;
  channel?: string;
  initial?: Record<string, unknown>;
  /** What lies over `initial` from the start, as the composer names it. */
  changes?: object;
  isEditing?: boolean;
  draft?: { id: string; revision: number; form: unknown };
  /** The section it was opened from. */
  from?: string;
}

/** Opens a section, with what its address is to say. */
export type GoToSection = (
  section: string,
  query?: Record<string, string>,
  how?: { replace?: boolean },
) => void;

export interface ComposingContext {
  composing: ComposerRequest | undefined;
  /** Where another one is open, that one is stored first or the owner asked. False when it stays. */
  compose(request: Omit<ComposerRequest, 'key'>): Promise<boolean>;
  closeComposer(): void;
  /** Of the open one: whether it may make room. */
  mayLeaveComposer: RefObject<() => Promise<boolean>>;
}

/** One campaign is composed at a time. It stands among the campaigns, and stays while the owner looks elsewhere. */
export function useComposing(goToSection: GoToSection): ComposingContext {
  const [composing, setComposing] = useState<ComposerRequest>();
  const mayLeaveComposer = useRef(() => Promise.resolve(true));
  return {
    composing,
    mayLeaveComposer,
    async compose(request) {
      const isFree = !composing || (await mayLeaveComposer.current());
      if (isFree) setComposing({ ...request, key: crypto.randomUUID() });
      if (!isFree || !request.draft) goToSection('campaigns', {}, { replace: !!request.draft });
      return isFree;
    },
    closeComposer() {
      setComposing(undefined);
      goToSection(composing?.from ?? 'campaigns', {}, { replace: true });
    },
  };
}
