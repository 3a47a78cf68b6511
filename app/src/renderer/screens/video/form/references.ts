// The pictures and the voice sample that a video is made from.
import { button, h, pickFiles } from '../../kits/making/index.ts';
import { livePart } from '../../kits/making/live-part.ts';
import { MOST_PICTURES, type Reference } from '../records.ts';
import { modelOf } from '../rules.ts';
import type { Studio } from '../studio.ts';
import { t } from '../words.ts';

export function referenceStrip(studio: Studio) {
  const { state, ctx } = studio;
  const ofType = (type: Reference['type']) => state.references.filter((one) => one.type === type);

  async function add() {
    const file = await pickFiles('image/*,audio/mpeg,audio/wav,audio/x-wav');
    if (!file) return;
    const isVoice = file.type.startsWith('audio/');
    const isFull = isVoice ? ofType('audio').length > 0 : ofType('image').length >= MOST_PICTURES;
    if (!isFull) await studio.addReference(file);
  }

  function summary() {
    const count = ofType('image').length;
    if (!state.references.length) return t('w:videoStudio.ref.summaryEmpty');
    if (ofType('audio').length)
      return count === 1
        ? t('w:videoStudio.ref.summaryOneImageVoice')
        : t('w:videoStudio.ref.summaryImagesVoice', { count });
    return count === 1
      ? t('w:videoStudio.ref.summaryOneImage')
      : t('w:videoStudio.ref.summaryImages', { count });
  }

  function tile(reference: Reference) {
    const { url, type, name } = reference;
    return h(
      '.ck-tile',
      type === 'image'
        ? h('img', { src: ctx.shown(url), alt: name })
        : h('span', { title: () => name }, t('voice')),
      h('span.vd-tag', { dir: 'ltr' }, `@${type}${ofType(type).indexOf(reference) + 1}`),
      button('', () => studio.removeReference(url), { icon: 'close', title: t('remove'), small: true }),
    );
  }

  return livePart(
    'ns-stack',
    () => [state.references, state.isUploading, modelOf(state.meta, state.choices).provider === 'heygen'],
    () => {
      if (modelOf(state.meta, state.choices).provider === 'heygen') return null;
      const hasRoom = ofType('image').length < MOST_PICTURES || !ofType('audio').length;
      return [
        h('div', h('h4', t('w:videoStudio.ref.label')), h('p.ns-faint', summary())),
        h(
          '.ck-tiles.vd-references',
          state.references.map(tile),
          hasRoom &&
            button('', add, {
              icon: 'plus',
              kind: 'plain',
              title: t('cr_vd_add_ref'),
              disabled: state.isUploading,
            }),
        ),
        state.isUploading && h('p.ns-faint', { role: 'status' }, t('w:videoStudio.ref.uploading')),
      ];
    },
  );
}
