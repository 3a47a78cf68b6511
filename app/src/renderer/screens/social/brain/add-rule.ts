// The form in which the owner writes a rule for the content agent, such as where captions may stand.
import { busyButton } from '../../../controls/busy-button.ts';
import { labelled } from '../../../controls/fields.ts';
import { keepFields } from '../../../controls/kept-fields.ts';
import { whileLocked } from '../../../controls/locked-form.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { fill, h } from '../../host/index.ts';
import { networkIds, networkLabel } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import type { Style } from '../records.ts';
import { named, t } from '../words.ts';
import { actionFailure } from './action-failure.ts';
import { RULE_LENGTH } from './rules-list.ts';

const TOPICS = [
  ...['captions', 'visuals', 'story', 'speaker', 'pacing', 'ending', 'voice', 'music', 'copy', 'publishing'],
  'other',
];

type Choices = [value: string, label: string][];

export function addRule(hub: Hub, business: string, saved: () => unknown) {
  let styles: readonly Style[] = [];
  const options = (choices: Choices) => choices.map(([value, label]) => h('option', { value }, label));
  const select = (choices: Choices, value = '') =>
    h('select', { value, onchange: changed }, options(choices));

  const body = h('textarea', {
    rows: 2,
    dir: 'auto',
    maxLength: RULE_LENGTH,
    placeholder: t('brain.addPlaceholder'),
    ariaLabel: t('newRule'),
    oninput: changed,
  });
  const businesses = select([]);
  const channel = select([
    ['', t('brain.everyChannel')],
    ...networkIds.map((id): [string, string] => [id, networkLabel(id)]),
  ]);
  const style = select([]);
  const topic = select(
    TOPICS.map((id) => [id, named('brain.topics', id)]),
    'other',
  );
  const polarity = select(
    ['do', 'avoid'].map((id) => [id, named('brain.polarity', id)]),
    'do',
  );
  const note = h('span', { role: 'status' });
  const add = busyButton('primary', t('brain.add'), () => kept.save(() => whileLocked(node, save)));

  function changed() {
    note.textContent = '';
    paint();
  }
  function paint() {
    add.disabled = !body.value.trim();
    style.disabled = !businesses.value;
  }
  function offer(field: HTMLSelectElement, every: string, choices: Choices, chosen: string) {
    fill(field, options([['', every], ...choices]));
    field.value = choices.some(([value]) => value === chosen) ? chosen : '';
  }
  function offerStyles(chosen = '') {
    const own = styles.filter((one) => one.business === businesses.value);
    const choices = own.map(({ id, name }): [string, string] => [id, name]);
    offer(style, t('brain.everyStyle'), choices, chosen);
  }
  function offerBusinesses() {
    const choices = hub.state.businesses.map(({ id, label }): [string, string] => [id, label]);
    offer(businesses, t('brain.everyBusiness'), choices, businesses.value);
  }
  businesses.addEventListener('change', () => offerStyles());

  async function save() {
    try {
      await hub.calls.addRule({
        body: body.value.trim(),
        business_id: businesses.value,
        platform: channel.value,
        style_id: style.value,
        topic: topic.value,
        polarity: polarity.value,
      });
    } catch (failure) {
      note.className = 'failure';
      sayFailed(note, failure, actionFailure(failure));
      return false;
    }
    body.value = channel.value = style.value = '';
    [topic.value, polarity.value] = ['other', 'do'];
    note.className = 'muted';
    note.textContent = t('saved');
    paint();
    void saved();
    return true;
  }

  const node = h(
    'section.ns-card.ns-stack',
    h('h2', t('newRule')),
    body,
    h(
      '.hub-pair',
      labelled(t('details.business'), businesses),
      labelled(t('brain.channel'), channel),
      labelled(t('brain.style'), style),
      labelled(t('brain.topic'), topic),
      labelled(t('brain.kind'), polarity),
    ),
    h('.ns-row', add, note),
  );
  const kept = keepFields(node, {
    ...hub.ctx.copyOf('rule'),
    fields: { body, channel, topic, polarity, businesses, style },
  });
  hub.ctx.onLeave(kept.leave);
  paint();
  return {
    node,
    /** Offers these styles and the present businesses. What the owner is writing stays. */
    update(next: readonly Style[]) {
      styles = next;
      offerBusinesses();
      offerStyles(style.value);
      const isThere = hub.state.businesses.some(({ id }) => id === business);
      kept.mergeRecord({ businesses: isThere ? business : '', style: '' });
      paint();
    },
  };
}
