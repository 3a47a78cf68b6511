// What the open settings know, and their one way to change an agent.
import { listeners } from '../../shared/listeners.ts';
import { keptTexts } from '../live-model/kept-texts.ts';
import { fieldsOf, type Fields } from '../live-model/records.ts';
import { S } from '../live-model/store.ts';
import { api, failureBehind, failureWords } from '../page/platform-access.ts';
import { enc } from '../page/text.ts';
import { t } from '../words/words.ts';

export type SettingsTab = 'info' | 'tasks' | 'conn';

export const AGS = {
  /** Empty while the settings are closed. */
  id: '',
  tab: 'info' as SettingsTab,
  /** The agent as the platform last told it; missing until it has. */
  full: undefined as Fields | undefined,
  /** A change is on its way. */
  busy: false,
  /** Only what the owner has changed, by the name of its field. */
  draft: new Map<string, string>(),
  /** In the line for what went wrong; empty hides it. */
  say: (_words: string) => {},
  close: () => {},
};

export const recordRead = listeners();

/** What was typed for an agent outlives the closing, also of the page. */
export const formOf = (id: string) => `settings.${id}`;
export const draftOf = (id: string) => keptTexts(formOf(id));

/** For the next standing task. Unlike words they may go: when another agent's settings open, or with the page. */
let choices = { id: '', values: new Map<string, string>() };

export function choicesOf(id: string) {
  if (choices.id !== id) choices = { id, values: new Map() };
  return choices.values;
}

/** `stored` is what the platform has. */
export function noteTyped(key: string, text: string, stored: string) {
  if (text === stored) AGS.draft.delete(key);
  else AGS.draft.set(key, text);
}

export const agentPath = (id = AGS.id) => `/api/agents/${enc(id)}`;

/** An agent comes by itself or in a record of its own. */
export const agentIn = (answer: unknown): Fields => {
  const fields = fieldsOf(answer);
  return 'agent' in fields ? fieldsOf(fields.agent) : fields;
};

/** Whom an agent reports to; empty for the owner. The list tells it, since not everybody on it is shown. */
export const parentNow = (id = AGS.id) => S.parentOf.get(id) ?? '';

export async function readRecord() {
  const { id } = AGS;
  try {
    const full = agentIn(await api(agentPath()));
    if (AGS.id !== id) return;
    AGS.full = { ...full, manager: parentNow() };
    recordRead.tell();
  } catch (failure) {
    if (AGS.id === id && failureWords(failure, 'x')) AGS.say(t('ag_loadFail'));
  }
}

/** Says what went wrong. False when it failed. */
export async function change(send: () => Promise<unknown>): Promise<boolean> {
  AGS.busy = true;
  AGS.say('');
  try {
    await send();
    return true;
  } catch (failure) {
    AGS.say(failureBehind(failure, (detail) => t('ag_fail', { detail })));
    return false;
  } finally {
    AGS.busy = false;
  }
}
