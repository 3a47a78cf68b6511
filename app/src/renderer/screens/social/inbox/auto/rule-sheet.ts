// The dialog for one automatic reply: which comments it answers, where, and with what.
import { route } from '../../../../../shared/platform-path.ts';
import { whileBusy } from '../../../../controls/busy-button.ts';
import { failureLine, labelled } from '../../../../controls/fields.ts';
import type { Values } from '../../../../controls/kept-fields.ts';
import type { OpenDialog } from '../../../../controls/open-dialog.ts';
import { saveOver } from '../../../../controls/save-over.ts';
import { sayFailed } from '../../../../controls/failure-lines.ts';
import { button } from '../../../../shared/element.ts';
import { h, partOf } from '../../../host/index.ts';
import { failureText, networkLabel } from '../../../kits/social/index.ts';
import type { AutoReply } from '../../audience-records.ts';
import { isOut } from '../../records.ts';
import type { Hub } from '../../hub.ts';
import { listOf } from '../../item-fields/pickers.ts';
import { t, words as hubWords, type HubWord } from '../../words.ts';

/** The rule as values of the sheet's fields. */
const fieldsOf = ({ isKeywords, keywords, item, platform, action, reply, message }: AutoReply): Values => ({
  ...{ match: isKeywords ? 'keywords' : 'any', on: item ? 'one' : 'all', action },
  ...{ words: keywords.join(', '), item, network: platform, reply, message },
});

const NAMES: Record<string, HubWord> = {
  ...{ match: 'inbox.auto.cols.when', words: 'inbox.rule.wordsLabel', on: 'inbox.rule.on' },
  ...{ item: 'inbox.rule.pickPost', network: 'inbox.rule.platform', action: 'inbox.rule.action' },
  ...{ reply: 'inbox.rule.replyText', message: 'inbox.rule.dmText' },
};

const NETWORKS = ['instagram', 'facebook', 'tiktok', 'youtube', 'linkedin', 'twitter', 'threads'];
const REPLY_MAX = 1000;
const MESSAGE_MAX = 900;

let groups = 0;

/** Radio buttons under a legend. */
function choices<Choice extends string>(
  legend: string,
  all: readonly (readonly [Choice, string])[],
  chosen: Choice,
  onChange: () => void,
) {
  const name = `hub-rule-${++groups}`;
  const boxes = all.map(([value]) =>
    h('input', { type: 'radio', name, value, checked: value === chosen, onchange: onChange }),
  );
  const node = h(
    'fieldset.hub-picker.hub-radios',
    h('legend', legend),
    all.map(([, label], at) => h('label', boxes[at], label)),
  );
  const value = () => (boxes.find(({ checked }) => checked)?.value ?? chosen) as Choice;
  const say = (of: unknown) => all.find(([id]) => id === of)?.[1] ?? '';
  const set = (wanted: unknown) => {
    for (const box of boxes) box.checked = box.value === wanted;
    onChange();
  };
  return { node, value, say, kept: { get: value, set } };
}

export function ruleSheet(hub: Hub, rule: AutoReply | undefined, onSaved: () => unknown): OpenDialog {
  const { ctx, leave } = partOf(hub.ctx);
  let latest = rule;
  const match = choices(
    t('inbox.auto.cols.when'),
    [
      ['any', t('inbox.auto.any')],
      ['keywords', t('inbox.rule.words')],
    ] as const,
    rule?.isKeywords ? 'keywords' : 'any',
    paint,
  );
  const words = h('textarea', {
    dir: 'auto',
    rows: 2,
    value: rule?.keywords.join(', ') ?? '',
    oninput: paint,
  });
  const wordsField = labelled(t('inbox.rule.wordsLabel'), words);

  const on = choices(
    t('inbox.rule.on'),
    [
      ['all', t('inbox.rule.allPosts')],
      ['one', t('inbox.rule.onePost')],
    ] as const,
    rule?.item ? 'one' : 'all',
    paint,
  );
  // the rule's own item is offered even while the hub's filters hide it
  const items = hub.state.items.filter(({ stage }) => isOut(stage)).map(({ id, title }) => ({ id, title }));
  if (rule?.item && !items.some(({ id }) => id === rule.item))
    items.unshift({
      id: rule.item,
      title: hub.state.items.find(({ id }) => id === rule.item)?.title ?? rule.item,
    });
  const item = h(
    'select',
    { value: rule?.item ?? '', required: true, onchange: paint },
    h('option', { value: '', disabled: true }, t('inbox.rule.pickPost')),
    items.map(({ id, title }) => h('option', { value: id }, title)),
  );
  const itemField = labelled(t('inbox.rule.pickPost'), item);
  const noItems = h('p.ns-faint', t('inbox.rule.noPosts'));

  const networks =
    rule?.platform && !NETWORKS.includes(rule.platform) ? [...NETWORKS, rule.platform] : NETWORKS;
  const network = h(
    'select',
    { value: rule?.platform ?? '', onchange: paint },
    h('option', { value: '' }, t('inbox.auto.allPlatforms')),
    networks.map((id) => h('option', { value: id }, networkLabel(id))),
  );

  const actions = ['reply', 'dm', 'both'] as const;
  const action = choices(
    t('inbox.rule.action'),
    actions.map((id) => [id, t(`inbox.auto.actions.${id}`)] as const),
    actions.find((id) => id === rule?.action) ?? 'reply',
    paint,
  );
  const area = (maxLength: number, value = '') =>
    h('textarea', { dir: 'auto', rows: 3, maxLength, value, oninput: paint });
  const reply = area(REPLY_MAX, rule?.reply);
  const message = area(MESSAGE_MAX, rule?.message);
  const replyField = labelled(t('inbox.rule.replyText'), reply);
  const messageField = labelled(t('inbox.rule.dmText'), message);
  const refused = failureLine();
  const save = h('button.primary', { type: 'submit' }, t('save'));

  function facts() {
    const isKeywords = match.value() === 'keywords';
    const isOne = on.value() === 'one';
    return {
      match: match.value(),
      keywords: isKeywords ? listOf(words.value) : [],
      item_id: isOne ? item.value : '',
      platform: network.value,
      action: action.value(),
      reply_text: action.value() === 'dm' ? '' : reply.value.trim(),
      dm_text: action.value() === 'reply' ? '' : message.value.trim(),
      active: latest?.isActive ?? true,
    };
  }
  /** Reads the rule again. Adds the rule's post and network to the lists if these weren't offered. */
  async function readRule(id: string): Promise<Values> {
    latest = (await hub.calls.autoReplies()).find((one) => one.id === id) ?? latest!;
    for (const [list, value] of [
      [item, latest.item],
      [network, latest.platform],
    ] as const)
      if (![...list.options].some((one) => one.value === value)) list.add(new Option(value, value));
    return fieldsOf(latest);
  }
  function sayValue(field: string, value: unknown) {
    const radios = { match, on, action }[field];
    if (radios) return radios.say(value);
    const list = { item, network }[field];
    return [...(list?.options ?? [])].find((one) => one.value === value)?.text ?? String(value);
  }
  function isWhole() {
    const { match: how, keywords, item_id, action: what, reply_text, dm_text } = facts();
    const hasTexts = (what === 'dm' || !!reply_text) && (what === 'reply' || !!dm_text);
    return hasTexts && (how === 'any' || keywords.length > 0) && (on.value() === 'all' || !!item_id);
  }

  function paint() {
    wordsField.hidden = match.value() !== 'keywords';
    const isOne = on.value() === 'one';
    itemField.hidden = !isOne || !items.length;
    noItems.hidden = !isOne || items.length > 0;
    replyField.hidden = action.value() === 'dm';
    messageField.hidden = action.value() === 'reply';
    save.disabled = !isWhole();
  }

  async function send() {
    refused.textContent = '';
    try {
      if (!rule) await hub.calls.addAutoReply(facts());
      else {
        const { id } = rule;
        const saved = await saveOver<Values, unknown>(sheet.kept!, {
          read: () => readRule(id),
          write: () => hub.calls.changeAutoReply(id, facts()), // by now the fields include others' changes
          nameOf: (field) => t(NAMES[field]!),
          ...{ sayValue, signal: ctx.signal },
        });
        if (!saved) return;
      }
    } catch (failure) {
      sayFailed(refused, failure, failureText(failure, t('genericError')));
      return;
    }
    sheet.close();
    void onSaved();
  }

  const sheet = ctx.sheet({
    title: t('inbox.rule.title'),
    over: hub.over,
    body: h(
      '.ns-stack',
      match.node,
      wordsField,
      on.node,
      itemField,
      noItems,
      labelled(t('inbox.rule.platform'), network),
      action.node,
      replyField,
      messageField,
      h('p.ns-faint', hubWords.tNodes('inbox.rule.nameHint', { name: h('code', '{name}') })),
      refused,
    ),
    actions: [button('', t('cancel'), () => sheet.close()), save],
    onSubmit: () => isWhole() && whileBusy(save, send),
    keeps: {
      ...ctx.copyOf('auto reply', rule?.id, route`/api/content/autoreplies#${rule?.id}`),
      fields: {
        ...{ match: match.kept, on: on.kept, action: action.kept },
        ...{ words, item, network, reply, message },
      },
    },
  });
  void sheet.closed.then(leave);
  paint();
  return sheet;
}
