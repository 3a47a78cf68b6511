// Pictures and links that the business puts on the pages. Signers don't fill them in.
import { readDataUrl } from '../../../shared/page-files.ts';
import { button, field, h, livePart, pickFiles, select, toast } from '../../kits/making/index.ts';
import { problem } from '../errors.ts';
import { muted, numberInput, textInput } from '../parts.ts';
import type { Annotation, ContractFile } from '../records.ts';
import { t } from '../words.ts';
import type { Editing } from './editing.ts';
import { newId } from './state.ts';

const MOST = 50;
const LARGEST = 1_048_576;
const KINDS = ['image/png', 'image/jpeg'];

export function annotationsPanel(
  { shell, editor, edited, changed, version }: Editing,
  documents: () => ContractFile[],
) {
  const { spec } = editor;
  const all = () => (spec.annotations ??= []);

  function add(content: Pick<Annotation, 'type' | 'label' | 'image' | 'url'>) {
    const [document] = documents();
    if (!document || all().length >= MOST) return;
    const made: Annotation = {
      id: newId(),
      document_id: document.id,
      page: 0,
      x: 0.1,
      y: 0.1,
      width: 0.3,
      height: content.type === 'image' ? 0.15 : 0.04,
      ...content,
    };
    all().push(made);
    editor.annotation = made.id;
    edited();
  }

  async function addImage() {
    const file = await pickFiles(KINDS.join());
    if (!file) return;
    if (!KINDS.includes(file.type) || file.size > LARGEST)
      return shell.fail(problem('annotation_image_invalid'));
    const image = await readDataUrl(file).catch(() => '');
    if (!image) return toast(t('The image could not be loaded.'), 'error');
    add({ type: 'image', image, label: file.name.slice(0, 150) });
  }

  return livePart(
    'ns-card ns-stack',
    () => [editor.annotation, version(), all().length, documents()],
    () => {
      const chosen = all().find(({ id }) => id === editor.annotation);
      const isFull = all().length >= MOST;
      const choice = select(
        [{ value: '', label: t('Select element') }, ...all().map(({ id, label }) => ({ value: id, label }))],
        chosen?.id ?? '',
      );
      choice.onchange = () => {
        editor.annotation = choice.value;
        changed();
      };
      return [
        h(
          'div',
          h('h3', t('Document images and links')),
          muted(t('Fixed business content, not a recipient input field.')),
        ),
        h(
          '.ns-row',
          button(t('Image'), addImage, { kind: 'plain', icon: 'image', small: true, disabled: isFull }),
          button(t('Link'), () => add({ type: 'link', label: t('Link'), url: '' }), {
            kind: 'plain',
            icon: 'link',
            small: true,
            disabled: isFull,
          }),
        ),
        all().length > 0 && field(t('Select element'), choice),
        chosen && settings(chosen),
      ];
    },
  );

  function settings(chosen: Annotation) {
    const set = (changes: Partial<Annotation>, isQuiet = true) => {
      Object.assign(chosen, changes);
      edited(!isQuiet);
    };
    const place = (key: 'x' | 'y' | 'width' | 'height', label: string) =>
      field(
        t(label),
        numberInput(Math.round(chosen[key] * 100), key === 'x' || key === 'y' ? 0 : 1, 100, (value) =>
          set({ [key]: Math.max(0, Math.min(value / 100, 1)) }),
        ),
      );
    const document = select(
      documents().map(({ id, name }) => ({ value: id, label: name })),
      chosen.document_id,
    );
    document.onchange = () => set({ document_id: document.value, page: 0 }, false);
    const pages = documents().find(({ id }) => id === chosen.document_id)?.pages || 1;
    return [
      field(
        t('Label'),
        textInput(chosen.label, (label) => set({ label }), { maxLength: 150 }),
      ),
      chosen.type === 'link' &&
        field(
          'HTTPS',
          textInput(chosen.url ?? '', (url) => set({ url: url.trim() }), {
            type: 'url',
            dir: 'ltr',
            placeholder: 'https://',
          }),
        ),
      h(
        '.ct-fields',
        field(t('Document'), document),
        field(
          t('Page'),
          numberInput(chosen.page + 1, 1, pages, (value) => set({ page: Math.max(0, value - 1) })),
        ),
        place('x', 'Horizontal position'),
        place('y', 'Vertical position'),
        place('width', 'Width'),
        place('height', 'Height'),
      ),
      h(
        '.ns-row',
        button(t('Apply'), changed, { kind: 'plain', small: true }),
        button(
          t('Delete'),
          () => {
            spec.annotations = all().filter((one) => one !== chosen);
            editor.annotation = '';
            edited();
          },
          { kind: 'danger', icon: 'trash', small: true },
        ),
      ),
    ];
  }
}
