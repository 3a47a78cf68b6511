// What the sections share: the data of the whole audience, and one action at a time.
//
// A section is a row in `sections.ts`, a tab of the settings one in `settings-tabs.tsx`; both are loaded when they are
// first opened. `useAudience` gives them `api`, the lists, `run` for one action at a time and `goToSection`.
import { createContext, useContext, useEffect, useRef } from 'react';
import { useRead, type Read } from '../runtime/index.ts';
import type { AudienceApi } from './audience-api.ts';
import type { AudienceDashboard } from './records.ts';
import type { ComposingContext, GoToSection } from './sends/composing.ts';

/** What each section gets. */
export interface SectionProps {
  /** The query of its path, also while another section is open. */
  query: URLSearchParams;
}

/** What an action answers: its own sentence, or nothing for the usual one. False ends it without a word. */
export type ActionResult = { message: string } | void | false;

export interface AudienceContext extends ComposingContext {
  api: AudienceApi;
  dashboard: Read<AudienceDashboard>;
  lists: AudienceDashboard['lists'];
  /** Moves on with each change, so that what is shown is read again. */
  revision: number;
  /** Something was changed without `run`: all that is shown is read again. */
  changed(): Promise<void>;
  busy: boolean;
  goToSection: GoToSection;
  /** One action of the page at a time, which is `busy` meanwhile. A toast tells how it went. */
  run(step: () => Promise<ActionResult>): Promise<unknown>;
  /** The same for a dialog, which has a lock of its own and tells the failure itself. */
  carryOut(step: () => Promise<ActionResult>): Promise<void>;
}

export const Audience = createContext<AudienceContext | null>(null);

export function useAudience(): AudienceContext {
  const context = useContext(Audience);
  if (!context) throw new Error('This is drawn outside of the audience');
  return context;
}

/** A read that follows each change of the audience, quietly: what is shown stays until the answer has come. */
export function useAudienceRead<Answer>(key: string, load: () => Promise<Answer>): Read<Answer> {
  const { revision } = useAudience();
  const read = useRead(key, load);
  const seen = useRef(revision);
  const { reload } = read;
  useEffect(() => {
    if (seen.current === revision) return;
    seen.current = revision;
    void reload({ quiet: true });
  }, [revision, reload]);
  return read;
}

/** The latest answer, also while the next page, search or order is on its way: nothing jumps. */
export function useKept<Answer>({ data, error }: Read<Answer>): {
  shown: Answer | undefined;
  isOld: boolean;
} {
  const kept = useRef<Answer>(undefined);
  if (data !== undefined) kept.current = data;
  else if (error !== undefined) kept.current = undefined;
  return { shown: kept.current, isOld: data === undefined };
}
