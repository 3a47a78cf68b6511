// The fields for what to post: content that the owner has already made in the hub, or a new text with its files.
import { labelled } from '../../../controls/fields.ts';
import { button } from '../../../shared/element.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { fill, h, repaint, type ScreenContext } from '../../host/index.ts';
import type { Hub } from '../hub.ts';
import type { Slot } from '../post-records.ts';
import { named, t } from '../words.ts';
import { CAPTION_MAX } from './draft.ts';
import type { Planning } from './planning.ts';

const ACCEPT = 'video/mp4,video/quicktime,video/webm,.m4v,image/jpeg,image/png,image/webp';

/** The line that names the item, in a sheet that was opened for an item. */
export function itemLine(ctx: ScreenContext, post: Planning, slot: Slot | undefined) {
  const node = h('div');
  const whenOther = whenDifferent();
  return {
    node,
    show() {
      const item = post.item();
      whenOther([item?.title, item?.kind, item?.cover?.poster], () => {
        const poster = slot?.poster || item?.cover?.poster;
        fill(
          node,
          h(
            '.hub-row',
            h('span.hub-thumb', poster && h('img', { src: ctx.media(poster), alt: '' })),
            h(
              '.hub-lines',
              h('strong', { dir: 'auto' }, item?.title ?? slot?.title),
              item && h('span.ns-faint', named('details.kinds', item.kind)),
            ),
          ),
        );
      });
    },
  };
}

export function itemPicker(hub: Hub, post: Planning) {
  const picker = h('select', { onchange: () => void post.chooseItem(picker.value) });
  const whenOther = whenDifferent();
  return {
    node: labelled(t('sched.item'), picker),
    show() {
      const item = post.item();
      const all = hub.activeItems();
      const others = item && !all.some(({ id }) => id === item.id) ? [item] : [];
      const listed = [...others, ...all].map(({ id, title, stage }) => ({
        id,
        label: ['approved', 'scheduled'].includes(stage) ? title : `${title} · ${t('gantt.notReady')}`,
      }));
      whenOther(listed, () =>
        fill(
          picker,
          h('option', { value: '' }, t('sched.compose.option')),
          listed.map(({ id, label }) => h('option', { value: id }, label)),
        ),
      );
      picker.value = post.state.item;
      picker.disabled = !!post.state.phase;
    },
  };
}

export function newPostFields(ctx: ScreenContext, post: Planning) {
  const text = h('textarea', {
    ...{ dir: 'auto', rows: 5, maxLength: CAPTION_MAX, autofocus: true, value: post.state.draft.text },
    oninput: () => void post.write(text.value),
  });
  const textField = labelled(t('copy.caption'), text);
  textField.append(h('span.ns-faint', t('sched.compose.textHint')));
  const list = h('ol.hub-picked');
  const add = button('', t('sched.compose.addMedia'), async () =>
    post.addFiles(await ctx.chooseFiles({ accept: ACCEPT, multiple: true })),
  );
  const whenOther = whenDifferent();
  return {
    node: h(
      '.ns-stack',
      textField,
      h(
        'fieldset.hub-picker',
        h('legend', t('sched.compose.media')),
        list,
        add,
        h('p.ns-faint', t('sched.compose.mediaHint')),
      ),
    ),
    show() {
      const { item, draft, phase } = post.state;
      this.node.hidden = !!item;
      if (text.value !== draft.text) text.value = draft.text;
      text.disabled = add.disabled = !!phase;
      add.textContent = t(draft.files.length ? 'sched.compose.addMore' : 'sched.compose.addMedia');
      whenOther([draft.files.map(({ name, size }) => [name, size]), phase], () =>
        repaint(
          list,
          () =>
            draft.files.map((file) => {
              const remove = button('ghost tiny-btn', t('remove'), () => post.removeFile(file));
              remove.disabled = !!phase;
              return h('li', h('bdi', { 'data-row-name': '' }, file.name), remove);
            }),
          add,
        ),
      );
    },
    /** Scrolls back to the text while the owner writes: what stands above may have got another height. */
    keepInSight: () => document.activeElement === text && textField.scrollIntoView({ block: 'nearest' }),
  };
}
