// A card for all agents that ask for the same service, to connect it and share it with them, or decline.
import type { WaitingRequest } from '../../../../shared/records/waiting.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { button, el } from '../../../shared/element.ts';
import { h } from '../../../shared/h.ts';
import { replaceRows } from '../../../shared/replace-rows.ts';
import { serviceName } from '../../../shared/service-names.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { localize } from '../../../words/bound-texts.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { lookupLanguage, t, tf } from '../../../words/lookup.ts';
import { cancelSignIn, checkSignIn, statusLine, type Note } from '../../chat/cards/index.ts';
import { goToConversation } from '../../chat/conversations/index.ts';
import { agentName } from '../../ground/place/index.ts';
import { askersOf, givenAgentName, reasonFits, type RequestGroup } from './access-groups.ts';
import { accessStep, connectRequestGroup, declineGroup, shareWithGroup } from './access-steps.ts';
import { controlRow, itemFrame, type Item } from './waiting-row.ts';
import { whatWaits } from './what-waits.ts';

const working: Note = { words: () => t('working') };
const granted: Note = { words: () => t('request_granted'), tone: 'ok' };

export function requestGroupCard(service: string): Item<RequestGroup> {
  const { element, text: card } = itemFrame('plug', 'access-card');
  card.role = 'group';
  const head = el('div', 'waiting-head panel-row-title');
  const chips = el('div', 'access-agents');
  const reason = el('p', 'access-reason panel-row-line');
  const status = statusLine();
  const controls = controlRow();
  card.append(head, chips, reason, status.element, controls.element);

  const [drawAskers, drawControls] = [whenDifferent(), whenDifferent()];
  let group: RequestGroup;
  let said: Note | undefined;

  function paint(listed: RequestGroup) {
    const [newest, ...older] = listed.filter(({ id }) => !whatWaits().settled.requests.has(id));
    const isShared = !newest;
    group = newest ? [newest, ...older] : listed;
    const { stage, busy, note } = accessStep(service);
    const name = serviceName(group[0].target, group[0].label);
    const askers = askersOf(group);
    const renew = group.some(({ reconnect_required }) => reconnect_required);

    drawAskers([group, askers.map(requestAgentName)], () => describe(name, askers));
    drawControls([isShared, stage, name, askers.length, renew], () =>
      controls.replace(isShared ? [] : buttonsFor(name, askers.length, renew)),
    );
    controls.disable(busy);
    element.classList.toggle('resolved', isShared);
    const saying = isShared ? granted : busy ? working : note;
    if (saying !== said) status.say((said = saying));
  }

  function describe(name: string, askers: WaitingRequest[]) {
    const n = askers.length;
    card.ariaLabel = name;
    head.replaceChildren(
      h('bdi.access-name', { 'data-row-name': '' }, name),
      el('span', 'waiting-aside panel-row-line', () =>
        n === 1 ? t('req_one_agent') : tf('req_many_agents', { n }),
      ),
    );
    replaceRows(chips, askers.map(agentChip), 'place');
    localize(reason, () => reasonLine(group));
  }

  function buttonsFor(name: string, n: number, renew: boolean): HTMLButtonElement[] {
    const step = accessStep(service);
    if (step.stage === 'waiting') {
      return [
        busyButton(
          'primary',
          () => t('request_check_now'),
          () => checkSignIn(step.attemptId),
        ),
        busyButton(
          '',
          () => t('cancel'),
          () => cancelSignIn(step.attemptId),
        ),
      ];
    }
    if (step.stage === 'connected') {
      const words = () => (n === 1 ? t('req_share_with_one') : tf('req_share_with', { n }));
      return [button('primary', words, () => shareWithGroup(step, group))];
    }
    const connect = () =>
      tf(renew ? 'request_reconnect' : 'request_connect', { label: inOwnDirection(name) });
    return [
      button('primary', connect, () => connectRequestGroup(step, group)),
      button(
        '',
        () => t(n > 1 ? 'req_decline_all' : 'request_dismiss'),
        () => declineGroup(step, group),
      ),
    ];
  }

  return { element, paint };
}

/** The agent's name, never its id. */
function requestAgentName(request: WaitingRequest): string {
  return givenAgentName(request) || agentName(request.agent_id ?? '') || t('req_removed_agent');
}

function agentChip(request: WaitingRequest) {
  const { agent_id = '', conversation_id } = request;
  const chip = button('tiny-btn', undefined, () => goToConversation(agent_id, conversation_id || ''));
  chip.dataset.place = `${agent_id} ${conversation_id}`;
  chip.append(el('bdi', '', () => requestAgentName(request)));
  return conversation_id ? localize(chip, () => t('req_open_chat'), 'tip') : chip;
}

/** A reason in a language that the owner can read; empty if there is none. */
function reasonLine(group: RequestGroup): string {
  const request = group.find(({ reason }) => reasonFits(reason, lookupLanguage()));
  return request ? `${inOwnDirection(requestAgentName(request))}: ${request.reason}` : '';
}
