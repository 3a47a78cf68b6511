// What the sections of the audience share: its data, and a lock that allows one action at a time.
//
// Each section is a row in `sections.ts`, each tab of the settings one in `settings-tabs.tsx`; both are loaded when
// first opened. `useAudience` gives them `api`, the contact lists, `run` for one action at a time and `goToSection`.
import { createContext, useContext, useEffect, useRef } from 'react';
import { useRead, type Read } from '../runtime/index.ts';
import type { AudienceApi } from './audience-api.ts';
import type { AudienceDashboard } from './records.ts';
import type { ComposingContext, GoToSection } from './sends/composing.ts';

export interface SectionProps {
  /** The query of this section's address, also while another section is shown. */
  query: URLSearchParams;
}

/** What an action returns: a sentence for its toast, nothing for the usual toast, or false for no toast. */
export type ActionResult = { message: string } | void | false;

export interface AudienceContext extends ComposingContext {
  api: AudienceApi;
  dashboard: Read<AudienceDashboard>;
  lists: AudienceDashboard['lists'];
  /** Grows with each change of the audience, after which `useAudienceRead` reads again. */
  revision: number;
  /** Call this after a change that didn't go through `run`, so that all data on the screen is read again. */
  readAllAgain(): Promise<void>;
  busy: boolean;
  goToSection: GoToSection;
  /** Runs one action of the page at a time, with `busy` set meanwhile. A toast tells the outcome. */
  run(step: () => Promise<ActionResult>): Promise<unknown>;
  /** Like `run`, for dialogs, which have a lock of their own and show failures themselves. */
  runInDialog(step: () => Promise<ActionResult>): Promise<void>;
}

export const Audience = createContext<AudienceContext | null>(null);

export function useAudience(): AudienceContext {
  const context = useContext(Audience);
  if (!context) throw new Error('This is drawn outside of the audience');
  return context;
}

/** Reads again after each change of the audience. The old data stays until the new has arrived. */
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

/** The latest answer. It stays while the next page, search or order is loading, so that nothing jumps. */
export function useLatestAnswer<Answer>({ data, error }: Read<Answer>): {
  shown: Answer | undefined;
  isOld: boolean;
} {
  const kept = useRef<Answer>(undefined);
  if (data !== undefined) kept.current = data;
  else if (error !== undefined) kept.current = undefined;
  return { shown: kept.current, isOld: data === undefined };
}
