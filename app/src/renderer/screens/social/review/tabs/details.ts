// The tab with the fields of the reviewed content (item) itself, such as its title and its stage.
import { route } from '../../../../../shared/platform-path.ts';
import { busyButton } from '../../../../controls/busy-button.ts';
import { labelled } from '../../../../controls/fields.ts';
import { keepFields, type Values } from '../../../../controls/kept-fields.ts';
import { earlierChangesNote } from '../../../../controls/earlier-changes-note.ts';
import { saveOver } from '../../../../controls/save-over.ts';
import { h } from '../../../host/index.ts';
import { failureText } from '../../../kits/social/index.ts';
import { businessSelect, linesOf, listOf, platformPicker, ratingPicker } from '../../item-fields/pickers.ts';
import { named, t } from '../../words.ts';
import type { OpenTab } from './tab.ts';

/** The stages that the owner can set. All other stages follow from events, such as publishing. */
const EDITABLE_STAGES = ['idea', 'production', 'review', 'archived'];

export const detailsTab: OpenTab = (_, review) => {
  const { hub } = review;
  const itemNow = () => review.state.detail!.item;
  const first = itemNow();
  const typed = () => void (note.textContent = '');
  const own = hub.businessOf(first.business);
  const { businesses } = hub.state;
  // the item's own business is always offered, so that saving other fields doesn't move the item
  const business = businessSelect(businesses.includes(own) ? businesses : [...businesses, own], own.id);
  business.select.addEventListener('change', typed);
  const inputs = {
    title: h('input', { type: 'text', dir: 'auto', maxLength: 200, required: true, oninput: typed }),
    brief: h('textarea', { dir: 'auto', rows: 5, maxLength: 8000, oninput: typed }),
    messages: h('textarea', {
      dir: 'auto',
      rows: 3,
      placeholder: t('details.messagesHint'),
      oninput: typed,
    }),
    tags: h('input', { type: 'text', dir: 'auto', placeholder: t('details.tagsHint'), oninput: typed }),
    business: business.select,
    stage: h('select', { onchange: typed }),
  };
  const platforms = platformPicker(first.platforms, typed);
  const rating = ratingPicker(first.rating, typed);
  let toldStage = '';
  const note = h('span', { role: 'status' });
  const save = busyButton('', t('save_changes'), send);

  function say(words: string, isFailure = false) {
    note.className = isFailure ? 'failure' : 'muted';
    note.textContent = words;
  }

  async function send() {
    if (!inputs.title.value.trim()) {
      inputs.title.focus();
      return say(t('details.titleMissing'), true);
    }
    let item = itemNow();
    try {
      const saved = await saveOver<Values, unknown>(kept, {
        async read(): Promise<Values> {
          ({ item } = await hub.calls.item(review.id));
          showStages(item.stage);
          return stored(item);
        },
        write(value) {
          const { title, brief, business, messages, tags, stage, ...chosen } = value as Stored;
          return hub.calls.changeItem(review.id, {
            ...{ title: title.trim(), brief, business_id: business, kind: item.kind, ...chosen },
            ...{ messages: linesOf(messages), tags: listOf(tags) },
            ...(stage !== item.stage && EDITABLE_STAGES.includes(stage) && { stage }),
          });
        },
        nameOf: (field) => t(`details.${field as keyof Stored}`),
        sayValue: (field, value) =>
          field === 'stage'
            ? named('stageOne', String(value))
            : field === 'business'
              ? hub.businessOf(String(value)).label
              : [value].flat().join(', '),
        signal: review.ctx.signal,
      });
      if (!saved) return;
    } catch (failure) {
      return say(failureText(failure, t('genericError')), true);
    }
    await review.saved();
    say(t('saved'));
  }

  /** A stage that the owner can't set is listed first, and disabled. */
  function showStages(stage: string) {
    if (stage === toldStage) return;
    const chosen = inputs.stage.value;
    const isOwners = EDITABLE_STAGES.includes(stage);
    const options = [...(isOwners ? [] : [stage]), ...EDITABLE_STAGES];
    inputs.stage.replaceChildren(
      ...options.map((id) =>
        h('option', { value: id, disabled: id === stage && !isOwners }, named('stageOne', id)),
      ),
    );
    inputs.stage.value = toldStage && chosen !== toldStage ? chosen : stage;
    toldStage = stage;
  }

  type Stored = ReturnType<typeof stored>;
  function stored(item = itemNow()) {
    const { title, brief, messages, tags, stage, platforms: on, rating: stars } = item;
    return {
      ...{ title, brief, messages: messages.join('\n'), tags: tags.join(', ') },
      ...{ business: hub.businessOf(item.business).id, stage, platforms: on, rating: stars },
    };
  }
  function update() {
    showStages(itemNow().stage);
    kept.mergeRecord(stored());
  }

  const there = stored();
  showStages(there.stage);
  for (const name of ['title', 'brief', 'messages', 'tags'] as const) inputs[name].value = there[name];
  const node = h(
    '.ns-stack',
    labelled(t('details.title'), inputs.title),
    labelled(t('details.brief'), inputs.brief),
    labelled(t('details.messages'), inputs.messages),
    h('.hub-pair', business.node, labelled(t('details.stage'), inputs.stage)),
    platforms.node,
    rating.node,
    labelled(t('details.tags'), inputs.tags),
    h('.ns-row', save, note),
  );
  const kept = keepFields(node, {
    ...review.ctx.copyOf('item', review.id, route`/api/content/items/${review.id}`),
    fields: {
      ...inputs,
      platforms: { get: platforms.value, set: (value) => platforms.set(value as string[]) },
      rating: { get: rating.value, set: (value) => rating.set(value as number) },
    },
  });
  review.ctx.onLeave(kept.leave);
  node.prepend(earlierChangesNote(kept, kept.fill) ?? '');
  return { node, update };
};
