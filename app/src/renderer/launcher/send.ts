// Sends a message that starts a conversation. The main process follows the run and shows the reply as a notification.
import { $ } from '../shared/element.ts';
import { ownerWaits } from '../shared/owner-waits.ts';
import { qv2 } from '../shared/qv2.ts';
import { friendlyError } from '../words/failure-sentences.ts';
import { chosenLang } from '../words/language-choice.ts';
import { t } from '../words/lookup.ts';
import { loadAgents, pickedAgent, rememberAgent, sendTo } from './agent-picker.ts';
import { say, sayNothing } from './status-line.ts';

const sentStandsFor = 1400;
const field = () => $<HTMLInputElement>('launcher-text');

let closing: ReturnType<typeof setTimeout> | undefined;
/** The id of the failed message that was put back into the field, until the field is emptied. */
let restoredId = '';

interface Unsent {
  message: string;
  id: string;
  why(): string;
}

/** Failed messages that wait while the owner writes another one. Each returns to the field once the field is empty. */
const unsent: Unsent[] = [];

export async function send() {
  const message = field().value.trim();
  if (!message) return;
  cancelClosing();
  const id = restoredId || crypto.randomUUID();
  restoredId = '';
  field().value = '';
  say(() => '...');
  try {
    if (!pickedAgent()) await loadAgents();
    const agentId = pickedAgent();
    if (!agentId) return giveBack({ message, id, why: () => t('launcher_no_agents') });
    rememberAgent(agentId);
    await sendTo(agentId, { message, id, ui_language: chosenLang() });
  } catch (failure) {
    return giveBack({ message, id, why: () => friendlyError(failure) });
  }
  say(() => t('launcher_sent'));
  if (!bringBack() && !field().value) closeSoon();
}

export function typed() {
  cancelClosing();
  if (!field().value) restoredId = '';
}

/** Keeps the launcher open after a message was sent. Call it when the owner goes on typing. */
export function cancelClosing() {
  clearTimeout(closing);
}

function closeSoon() {
  cancelClosing();
  // stays open if the owner chooses the agent for the next message
  const hasWaited = ownerWaits();
  closing = setTimeout(() => {
    if (!hasWaited()) return;
    sayNothing();
    void qv2.launcherHide();
  }, sentStandsFor);
}

function giveBack(one: Unsent) {
  cancelClosing();
  unsent.push(one);
  if (!bringBack()) say(one.why, 'bad');
}

/** If the field is empty, puts a failed message back into it. Returns whether it did. */
export function bringBack(): boolean {
  const one = field().value ? undefined : unsent.shift();
  if (!one) return false;
  field().value = one.message;
  restoredId = one.id;
  say(one.why, 'bad');
  return true;
}
