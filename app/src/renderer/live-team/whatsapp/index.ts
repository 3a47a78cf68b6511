// Lets the owner talk with an agent by WhatsApp: the agent writes the first message to the owner's phone.
import { h } from '../../shared/h.ts';
import { late } from '../../shared/late.ts';
import { ownerWaits } from '../../shared/owner-waits.ts';
import { S } from '../live-model/store.ts';
import { convLocal } from '../page/environment.ts';
import { ico } from '../page/icons.ts';
import { api, failureBehind } from '../page/platform-access.ts';
import { enc, shortName, str } from '../page/text.ts';
import { toast } from '../page/toasts.ts';
import { fieldsOf } from '../live-model/records.ts';
import { cardActs } from '../team-view/cards.ts';
import { LANG } from '../words/language.ts';
import { t } from '../words/words.ts';
import { phoneProven } from './phone-proven.ts';
import { readLink, type LinkAnswer } from './link-answer.ts';

const dialogs = late(() => import('./dialogs.ts'));

/** For how many milliseconds a notice offers to open a dialog that would interrupt the owner. */
const STAYS = 20_000;

export function waButton(agentId: () => string) {
  const words = h('span.lb', t('waBtn'));
  const button = h(
    'button.wa-btn',
    { type: 'button', title: t('waBtn'), 'aria-label': t('waBtn') },
    ico('phone'),
    words,
  );
  const say = (word: 'waBtn' | 'waSending' | 'waSent') => {
    button.disabled = word !== 'waBtn';
    button.classList.toggle('sent', word === 'waSent');
    words.textContent = button.title = button.ariaLabel = t(word);
  };
  button.onclick = (event) => {
    event.stopPropagation(); // else the card below would open
    void waContinue(agentId(), say);
  };
  return button;
}

type Say = (word: 'waBtn' | 'waSending' | 'waSent') => void;

async function waContinue(agentId: string, say: Say, move = false) {
  const agent = S.byId.get(agentId);
  if (!agent) return;
  if (convLocal()) return toast(t('demoNote'));
  const hasWaited = ownerWaits({ inWindow: true });
  say('waSending');
  let answer: LinkAnswer;
  try {
    const body = { conversation_id: S.conv.get(agentId) ?? '', lang: LANG, move_line: move };
    const path = `/api/agents/${enc(agentId)}/whatsapp/link-owner`;
    answer = readLink(await api(path, { method: 'SET', body, timeout: 45_000 }));
  } catch (failure) {
    say('waBtn');
    const words = failureBehind(failure, (detail) => t('sendFailed', { detail }));
    if (words) toast(words);
    return;
  }
  const name = shortName(agent.name);
  if (answer.kind === 'delivered') {
    say('waSent');
    toast(t(answer.isTemplate ? 'waTemplate' : 'waWrote', { name }), '', undefined, 9000);
    setTimeout(() => say('waBtn'), 6000);
    return;
  }
  say('waBtn');
  const again = (moves = false) => void waContinue(agentId, say, moves);
  /** Opens a dialog, or offers it in a notice if the owner has gone on while the platform was answering. */
  const show = (why: string, open: () => void) =>
    hasWaited() ? open() : toast(why, t('out_open'), open, STAYS);
  switch (answer.kind) {
    case 'verify':
      return show(t('waTitle'), () => verifyPhone(again));
    case 'number':
      return show(t('waNoLine'), () => verifyPhone(again, t('waNoLine')));
    case 'other-account': {
      if (move) return toast(answer.message || t('waNone')); // moving the WhatsApp line was tried and has failed
      const taken = answer;
      return show(
        t('waOther'),
        () => void dialogs.open(({ waOtherAccount }) => waOtherAccount(taken, again)),
      );
    }
    case 'public':
      return toast(t('waPublic', { number: answer.number }));
    case 'undelivered':
      return toast(t('waUndelivered', { number: answer.number }));
    case 'refused':
      return toast(answer.message || t('waNone'));
  }
}

const verifyPhone = (done: () => void, note?: string) =>
  void dialogs.open(({ waVerify }) => waVerify({ done, note }));

/** Adds a round WhatsApp button to every card. */
export function offerWhatsApp() {
  cardActs.push((id) => {
    const button = waButton(() => id);
    button.classList.add('on-card');
    button.tabIndex = -1;
    return button;
  });
  phoneProven.add(waLoadPhone);
}

const phoneText = h('bdi', { dir: 'ltr' });
const phoneButton = h(
  'button.ghost.tiny-btn.wa-phone',
  { type: 'button', hidden: true },
  ico('phone'),
  phoneText,
);

/** The owner's number in the page's header. A click changes it. */
export function headerPhone() {
  phoneButton.title = phoneButton.ariaLabel = t('waPhoneChange');
  phoneButton.onclick = () => verifyPhone(() => {});
  return phoneButton;
}

export async function waLoadPhone() {
  if (convLocal()) return;
  const answer = await api('/api/agents/whatsapp/verify/status').catch(() => undefined);
  const phone = str(fieldsOf(answer).phone).replace(/^\+/, '');
  if (!answer) return;
  phoneText.textContent = `+${phone}`;
  phoneButton.hidden = !phone;
}
