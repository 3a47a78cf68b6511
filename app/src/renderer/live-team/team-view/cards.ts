// An agent's card in the team view. A card is created once; after that only changed parts are redrawn.
import { fill, h } from '../../shared/h.ts';
import { answerChip, answerOf, type AnswerState } from '../card-parts/answer-chip.ts';
import { watchInView } from '../card-parts/in-view.ts';
import { FACES, picture, safeAvatar } from '../card-parts/faces.ts';
import { nodeAriaFor, setChip, statusWord, tickerFor } from '../card-parts/status-line.ts';
import { whenNew } from '../card-parts/when-new.ts';
import { forAgent, roleOf } from '../live-model/agent-words.ts';
import { AI_HUE, aiBucket } from '../live-model/characters.ts';
import type { Agent } from '../live-model/records.ts';
import { statusOf } from '../live-model/statuses.ts';
import { agentKey, S } from '../live-model/store.ts';
import { ico } from '../page/icons.ts';
import { initials, normName, shortName, str, tint } from '../page/text.ts';
import { t } from '../words/words.ts';
import { TW, type WallCard } from './wall-state.ts';

/** CSS classes that other features add to a card. */
export const cardMarks: ((agent: Agent) => string)[] = [];
/** Buttons that other features add to a card, shown while the card is hovered or has the focus. */
export const cardActs: ((agentId: string) => HTMLElement)[] = [];
/** Other features' functions that tell whether an agent has an answer to open. Called if `answerOf` finds none. */
export const answerStates: ((agentId: string) => AnswerState)[] = [];

export function wallCard(id: string): WallCard {
  const known = TW.cards.get(id);
  if (known) return known;
  const agent = S.byId.get(id);
  const area = agent && aiBucket(agent);
  const part = (spec: string) => h(spec);
  const [nm, rl, tk, chip, mg, txt] = [
    part('span.wc-nm'),
    part('span.wc-rl'),
    part('span.wc-tk'),
    part('span.chip'),
    part('span.wc-mg'),
    part('p.wc-txt'),
  ] as const;
  const rel = h('p.wc-rel', { hidden: true }, ico('next'), h('span'));
  const ph = h(
    'span.wc-ph',
    h('span.wc-in', { style: { background: tint(id) } }, agent ? initials(agent.name) : '?'),
    h('span.wc-shade'),
    chip,
    mg,
    h('span.wc-id', rl, nm, tk),
    cardActs.map((act) => act(id)),
  );
  const el = h(
    '.wc',
    {
      tabindex: '0',
      role: 'button',
      dataset: { id },
      style: area ? { '--dept': `hsl(${AI_HUE[area]} 78% 62%)` } : {},
    },
    ph,
    rel,
    txt,
  );
  const card: WallCard = { id, extra: '', el, ph, nm, rl, tk, chip, mg, rel, txt, answer: '', last: {} };
  TW.cards.set(id, card);
  watchInView(el);
  return card;
}

const textInto = (element: HTMLElement) => (value: string) => {
  element.textContent = value;
  element.hidden = value === '';
};

export function paintWallCard(id: string) {
  const card = TW.cards.get(id);
  const agent = S.byId.get(id);
  if (!card || !agent) return;
  const { last } = card;
  whenNew(last, 'picture', safeAvatar(agent), (address) => {
    card.img?.remove();
    card.img = address ? picture(address, agent.name) : undefined;
    if (card.img) card.ph.firstElementChild!.after(card.img);
  });
  const key = agentKey(id);
  const status = statusOf(key);
  whenNew(last, 'class', classesOf(card, agent, status), (classes) => (card.el.className = classes));

  const role = roleOf(agent);
  whenNew(last, 'role', role || agent.name, (text) => {
    card.rl.textContent = text;
    card.rl.title = agent.name;
  });
  whenNew(last, 'name', role && shortName(agent.name), textInto(card.nm));
  whenNew(last, 'status', statusWord(status, agent), () => setChip(card.chip, status, agent));
  const reports = S.kids.get(id)?.length ?? 0;
  whenNew(last, 'reports', String(reports), () => {
    fill(card.mg, ico('org'), String(reports));
    card.mg.hidden = !reports;
    card.mg.title = forAgent(agent, t('manages', { n: reports }));
  });
  paintLines(card, agent);
  whenNew(
    last,
    'aria',
    nodeAriaFor(agent, statusWord(status, agent)),
    (label) => (card.el.ariaLabel = label),
  );

  card.answer = answerOf(id) || answerStates.reduce<AnswerState>((found, ask) => found || ask(id), '');
  whenNew(last, 'answer', card.answer, () => {
    card.ans?.remove();
    card.ans = card.answer ? answerChip(card.answer) : undefined;
    if (card.ans) card.ph.append(card.ans);
  });
}

function classesOf({ extra }: WallCard, agent: Agent, status: string) {
  const { id } = agent;
  const marks = [
    extra,
    TW.ctx.has(id) && 'ctx',
    S.selected === id && 'sel',
    FACES.mode === 'ai' && 'ai',
    TW.dragId === id && 'drag',
    ...cardMarks.map((mark) => mark(agent)),
  ];
  return ['wc', `s-${status}`, ...marks].filter(Boolean).join(' ');
}

function paintLines({ tk, txt, rel, ph, last }: WallCard, agent: Agent) {
  const status = statusOf(agentKey(agent.id));
  const { text, live } = tickerFor(agentKey(agent.id), agent, status);
  const ticker = forAgent(agent, text);
  const isBusy = status !== 'idle' && status !== 'off';
  const goal = goalOf(agent);
  const line = (isBusy && ticker) || goal || ticker;
  whenNew(last, 'line', line, (value) => {
    textInto(txt)(value);
    txt.title = goal || value;
    ph.title = value;
  });
  whenNew(last, 'live', String(isBusy && live), (value) => txt.classList.toggle('live', value === 'true'));
  whenNew(last, 'ticker', isBusy ? ticker : '', textInto(tk));

  const { from = [], to = [] } = TW.rel.get(agent.id) ?? {};
  const handsOn = to.length > 1 ? t('wToN', { n: to.length }) : to.length ? t('wTo', { name: to[0]! }) : '';
  whenNew(last, 'relation', from.length ? t('wFrom', { name: from[0]! }) : handsOn, (value) => {
    rel.lastElementChild!.textContent = value;
    rel.hidden = value === '';
  });
}

/** The agent's purpose; empty if it only repeats the role or the name. */
function goalOf({ meta, description, role, name }: Agent): string {
  const goal = str(meta.team_goal) || description;
  return [role, name, shortName(name)].some((known) => normName(known) === normName(goal)) ? '' : goal;
}
