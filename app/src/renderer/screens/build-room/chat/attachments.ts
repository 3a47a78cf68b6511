// The files attached to the next message. The platform reads each as soon as it is attached.
import { fill, h } from '../../host/index.ts';
import { button, errorText } from '../../kits/making/index.ts';
import type { Room } from '../room.ts';
import type { Attachment } from '../routes.ts';
import { t } from '../words.ts';

const MOST = 8;

/** `caption` returns the text in the message box. */
export function attachments(
  { ctx, routes }: Room,
  { caption, onChange }: { caption(): string; onChange(): void },
) {
  let files: Attachment[] = [];
  let isUploading = false;
  const pills = h('.ns-row');
  const trouble = h('p.ck-error', { role: 'alert' });
  const node = h('.wr-attachments', { hidden: true }, pills, trouble);

  function paint(why = '') {
    fill(trouble, why);
    fill(
      pills,
      files.map((file) =>
        h(
          'span.ns-badge.wr-pill',
          h('bdi', file.filename),
          button('', () => remove(file), {
            icon: 'close',
            title: `${t('remove')} ${file.filename}`,
            small: true,
          }),
        ),
      ),
    );
    node.hidden = !files.length && !why;
    onChange();
  }

  function remove(file: Attachment) {
    files = files.filter((one) => one !== file);
    paint();
  }

  const namesOf = (list: File[]) => list.map(({ name }) => name).join(', ');

  async function add(list: File[]) {
    if (!list.length) return;
    if (isUploading) return paint(t('cr_wr_files_busy', { names: namesOf(list) }));
    const room = MOST - files.length;
    let why = list.length > room ? t('cr_wr_files_left', { names: namesOf(list.slice(room)) }) : '';
    isUploading = true;
    paint(why);
    for (const file of list.slice(0, room)) {
      if (!file.size) {
        why = t('cr_wr_file_empty', { name: file.name });
        break;
      }
      try {
        files = [...files, await routes.attach(file, caption())];
      } catch (failure) {
        why = errorText(failure, t('cr_wr_load_failed'));
        break;
      }
    }
    isUploading = false;
    if (ctx.alive) paint(why);
  }

  return {
    node,
    add,
    isUploading: () => isUploading,
    hasFiles: () => files.length > 0,
    say: paint,
    /** What the message takes from the attached files: their texts, and the platform's references to the images. */
    parts: () => ({
      texts: files.map(
        ({ kind, filename, text }) => `[Attached ${kind || 'file'}: ${filename || 'file'}]\n${text}`,
      ),
      imageRefs: files.flatMap(({ kind, imageRef }) => (kind === 'image' && imageRef ? [imageRef] : [])),
    }),
    clear() {
      files = [];
      paint();
    },
  };
}
