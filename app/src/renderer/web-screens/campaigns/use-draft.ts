import { useEffect, useEffectEvent, useReducer, useRef, useState } from 'react';
import { useWhileShown } from '../runtime/index.ts';
import type { CampaignForm } from './campaign-form.ts';
import { openDraftKeeper, type CampaignDraft, type DraftStore } from './draft-keeper.ts';

const QUIET_MS = 1000;

interface Given {
  store: DraftStore;
  form: CampaignForm;
  /** Whether to store drafts. False for a planned send, and while an action such as confirming is running. */
  isActive: boolean;
  /** True if the owner has changed something since the composer was opened. */
  hasChanged: boolean;
  initial?: CampaignDraft;
}

/** Stores the draft a moment after each change, and a last time when the composer is closed. */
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
  const saveQuietly = () => void save().catch(() => {}); // the status line shows the failure
  useWhileShown(({ later }) => void (isDue && later(QUIET_MS, saveQuietly)), [isDue, form]);
  const isAbandoned = useRef(false);
  const saveAtLast = useEffectEvent(() => {
    if (isActive && isUnsaved && !isAbandoned.current) saveQuietly();
  });
  useWhileShown(({ onLeave }) => void onLeave(() => saveAtLast()));

  return {
    ...{ id, revision, save, isSaving, problem, isUnsaved },
    isSaved: !!text,
    /** Gives up unsaved changes: closing the composer then saves nothing. */
    abandon: () => void (isAbandoned.current = true),
  };
}
