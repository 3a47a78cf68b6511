// One message that begins a conversation. The main process follows its run and tells the answer as a notice.
import { $ } from '../shared/element.ts';
import { qv2 } from '../shared/qv2.ts';
import { friendlyError } from '../words/failure-sentences.ts';
import { chosenLang } from '../words/language-choice.ts';
import { t } from '../words/lookup.ts';
import { loadAgents, pickedAgent, rememberAgent, sendTo } from './agent-picker.ts';
import { say, sayNothing } from './status-line.ts';

const sentStandsFor = 1400;
const field = () => $<HTMLInputElement>('launcher-text');

let leaving: ReturnType<typeof setTimeout> | undefined;
/** Of the message that came back into the bar, until that is empty. */
let cameBack = '';

export async function send() {
  const message = field().value.trim();
  if (!message) return;
  stay();
  field().value = '';
  say(() => '...');
  try {
    if (!pickedAgent()) await loadAgents();
    const agentId = pickedAgent();
    if (!agentId) return giveBack(message, () => t('launcher_no_agents'));
    rememberAgent(agentId);
    const id = cameBack || crypto.randomUUID();
    cameBack = '';
    await sendTo(agentId, { message, id, ui_language: chosenLang() }).catch((failure: unknown) => {
      cameBack = id;
      throw failure;
    });
  } catch (failure) {
    return giveBack(message, () => friendlyError(failure));
  }
  say(() => t('launcher_sent'));
  if (!field().value) leaveSoon();
}

export function typed() {
  stay();
  if (!field().value) cameBack = '';
}

/** The owner goes on, so the bar doesn't leave by itself. */
export function stay() {
  clearTimeout(leaving);
}

function leaveSoon() {
  stay();
  leaving = setTimeout(() => {
    sayNothing();
    void qv2.launcherHide();
  }, sentStandsFor);
}

function giveBack(message: string, why: () => string) {
  stay();
  field().value ||= message;
  say(why, 'bad');
}
