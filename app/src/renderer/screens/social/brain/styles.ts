// The video styles of the businesses. Only one style can be edited at a time.
import { route } from '../../../../shared/platform-path.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { keepFields, type Values } from '../../../controls/kept-fields.ts';
import { earlierChangesNote } from '../../../controls/earlier-changes-note.ts';
import { saveOver } from '../../../controls/save-over.ts';
import { whileLocked } from '../../../controls/locked-form.ts';
import { iconButton } from '../../../controls/icon-button.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { button } from '../../../shared/element.ts';
import { firstRows, grownList } from '../../../shared/long-list.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { liveRows } from '../../../shared/rows-by-id.ts';
import { fill, h } from '../../host/index.ts';
import { businessDot } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import { businessSelect } from '../item-fields/pickers.ts';
import type { Style } from '../records.ts';
import { t } from '../words.ts';
import { actionFailure } from './action-failure.ts';

const nameField = (value = '') =>
  h('input', {
    ...{ type: 'text', dir: 'auto', maxLength: 80, value },
    ...{ placeholder: t('brain.styleName'), ariaLabel: t('brain.styleName') },
  });
const aboutField = (value = '') =>
  h('textarea', {
    ...{ rows: 2, dir: 'auto', maxLength: 2000, value },
    ...{ placeholder: t('brain.styleDescription'), ariaLabel: t('brain.styleDescription') },
  });

export function stylesCard(hub: Hub, business: string, saved: () => unknown) {
  const refused = h('p.failure', { role: 'alert' });
  const none = h('p.muted', t('brain.noStyles'));
  const list = h('ul.panel-rows');
  let closeEdit: (() => void) | undefined;

  async function send(change: () => Promise<unknown>): Promise<boolean> {
    refused.textContent = '';
    try {
      await change();
    } catch (failure) {
      sayFailed(refused, failure, actionFailure(failure));
      return false;
    }
    await saved();
    return true;
  }

  const rows = liveRows<Style>(list, (first) => {
    const text = h('.set-text');
    const acts = h(
      '.panel-row-actions',
      iconButton('edit', () => t('edit'), edit),
    );
    const row = h('li.panel-row', { tabIndex: -1 }, text, acts);
    const when = whenDifferent();
    let style = first;
    let isEditing = false;

    function draw() {
      const { label, color } = hub.businessOf(style.business);
      const facts = [businessDot(color), h('bdi', label), h('span', t('brain.items', { n: style.items }))];
      acts.hidden = false;
      fill(
        text,
        h('.panel-row-title', { dir: 'auto', 'data-row-name': '' }, style.name),
        h('.panel-row-line.ns-row', facts),
        style.description && h('p.muted', { dir: 'auto' }, style.description),
      );
    }
    function close() {
      isEditing = false;
      closeEdit = undefined;
      draw();
      row.focus();
    }
    function edit() {
      closeEdit?.();
      closeEdit = close;
      isEditing = true;
      acts.hidden = true;
      const [name, about] = [nameField(style.name), aboutField(style.description)];
      async function save() {
        let latest = style;
        let isSaved = false;
        await send(async () => {
          const saved = await saveOver<Values, unknown>(kept, {
            async read(): Promise<Values> {
              const all = await hub.calls.styles(style.business);
              latest = all.find(({ id }) => id === style.id) ?? latest;
              return { name: latest.name, about: latest.description };
            },
            write: (now) =>
              hub.calls.changeStyle(style.id, {
                ...(now.name !== latest.name && { name: String(now.name) }),
                ...(now.about !== latest.description && { description: String(now.about) }),
              }),
            nameOf: (field) => t(field === 'name' ? 'brain.styleName' : 'brain.styleDescription'),
            signal: hub.ctx.signal,
          });
          isSaved = !!saved;
        });
        if (!isSaved) return;
        kept.end();
        close();
      }
      function giveUp() {
        kept.end();
        close();
      }
      const acting = h(
        '.ns-row',
        busyButton('primary', t('save'), save),
        button('ghost', t('cancel'), giveUp),
      );
      const form = h('.ns-stack', name, about, acting);
      const kept = keepFields(form, {
        ...hub.ctx.copyOf(
          'style',
          style.id,
          route`/api/content/styles?business=${style.business}#${style.id}`,
        ),
        fields: { name, about },
      });
      hub.ctx.onLeave(kept.leave);
      form.prepend(earlierChangesNote(kept, kept.fill) ?? '');
      fill(text, form);
      name.focus();
    }
    return {
      row,
      update(next) {
        style = next;
        if (!isEditing) when([next, hub.businessOf(next.business)], draw);
      },
    };
  });

  const shown = grownList(list, rows.show, firstRows(8));

  const chosen = businessSelect(hub.state.businesses, business || 'default');
  const name = nameField();
  const about = aboutField();
  const add = busyButton('', t('brain.addStyle'), () => kept.save(() => whileLocked(adding, addStyle)));
  const adding = h('.ns-stack', chosen.node, name, about, h('div', add));
  async function addStyle() {
    const style = {
      name: name.value,
      description: about.value,
      business_id: chosen.select.value || 'default',
    };
    if (!(await send(() => hub.calls.addStyle(style)))) return false;
    name.value = about.value = '';
    add.disabled = true;
    return true;
  }
  name.oninput = () => void (add.disabled = !name.value.trim());
  const kept = keepFields(adding, {
    ...hub.ctx.copyOf('style'),
    fields: { name, about, business: chosen.select },
  });
  hub.ctx.onLeave(kept.leave);
  add.disabled = !name.value.trim();

  return {
    node: h(
      'section.ns-card.ns-stack',
      h('h2', t('brain.styles')),
      h('p.ns-faint', t('brain.stylesHint')),
      none,
      list,
      refused,
      adding,
    ),
    update(styles: readonly Style[]) {
      const { businesses } = hub.state;
      chosen.offer(businesses);
      const usual = businesses.find(({ id }) => id === (business || 'default')) ?? businesses[0];
      kept.mergeRecord({ business: usual?.id ?? '' });
      shown.show(styles);
      none.hidden = styles.length > 0;
    },
  };
}
