// Saves a campaign's draft on the platform while it is written. Only one save runs at a time, each on top of the last
// revision, so a draft that somebody else has changed is never overwritten.
import { listeners } from '../../shared/listeners.ts';
import { sameText, type CampaignForm } from './campaign-form.ts';

export interface CampaignDraft {
  id: string;
  revision: number;
  form: CampaignForm;
}

export type StoredDraft = Pick<CampaignDraft, 'id' | 'revision'>;

export interface DraftStore {
  /** Stores a draft. The platform refuses unless `revision` is the latest, which is 0 for a new draft. */
  put(draft: CampaignDraft): Promise<StoredDraft>;
  get(id: string): Promise<{ revision: number; form: unknown }>;
}

/** The platform's own message, not the translation that the owner was shown. */
const saidBy = (failure: unknown) => String(Object(failure).said ?? '');
export const isPublished = (failure: unknown) => /already been published/i.test(saidBy(failure));
const isConflict = (failure: unknown) => /changed elsewhere/i.test(saidBy(failure)) || isPublished(failure);
/** Whether the request may have worked: no answer came, or the server failed on the way. */
export const mayHaveBeenDone = (failure: unknown) => !(Object(failure).status < 500);

export function openDraftKeeper(store: DraftStore, initial?: CampaignDraft) {
  const changed = listeners();
  const now = {
    id: initial?.id ?? `acd_${crypto.randomUUID().replaceAll('-', '')}`,
    revision: initial?.revision ?? 0,
    /** The form as it was last stored; empty if it was never stored. */
    text: initial ? JSON.stringify(initial.form) : '',
    isSaving: false,
    problem: '' as '' | 'conflict' | 'failed',
  };
  let running: Promise<StoredDraft> | undefined;
  /** The campaign's form, as JSON, from a save that got no answer. */
  let unanswered = '';

  async function put(form: CampaignForm): Promise<StoredDraft> {
    const text = JSON.stringify(form);
    try {
      const kept = await store.put({ id: now.id, revision: now.revision, form });
      Object.assign(now, kept, { text });
      unanswered = '';
    } catch (failure) {
      if (mayHaveBeenDone(failure)) unanswered = text;
      else if (unanswered && isConflict(failure) && !isPublished(failure) && (await foundUnanswered()))
        return text === now.text ? { id: now.id, revision: now.revision } : put(form);
      throw failure;
    }
    return { id: now.id, revision: now.revision };
  }

  /** Whether a conflict comes from our own earlier save, whose answer was lost. The next save then builds on it. */
  async function foundUnanswered() {
    const there = await store.get(now.id);
    if (sameText(there.form) !== sameText(JSON.parse(unanswered))) return false;
    Object.assign(now, { revision: there.revision, text: unanswered });
    unanswered = '';
    return true;
  }

  /** Waits for other saves, then stores the form that `formNow` returns at that time. Throws the platform's refusal. */
  async function save(formNow: () => CampaignForm): Promise<StoredDraft> {
    while (running) await running;
    const form = formNow();
    if (now.revision > 0 && JSON.stringify(form) === now.text) return { id: now.id, revision: now.revision };
    Object.assign(now, { isSaving: true, problem: '' });
    changed.tell();
    running = put(form);
    try {
      return await running;
    } catch (failure) {
      now.problem = isConflict(failure) ? 'conflict' : 'failed';
      throw failure;
    } finally {
      running = undefined;
      now.isSaving = false;
      changed.tell();
    }
  }

  return { now: now as Readonly<typeof now>, save, onChange: changed.add };
}
