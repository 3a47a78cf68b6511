// What the open settings know, and their one way to change an agent.
import { listeners } from '../../shared/listeners.ts';
import { fieldsOf, type Fields } from '../live-model/records.ts';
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

/** What was typed for one agent outlives the closing, and goes when another agent's settings open. */
let drafts = { id: '', values: new Map<string, string>() };

export function draftOf(id: string) {
  if (drafts.id !== id) drafts = { id, values: new Map() };
  return drafts.values;
}

export const agentPath = (id = AGS.id) => `/api/agents/${enc(id)}`;

/** An agent comes by itself or in a record of its own. */
export const agentIn = (answer: unknown): Fields => {
  const fields = fieldsOf(answer);
  return 'agent' in fields ? fieldsOf(fields.agent) : fields;
};

export async function readRecord() {
  const { id } = AGS;
  try {
    const full = agentIn(await api(agentPath()));
    if (AGS.id !== id) return;
    AGS.full = full;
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
