// An agent's request for access to an outside account. The owner shares an account, connects one first, or declines.
import type { ActionRequestView } from '../../../../shared/records/connection.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { button, el } from '../../../shared/element.ts';
import { localize } from '../../../words/bound-texts.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { t, tf, type WordKey } from '../../../words/lookup.ts';
import { actionRow, cardFrame, keepFocusInCard, nameCard, statusLine, type Note } from './card-frame.ts';
import { shortAtFirst } from '../../../controls/short-at-first.ts';

export interface RequestView {
  request: ActionRequestView;
  /** `waiting`: a sign-in is open in the browser. `working`: a decision is being sent. */
  stage: 'idle' | 'waiting' | 'working' | 'ended';
  /** The account that the owner chose or has just connected. */
  instanceId: string;
  note?: Note;
}

interface CardActions {
  share(instanceId: string): unknown;
  connect(): unknown;
  check(): unknown;
  cancel(): unknown;
  dismiss(): unknown;
}

export type AccessRequestCard = ReturnType<typeof accessRequestCard>;

export function accessRequestCard(view: RequestView, actions: CardActions) {
  const { card, head } = cardFrame('request-card', 'plug', () => t('request_title'));
  card.dataset.requestId = view.request.id;
  const asker = head.appendChild(el('span', 'card-aside'));
  const body = el('div', 'card-body');
  const controls = el('div', 'request-controls');
  const status = statusLine();
  card.append(body, status.element, controls);
  let painted = '';

  /** Updates the card after a refresh. An unchanged card isn't redrawn, so that it keeps the focus. */
  function paint() {
    const { request, stage } = view;
    status.say(view.note ?? standingNote(view));
    const signature = JSON.stringify([request, stage]);
    if (signature === painted) return;
    painted = signature;

    keepFocusInCard(card);
    const { agent_name: name, reason } = request;
    localize(asker, () => name && tf('request_asked_by', { name: inOwnDirection(name) }));
    nameCard(card, name, about(needOf(request)));
    body.replaceChildren(el('p', 'card-gist', about(needOf(request))));
    if (reason) body.append(shortAtFirst(reason, 600, 'card-detail'));
    controls.replaceChildren(...(stage === 'idle' ? choices() : stage === 'waiting' ? [whileWaiting()] : []));
  }

  const about = (key: WordKey) => () => tf(key, { label: inOwnDirection(view.request.label) });

  const whileWaiting = () =>
    actionRow(
      busyButton('primary', () => t('request_check_now'), actions.check),
      busyButton('card-refusal', () => t('cancel'), actions.cancel),
    );

  function choices(): HTMLElement[] {
    const { available_instances: offered, instance_id: proposed, reconnect_required } = view.request;
    const sharing = canShare(view.request);
    const list = sharing && offered.length > 1 ? accountList(view) : undefined;
    const row = actionRow();

    function share() {
      if (!list) return actions.share(offered[0]?.id ?? proposed);
      if (list.value) return actions.share(list.value);
      status.say({ words: () => t('request_choose_account'), tone: 'bad' });
      list.focus();
    }
    list?.addEventListener('change', () => status.say(view.note));

    if (sharing) row.append(button('primary', () => t('share'), share));
    if (!sharing || reconnect_required) {
      const label = about(reconnect_required ? 'request_reconnect' : 'request_connect');
      row.append(busyButton(sharing ? 'ghost' : 'primary', label, actions.connect));
    }
    row.append(button('card-refusal', () => t('request_dismiss'), actions.dismiss));
    // always show which account will be shared, even if there is only one
    const account = list ?? (sharing && offered[0] && el('bdi', 'request-account', offered[0].label));
    return account ? [account, row] : [row];
  }

  paint();
  return { element: card, paint };
}

function needOf({ state, reconnect_required }: ActionRequestView): WordKey {
  if (state === 'needs_grant') return 'request_needs_grant';
  return state === 'needs_reconnect' || reconnect_required
    ? 'request_needs_reconnect'
    : 'request_needs_connect';
}

function canShare({ state, available_instances, instance_id }: ActionRequestView) {
  return state === 'needs_grant' && (available_instances.length > 0 || instance_id !== '');
}

function standingNote({ request, stage }: RequestView): Note | undefined {
  if (stage === 'working') return { words: () => t('working') };
  const hasNoAccount = stage === 'idle' && request.state === 'needs_grant' && !canShare(request);
  return hasNoAccount ? { words: () => t('request_zero_instances') } : undefined;
}

/** The list of accounts. None is selected until the owner has chosen one, or has signed in to a new one. */
function accountList(view: RequestView) {
  const list = localize(el('select'), () => t('request_choose_account'), 'ariaLabel');
  list.appendChild(el('option', '', () => t('request_choose_account'))).value = '';
  for (const { id, label } of view.request.available_instances) {
    list.append(new Option(label, id, false, id === view.instanceId));
  }
  list.onchange = () => (view.instanceId = list.value);
  return list;
}
