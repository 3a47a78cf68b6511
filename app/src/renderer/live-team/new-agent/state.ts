// What the dialog "Add to your team" holds while it is open, and how it calls the platform.
import { makeSheet } from '../chrome/sheet.ts';
import { listeners } from '../../shared/listeners.ts';
import { keptTexts } from '../live-model/kept-texts.ts';
import { teamId } from '../live-model/store.ts';
import { nothingIsAt } from '../missions/same-message.ts';
import { failureBehind, HttpError } from '../page/platform-access.ts';
import { t } from '../words/words.ts';
import type { Answer, Kind, Plan } from './plan.ts';

export interface NewAgentWish {
  /** What the owner has written already. */
  request?: string;
  team?: boolean;
  /** The agent that the new one will report to. */
  parent?: string;
}

export const atStart = {
  team: false,
  step: 'ask' as 'ask' | 'questions' | 'ready',
  busy: false,
  prompt: '',
  /** The request that was made of a kind, because nothing was written. */
  autoPrompt: '',
  /** The request that the questions and answers belong to. */
  asked: '',
  kind: '' as Kind | '',
  given: [] as Answer[],
  questions: [] as Answer[],
  plan: undefined as Plan | undefined,
  name: '',
  role: '',
  isPublic: false,
  parent: '',
  teamKey: '',
  business: '',
  problem: '',
};

export const NA = { ...atStart };
export const sheet = makeSheet('new-agent', 'new-agent', { isBusy: () => NA.busy });

/** The owner's own words outlive the closing, also of the page, until something was made of them. */
export const written = () => keptTexts(form());
const form = () => `new-agent.${teamId()}`;

/** Of the text that a call takes. */
export const place = (key: 'prompt' | 'business') => ({ form: form(), place: key, text: NA[key] });

export function write(key: 'prompt' | 'business', text: string) {
  NA[key] = text;
  if (text) written().set(key, text);
  else written().delete(key);
  if (!NA.business) nothingIsAt(form());
}

/** The dialog is to be drawn again. What is told names the control that gets the focus; empty, its first field does. */
export const changed = listeners<string>();
export const paint = (focus = '') => changed.tell(focus);

/** Runs one call of the dialog. Undefined when it failed, which the dialog then says. */
export async function attempt<Answer>(call: () => Promise<Answer>): Promise<Answer | undefined> {
  Object.assign(NA, { busy: true, problem: '' });
  paint();
  try {
    const answer = await call();
    NA.busy = false;
    return answer;
  } catch (failure) {
    if (!(failure instanceof HttpError)) reportError(failure);
    if (failure instanceof HttpError && failure.status === 401) return undefined; // on the way to sign-in
    Object.assign(NA, { busy: false, problem: failureBehind(failure, (detail) => t('na_fail', { detail })) });
    paint();
    return undefined;
  }
}
