// State of the agent settings that are open, and `change`, which sends all changes made in them.
import { newest } from '../../../shared/late-answers.ts';
import { listeners } from '../../shared/listeners.ts';
import { unsentTexts } from '../live-model/unsent-texts.ts';
import { fieldsOf, type Fields } from '../live-model/records.ts';
import { S } from '../live-model/store.ts';
import { api, failureBehind, failureWords } from '../page/platform-access.ts';
import { agentPath } from '../page/routes.ts';
import { t } from '../words/words.ts';

export type SettingsTab = 'info' | 'tasks' | 'conn';

/** The agent settings that are open. */
export const AGS = {
  /** Id of the agent; empty while the settings are closed. */
  id: '',
  tab: 'info' as SettingsTab,
  /** The agent as last read from the platform; undefined before the first read. */
  full: undefined as Fields | undefined,
  /** True while a change is being saved. */
  busy: false,
  /** Unsaved values by field name. */
  draft: new Map<string, string>(),
  /** Shows an error below the settings; an empty text hides it. */
  say: (_words: string) => {},
  close: () => {},
};

export const recordRead = listeners();

/** The name under which an agent's unsaved texts are stored. They survive closing the settings and reloading. */
export const formOf = (id: string) => `settings.${id}`;
export const draftOf = (id: string) => unsentTexts(formOf(id));

/** Schedule choices for the next standing task, kept until another agent's settings open or the page closes. */
let choices = { id: '', values: new Map<string, string>() };

export function choicesOf(id: string) {
  if (choices.id !== id) choices = { id, values: new Map() };
  return choices.values;
}

/** Notes an unsaved value, or forgets it if it equals `stored`, the platform's value. */
export function noteTyped(key: string, text: string, stored: string) {
  if (text === stored) AGS.draft.delete(key);
  else AGS.draft.set(key, text);
}

/** The agent in the platform's answer, which is the agent itself or has it in the field `agent`. */
export const agentIn = (answer: unknown): Fields => {
  const fields = fieldsOf(answer);
  return 'agent' in fields ? fieldsOf(fields.agent) : fields;
};

/** Id of the agent to which the agent in the settings reports; empty if that is the owner or the agent manager. */
export const parentNow = () => S.parentOf.get(AGS.id) ?? '';

const begin = newest();

export async function readRecord() {
  const isWanted = begin();
  const { id } = AGS;
  try {
    const full = agentIn(await api(agentPath(AGS.id)));
    if (AGS.id !== id || !isWanted()) return;
    AGS.full = { ...full, manager: parentNow() };
    recordRead.tell();
  } catch (failure) {
    if (AGS.id === id && failureWords(failure, 'x')) AGS.say(t('ag_loadFail'));
  }
}

/** Sends a change and shows an error if it fails. Returns whether the change succeeded. */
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
