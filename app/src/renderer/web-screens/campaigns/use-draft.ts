import { useEffect, useEffectEvent, useReducer, useRef, useState } from 'react';
import { useLife } from '../runtime/index.ts';
import type { CampaignForm } from './campaign-form.ts';
import { openDraftKeeper, type CampaignDraft, type DraftStore } from './draft-keeper.ts';

const QUIET_MS = 1000;

interface Given {
  store: DraftStore;
  form: CampaignForm;
  /** Not for a planned send, nor while something else is at work on the campaign. */
  isActive: boolean;
  /** The owner has changed something since it was opened. */
  hasChanged: boolean;
  initial?: CampaignDraft;
}

/** Stores the form a moment after each change, and a last time when the composer goes. */
export function useDraft({ store, form, isActive, hasChanged, initial }: Given) {
  const [keeper] = useState(() => openDraftKeeper(store, initial));
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => keeper.onChange(redraw), [keeper]);

  const latest = useRef(form);
  latest.current = form;
  const save = () => keeper.save(() => latest.current);
  const { isSaving, problem, text, revision, id } = keeper.now;
  const isUnsaved = hasChanged && JSON.stringify(form) !== text;

  const isDue = isActive && isUnsaved && !isSaving && !problem;
  const saveQuietly = () => void save().catch(() => {}); // the status line says it
  useLife(({ later }) => void (isDue && later(QUIET_MS, saveQuietly)), [isDue, form]);
  const isAbandoned = useRef(false);
  const saveAtLast = useEffectEvent(() => {
    if (isActive && isUnsaved && !isAbandoned.current) saveQuietly();
  });
  useLife(({ onLeave }) => void onLeave(() => saveAtLast()));

  return {
    ...{ id, revision, save, isSaving, problem, isUnsaved },
    isSaved: !!text,
    /** The owner lets go of what isn't stored. */
    abandon: () => void (isAbandoned.current = true),
  };
}
