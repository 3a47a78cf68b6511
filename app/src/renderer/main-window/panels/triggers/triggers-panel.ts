import { shortened } from '../../../../shared/cut.ts';
import { route } from '../../../../shared/platform-path.ts';
import './triggers.css';
import type { Trigger, Written } from '../../../../shared/records/panel.ts';
import { sayWhy } from '../../../controls/one-write.ts';
import { askingButton, panelCard, runNowButton } from '../../../controls/panel-card.ts';
import { literal } from '../../../controls/panel-parts.ts';
import { panelList, panelRead } from '../../../controls/panel-read.ts';
import { button } from '../../../shared/element.ts';
import { h } from '../../../shared/h.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import type { LiveRow } from '../../../shared/rows-by-id.ts';
import { joined } from '../../../words/figures.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { runStatusText } from '../../../words/run-words.ts';
import { copyText } from '../../../shared/copy-text.ts';
import { openPanel, refreshWith } from '../../ground/layout/index.ts';
import { panelPartCopy } from '../../ground/panel-copy.ts';
import { agentName, place } from '../../ground/place/index.ts';
import { openWithRoster } from '../wait-for-roster/index.ts';
import { watchForm, webhookForm } from './trigger-forms.ts';
import { t } from './words.ts';

export { words } from './words.ts';

const COPIED_MS = 1500;

export const openTriggers = () => openWithRoster('triggers_title', showTriggers);

async function showTriggers() {
  const own = qv2OfOpenBusiness();
  const { agentId } = place;
  const body = openPanel('triggers_title');
  if (!agentId) return body.append(h('p.empty', () => t('no_agents_yet')));

  const readAgain = (): Promise<void> => reading.read();
  const create = (trigger: Written<Trigger>) => own.createTrigger(agentId, trigger).then(readAgain);
  const forms = h('div');
  function adder(key: 'add_watch' | 'add_webhook', makeForm: typeof watchForm) {
    const add = button(
      '',
      () => t(key),
      () => {
        // what the owner has typed in an unfinished form is kept for each agent
        const copy = panelPartCopy('triggers_title', 'agent', agentId, key, route`/api/agents/${agentId}`);
        forms.prepend(makeForm(add, create, copy));
        forms.querySelector('input')?.focus();
      },
    );
    return add;
  }
  const hint = h('p', () =>
    joined(t('triggers_hint'), agentName(agentId) && inOwnDirection(agentName(agentId))),
  );
  const list = panelList<Trigger>(
    ({ id }) => triggerCard(agentId, id, readAgain),
    () => t('no_triggers'),
  );
  const reading = panelRead({
    name: 'triggers_title',
    content: [
      h('.panel-lead', hint, adder('add_watch', watchForm), adder('add_webhook', webhookForm)),
      forms,
      list.node,
    ],
    load: () => own.listTriggers(agentId),
    paint: ({ triggers }) => list.show(triggers ?? []),
  });
  body.append(reading.node);
  refreshWith(readAgain);
  await reading.read();
}

function triggerCard(agentId: string, id: string, readAgain: () => Promise<void>): LiveRow<Trigger> {
  const own = qv2OfOpenBusiness();
  const url = literal('');
  const address = h(
    '.trigger-address',
    url,
    copyButton(() => url.textContent),
  );
  const { row, actions, show } = panelCard(address);
  const runNow = runNowButton(() => own.runTrigger(agentId, id), readAgain);
  actions.append(
    runNow.button,
    askingButton(
      'ghost',
      () => t('remove'),
      () => t('trigger_remove_ask'),
      () => own.deleteTrigger(agentId, id).then(readAgain),
    ),
  );

  function update({ name, trigger_type, status, instructions, webhook_url }: Trigger) {
    show({
      icon: trigger_type === 'webhook' ? 'link' : 'bell',
      title: name || id,
      standing: () => runStatusText(status) || (status ?? ''),
      about: shortened(instructions, 200),
    });
    url.textContent = webhook_url ?? '';
    address.hidden = !webhook_url;
    runNow.renew();
  }
  return { row, update };
}

function copyButton(text: () => string) {
  let timer: number | undefined;
  const copy = button(
    'tiny-btn',
    () => t('copy'),
    async () => {
      const isCopied = await copyText(text());
      sayWhy(copy, isCopied ? null : () => t('trigger_not_copied'));
      if (!isCopied) return;
      localize(copy, () => t('copied'));
      clearTimeout(timer);
      timer = window.setTimeout(() => localize(copy, () => t('copy')), COPIED_MS);
    },
  );
  copy.ariaLive = 'polite';
  return copy;
}
