// Sends one task to several agents, each in a conversation of its own.
import { $ } from '../../shared/element.ts';
import { fill, h } from '../../shared/h.ts';
import { onEnter } from '../../shared/keys.ts';
import { ownerWaits } from '../../shared/owner-waits.ts';
import { avatarEl } from '../card-parts/faces.ts';
import { isLayerOpen, joinLayers, leaveLayers } from '../chrome/layers.ts';
import { currentView } from '../chrome/views.ts';
import { dataArrived } from '../live-model/board.ts';
import { unsentTexts } from '../live-model/unsent-texts.ts';
import { S, teamId } from '../live-model/store.ts';
import { noteReturned, forgetReturned, takeMessageId } from '../missions/returned-messages.ts';
import { sendCommand } from '../missions/sending.ts';
import { DEMO } from '../page/environment.ts';
import { ico } from '../page/icons.ts';
import { toast } from '../page/toasts.ts';
import { departmentActs } from '../team-view/build.ts';
import { cardMarks } from '../team-view/cards.ts';
import { t } from '../words/words.ts';
import { keepDraft } from '../writing/drafts.ts';
import { choiceChanged, chosenIds, grpSet, isChosen } from './choice.ts';

const MOST_FACES = 7;
/** While one of these layers is open, Escape closes that layer and keeps the selection. */
const BEFORE = ['viewer', 'palette', 'new-agent', 'whatsapp', 'command-box'] as const;

const faces = h('span.stack');
const about = h('span.lines');
const written = unsentTexts('group');
const ta = h('textarea', { rows: 1, dir: 'auto', enterkeyhint: 'send', maxLength: 4000 });
const bar = h('.group-bar', { role: 'region', hidden: true });

export function buildGroupSend() {
  ta.oninput = () => note(ta.value);
  ta.placeholder = ta.ariaLabel = bar.ariaLabel = t('gp_ph');
  const icon = (name: string, words: string, act: () => unknown, kind = 'ghost') =>
    h(
      `button.${kind}` as 'button',
      { type: 'button', title: words, 'aria-label': words, onclick: act },
      ico(name),
    );
  fill(
    bar,
    h('header', faces, about, icon('close', t('gp_clear'), grpClear)),
    h('.group-line', ta, icon('send', t('send'), grpSend, 'primary')),
  );
  ta.onkeydown = onEnter(grpSend);
  $('stage').append(bar);
  choiceChanged.add(paint);
  dataArrived.add(() => chosenIds().some((id) => !S.byId.has(id)) && grpSet(chosenIds()));
  joinLayers('group', { isOpen: () => chosenIds().length > 0 && !BEFORE.some(isLayerOpen), close: grpClear });
  cardMarks.push(({ id }) => (isChosen(id) ? 'chosen' : ''));
  if (!DEMO) departmentActs.push(departmentButton);
}

function departmentButton(head: string | undefined, members: string[]) {
  const words = t('gp_dept');
  const choose = (event: Event) => {
    event.stopPropagation();
    grpSet(head === undefined ? members : [head, ...members]);
  };
  return h(
    'button.ghost.tiny-btn',
    { type: 'button', title: `${words}. ${t('gp_how')}`, 'aria-label': words, onclick: choose },
    ico('send'),
  );
}

function grpClear() {
  const last = chosenIds().at(-1);
  const hadFocus = bar.contains(document.activeElement);
  grpSet([]);
  if (last && hadFocus) currentView()?.focusCard(last);
}

function paint() {
  const agents = chosenIds().map((id) => S.byId.get(id));
  bar.hidden = !agents.length;
  if (!agents.length) return;
  ta.value ||= written.get(teamId()) ?? '';
  leaveLayers('command-box');
  fill(faces, agents.slice(0, MOST_FACES).map(avatarEl));
  fill(about, h('b', t('gp_n', { n: agents.length })), h('small', t('gp_hint')));
  ta.focus({ preventScroll: true });
}

async function grpSend() {
  const text = ta.value.trim();
  const ids = [...chosenIds()];
  if (!text || !ids.length) return ta.focus({ preventScroll: true });
  const message = takeMessageId(place());
  const idFor = (agentId: string) => `${message}-${agentId}`;
  const hasWaited = ownerWaits({ inWindow: true });
  put('');
  grpClear();
  const sent = await Promise.all(ids.map((id) => sendCommand(id, text, false, { id: idFor(id) })));
  const refused = ids.filter((_, at) => sent[at] !== true);
  const all = ids.length;
  const n = all - refused.length;
  if (!refused.length) return toast(t('gp_sent', { n }));
  const detail = sent.map((one) => (one === true ? '' : one.error)).find(Boolean);
  toast(detail ? t('gp_someWhy', { n, all, detail }) : t('gp_some', { n, all }));
  // The bar for writing to the selected agents takes the focus. So it only opens again, with the agents that didn't get
  // the task, if the owner hasn't begun anything else.
  if (!hasWaited() || chosenIds().length || ta.value)
    return refused.forEach((id) => keepDraft(id, idFor(id), text));
  grpSet(refused);
  put(text);
  noteReturned(place(), message);
}

function put(text: string) {
  ta.value = text;
  note(text);
}

const place = () => `group ${teamId()}`;

function note(text: string) {
  if (text.trim()) return void written.set(teamId(), text);
  written.delete(teamId());
  forgetReturned(place());
}
