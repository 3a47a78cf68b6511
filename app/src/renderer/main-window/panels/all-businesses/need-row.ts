// A row for one thing that waits for the owner, in any business. Approvals and questions can be answered in the row.
import type { BusinessWaitingItem } from '../../../../shared/records/business.ts';
import { approvalOf } from '../../../../shared/records/waiting.ts';
import { panelRow } from '../../../controls/panel-parts.ts';
import { shortAtFirst } from '../../../controls/short-at-first.ts';
import { iconEl } from '../../../look/icons.ts';
import { fill, h } from '../../../shared/h.ts';
import { nameControl } from '../../../shared/localized-nodes.ts';
import type { LiveRow } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { relTime } from '../../../words/relative-time.ts';
import { isDecidedHere, type Note } from '../../chat/cards/index.ts';
import {
  answerChoices,
  answerInConversation,
  decideInList,
  decisionControls,
  type Decision,
} from '../waiting/index.ts';
import { nameOfBusiness } from './business-parts.ts';
import { goTo } from './go-to.ts';
import { isSettled, settle, tellWaitingAnywhere } from './waiting-anywhere.ts';
import { lineText } from './waiting-lines.ts';
import { t } from './words.ts';

const KINDS = new Map<string | undefined, { icon: string; word: Parameters<typeof t>[0] }>([
  ['approval', { icon: 'shield', word: 'biz_t_approval' }],
  ['question', { icon: 'message', word: 'biz_t_question' }],
  ['access', { icon: 'plug', word: 'biz_t_access' }],
]);

// both are kept outside of the rows, by item id: the owner may close and reopen the panel while an answer is being sent
const decisions = new Map<string, Note>();
const answering = new Set<string>();

export function needRow(): LiveRow<BusinessWaitingItem> {
  let item: BusinessWaitingItem;
  let paintStrip: (() => void) | undefined;
  const glyph = h('span.icon');
  const { row, text, actions } = panelRow(glyph);
  const gist = h('.need-gist');
  // a click anywhere on the line opens the item; this button is for the keyboard: the line may itself contain buttons
  const where = h('button.need-where', { type: 'button' });
  const strip = h('.need-strip');
  const draw = whenDifferent();
  actions.remove();
  row.classList.add('need-row');
  text.append(h('.need-line', { onclick: () => void open(item) }, gist, where), strip);

  function update(latest: BusinessWaitingItem) {
    item = latest;
    const words = lineText(item);
    const name = () => nameOfBusiness(item.business_id, item.business_name);
    draw([words, item.at, item.business_id, name()], () => {
      fill(
        gist,
        item.type === 'access'
          ? h('p', () => `${t('biz_t_access')}: ${inOwnDirection(words)}`)
          : shortAtFirst(words, 200),
      );
      gist.querySelector('p')!.dataset.rowName = '';
      fill(
        where,
        h('bdi.need-business', name),
        h('time', () => relTime(item.at)),
      );
      nameControl(where, () => t('biz_open_in', { name: inOwnDirection(name()) }));
    });
    paintStrip ??= begin();
    paintStrip();
  }

  function begin() {
    const kind = KINDS.get(item.type);
    fill(glyph, ...iconEl(kind?.icon ?? 'bell', 16).childNodes);
    if (kind) nameControl(glyph, () => t(kind.word)).role = 'img';
    if (item.type === 'approval') return decisionStrip(strip, () => item);
    return item.type === 'question' ? answerStrip(strip, () => item) : () => {};
  }
  return { row, update };
}

const open = (item: BusinessWaitingItem) =>
  goTo({
    businessId: item.business_id,
    agentId: item.agent_id,
    agentName: item.agent_name,
    conversationId: item.conversation_id,
    approval: item.type === 'approval' ? approvalOf(item) : undefined,
  });

function decisionStrip(strip: HTMLElement, item: () => BusinessWaitingItem) {
  const detail = h('.need-detail');
  const controls = decisionControls((decision) => decide(item(), decision));
  const [drawDetail, drawControls] = [whenDifferent(), whenDifferent()];
  let said: Note | undefined;
  strip.append(detail, controls.element);

  return () => {
    const { id, detail: words } = item();
    drawDetail(words, () => fill(detail, words ? shortAtFirst(words, 240, 'panel-row-line') : null));
    drawControls([isSettled(id), isDecidedHere(id)], () =>
      isSettled(id) ? controls.replace([]) : controls.disable(isDecidedHere(id)),
    );
    const note = decisions.get(id);
    if (note !== said) controls.say((said = note));
  };
}

function decide(item: BusinessWaitingItem, decision: Decision) {
  const { id, agent_id: agentId = '', conversation_id: conversationId, business_id: businessId } = item;
  return decideInList({ id, agentId, conversationId, businessId, anyBusiness: true }, decision, {
    say(note) {
      decisions.set(id, note);
      tellWaitingAnywhere();
    },
    onDecided() {
      decisions.set(id, {
        words: () => t(decision === 'approve' ? 'decision_approved' : 'decision_rejected'),
      });
      settle(id);
    },
  });
}

function answerStrip(strip: HTMLElement, item: () => BusinessWaitingItem) {
  const draw = whenDifferent();
  return () => {
    const { id, choices, options } = item();
    const rests = answering.has(id) || isSettled(id);
    draw([choices, options, rests], () =>
      fill(strip, !rests && answerChoices(item(), (label) => answer(item(), label))),
    );
  };
}

/** Sends the answer and opens the conversation, which shows the result. */
async function answer(item: BusinessWaitingItem, label: string) {
  answering.add(item.id);
  const isOver = await answerInConversation(item, label, () => open(item)).finally(() =>
    answering.delete(item.id),
  );
  if (isOver) settle(item.id);
  else tellWaitingAnywhere();
  return isOver;
}
