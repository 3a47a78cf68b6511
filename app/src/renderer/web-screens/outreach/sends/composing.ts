import { useEffect, useRef, useState, type RefObject } from 'react';

/** What the composer is opened for: a new campaign, perhaps like another one, or a change of a planned send. */
export interface ComposerRequest {
  /** New for each opening, so that the composer starts afresh. */
  key: string;
  channel?: string;
  initial?: Record<string, unknown>;
  /** Fields of the composer's form that replace those from `initial`. */
  changes?: object;
  isEditing?: boolean;
  draft?: { id: string; revision: number; form: unknown };
  /** The section to return to; the campaigns if not given. */
  from?: string;
}

/** Opens a section, with `query` in its address. */
export type GoToSection = (
  section: string,
  query?: Record<string, string>,
  how?: { replace?: boolean },
) => void;

export interface ComposingContext {
  composing: ComposerRequest | undefined;
  /** Opens the composer. Returns false if another campaign is open in it and the owner wants to keep that one open. */
  compose(request: Omit<ComposerRequest, 'key'>): Promise<boolean>;
  closeComposer(): void;
  /** The open composer sets this to a function that asks whether the composer may be closed. */
  mayLeaveComposer: RefObject<() => Promise<boolean>>;
}

interface Place {
  goToSection: GoToSection;
  /** Whether the address is that of the composer, also while the owner is on another screen. */
  isComposerShown: boolean;
  /** Removes the draft from the address of the section "Campaigns", so that it isn't opened there again. */
  forgetDraft(): void;
}

/** One campaign is composed at a time. The composer stays open while the owner looks at other sections. */
export function useComposing({ goToSection, isComposerShown, forgetDraft }: Place): ComposingContext {
  const [composing, setComposing] = useState<ComposerRequest>();
  const mayLeaveComposer = useRef(() => Promise.resolve(true));
  const isShown = useRef(isComposerShown);
  useEffect(() => void (isShown.current = isComposerShown));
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
      // a campaign that is slow to send doesn't take the owner away from another section
      if (isShown.current) goToSection(composing?.from ?? 'campaigns', {}, { replace: true });
      else forgetDraft();
    },
  };
}
