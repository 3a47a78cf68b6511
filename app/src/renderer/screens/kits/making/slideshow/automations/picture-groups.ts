// Groups of the owner's pictures. Each run of an automation uses the pictures of one group.
import { errorText, h, setText } from '../../../../host/index.ts';
import { rowsById, type LiveRow } from '../../../../../shared/rows-by-id.ts';
import { button, field, input } from '../../elements.ts';
import { pickFiles } from '../../files.ts';
import { livePart } from '../../live-part.ts';
import { t } from '../words.ts';
import type { PictureGroup } from './configuration.ts';
import type { Planner } from './planner.ts';

const MOST_GROUPS = 8;
const MOST_PICTURES = 12;

export function pictureGroups(planner: Planner) {
  const { state, routes, ctx } = planner;
  const seen = new Map<string, Promise<string>>();
  let uploading = '';
  let failure = '';
  const groups = () => state.draft.configuration.reference_blocks;

  function add() {
    const random = crypto.randomUUID().slice(0, 6);
    groups().push({
      id: `refblock_${Date.now()}_${random}`,
      name: t('cr_gr_au_group_n', { n: groups().length + 1 }),
      note: '',
      image_ids: [],
    });
    planner.paint();
  }
  function remove(group: PictureGroup) {
    const { configuration } = state.draft;
    configuration.reference_blocks = groups().filter((one) => one !== group);
    planner.paint();
  }

  /** Adds the chosen pictures, as many as the group can hold. If one fails, none is added. */
  async function upload(group: PictureGroup) {
    const files = await pickFiles('image/png,image/jpeg,image/webp', true);
    const taken = files.slice(0, Math.max(0, MOST_PICTURES - group.image_ids.length));
    if (!taken.length || uploading) return;
    uploading = group.id;
    failure = '';
    planner.paint();
    try {
      const made: string[] = [];
      for (const file of taken) {
        const id = await routes.addPicture(file);
        if (!id) {
          failure = t('ck_images_upload_failed');
          break;
        }
        made.push(id);
      }
      if (!failure) group.image_ids = [...group.image_ids, ...made].slice(0, MOST_PICTURES);
    } catch (refused) {
      failure = Object(refused).status
        ? planner.reasonOf(refused)
        : errorText(refused, t('ck_images_upload_failed'));
    }
    uploading = '';
    planner.paint();
  }

  function thumbnail(group: PictureGroup, id: string) {
    const image = h('img', { alt: '', hidden: true });
    const address = seen.get(id) ?? routes.picture(id).catch(() => '');
    seen.set(id, address);
    void address.then((src) => {
      if (!src || !ctx.alive) return;
      image.src = src;
      image.hidden = false;
    });
    function drop() {
      group.image_ids = group.image_ids.filter((one) => one !== id);
      planner.paint();
    }
    return h(
      '.ck-tile',
      image,
      button('', drop, { icon: 'close', small: true, title: t('cr_gr_au_ref_remove') }),
    );
  }

  function row(first: PictureGroup): LiveRow<PictureGroup> {
    let group = first;
    const name = input({
      maxLength: 120,
      placeholder: t('cr_gr_au_group_name_ph'),
      'data-row-name': '',
      oninput: () => void (group.name = name.value),
    });
    const note = input({
      maxLength: 500,
      placeholder: t('cr_gr_au_group_note_ph'),
      oninput: () => void (group.note = note.value),
    });
    const count = h('span.ns-faint.ns-grow', { 'data-row-name': '' });
    const pictures = livePart(
      'ck-tiles',
      () => [group.id, group.image_ids, uploading],
      () => [
        group.image_ids.map((id) => thumbnail(group, id)),
        group.image_ids.length < MOST_PICTURES &&
          button(
            t(uploading === group.id ? 'cr_gr_au_uploading' : 'cr_gr_au_upload_images'),
            () => upload(group),
            { icon: 'image', kind: 'plain', small: true, disabled: !!uploading },
          ),
      ],
    );
    return {
      row: h(
        'li.ns-card.ns-stack',
        { tabIndex: -1 },
        h('.ss-grid', field(t('cr_gr_au_group_name'), name), field(t('cr_gr_au_group_note'), note)),
        pictures.node,
        h(
          '.ns-row',
          count,
          button(t('cr_gr_au_delete_block'), () => remove(group), {
            kind: 'danger',
            icon: 'trash',
            small: true,
          }),
        ),
      ),
      update(next) {
        group = next;
        if (name.value !== next.name) name.value = next.name;
        if (note.value !== next.note) note.value = next.note;
        count.textContent = t('cr_gr_au_block_count', {
          count: next.image_ids.length,
          n: groups().indexOf(next) + 1,
        });
        pictures.update();
      },
    };
  }

  const addGroup = button(t('cr_gr_au_add_block'), add, { icon: 'plus', kind: 'plain', small: true });
  const hint = h('p.ns-faint', t('cr_gr_au_refs_empty'));
  const trouble = h('p.failure', { role: 'alert' });
  const list = h('ol.ss-items');
  const rows = rowsById(list, row, addGroup);
  return {
    node: h(
      '.ns-card.ns-stack',
      h(
        '.ns-row',
        h('.ns-grow', h('h4', t('cr_gr_au_refs_title')), h('p.ns-faint', t('cr_gr_au_refs_hint'))),
        addGroup,
      ),
      hint,
      list,
      trouble,
    ),
    update() {
      const shown = groups();
      rows.show(shown);
      rows.updateShown(shown);
      hint.hidden = shown.length > 0;
      list.hidden = !shown.length;
      addGroup.disabled = shown.length >= MOST_GROUPS;
      setText(trouble, failure);
    },
  };
}
