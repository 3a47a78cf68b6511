// State of the dialog "Add to your team", and its calls to the platform.
import { makeSheet } from '../chrome/sheet.ts';
import { listeners } from '../../shared/listeners.ts';
import { unsentTexts } from '../live-model/unsent-texts.ts';
import { teamId } from '../live-model/store.ts';
import { forgetReturned } from '../missions/returned-messages.ts';
import { failureBehind, HttpError } from '../page/platform-access.ts';
import { t } from '../words/words.ts';
import type { Answer, Kind, Plan } from './plan.ts';

export interface NewAgentWish {
  /** Text that the owner has written already. */
  request?: string;
  team?: boolean;
  /** The agent that the new agent will report to. */
  parent?: string;
}

export const atStart = {
  team: false,
  step: 'ask' as 'ask' | 'questions' | 'ready',
  busy: false,
  prompt: '',
  /** The request that the page makes from the chosen kind of agent, if the owner wrote none. */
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

/** What the dialog shows at the moment. */
export const NA = { ...atStart };
export const sheet = makeSheet('new-agent', 'new-agent', { isBusy: () => NA.busy });

/** Texts written in the dialog. They are kept, even if the page is closed, until something was created from them. */
export const written = () => unsentTexts(form());
const form = () => `new-agent.${teamId()}`;

/** Tells `sendingText` which of the dialog's texts a call sends, and where the text is kept if the call fails. */
export const place = (key: 'prompt' | 'business') => ({ form: form(), place: key, text: NA[key] });

export function write(key: 'prompt' | 'business', text: string) {
  NA[key] = text;
  if (text) written().set(key, text);
  else written().delete(key);
  if (!NA.business) forgetReturned(form());
}

/** Tells that the dialog has to be redrawn. The value names the control to focus; if empty, the first field. */
export const changed = listeners<string>();
export const paint = (focus = '') => changed.tell(focus);

/** Runs one call of the dialog and shows its error. Undefined if the call failed. */
export async function attempt<Answer>(call: () => Promise<Answer>): Promise<Answer | undefined> {
  Object.assign(NA, { busy: true, problem: '' });
  paint();
  try {
    const answer = await call();
    NA.busy = false;
    return answer;
  } catch (failure) {
    if (!(failure instanceof HttpError)) reportError(failure);
    if (failure instanceof HttpError && failure.status === 401) return undefined; // the sign-in page is about to open
    Object.assign(NA, { busy: false, problem: failureBehind(failure, (detail) => t('na_fail', { detail })) });
    paint();
    return undefined;
  }
}
