// The avatar's name, and its face: a ready one, a photo, a video, or a character of the platform's own engine.
import { asText, h } from '../../host/index.ts';
import { button, field, pickFiles, type Child } from '../../kits/making/index.ts';
import { t } from '../words.ts';
import { voiceSection } from '../voice/voice-section.ts';
import type { Preparation } from '../voice/preparation.ts';
import { buttons, check, choice, fold, group, hint, textBox } from './controls.ts';
import type { Editor } from './editor.ts';
import { facePicker } from './faces.ts';
import { starter, starterKinds, type StarterKind } from './starters.ts';

const LARGEST_PICTURE = 10 * 1024 * 1024;

const personas = [
  ['sam', 'Sam'],
  ['sonia', 'Sonia'],
  ['mira', 'Mira'],
] as const;

/** The path of a character's picture. An unknown id gets the picture of the first character. */
export const personaImage = (id: string) =>
  `/rivedo-personas/${personas.some(([known]) => known === id) ? id : 'sam'}.jpg`;

export function appearanceTab(editor: Editor, preparation: Preparation) {
  const { ctx, open, config, change, changeAll, library } = editor;
  const { memory } = library;
  const faces = facePicker(editor);
  const voices = voiceSection(editor, preparation);
  let begunWith = '';

  const starters = () =>
    field(
      t('a:operationsCopy.template'),
      choice(
        'template',
        [
          { value: '', label: t('a:operationsCopy.blank') },
          ...starterKinds.map((kind) => ({ value: kind, label: t(`a:operationsCopy.${kind}`) })),
        ],
        begunWith,
        (kind) => {
          begunWith = kind;
          if (kind) changeAll({ ...starter(kind as StarterKind, asText(config().language)) });
        },
      ),
      t('a:operationsCopy.templateHelp'),
    );

  function engines() {
    const { engine, faceId, palId, deploymentId } = open().avatar.runtime;
    const isFixed = !!(engine || faceId || palId || deploymentId);
    const isRivedo = editor.isRivedo();
    if (!memory.hasRivedo && !isRivedo) return null;
    const pick = (next: 'tavus' | 'rivedo') =>
      changeAll({
        engine: next,
        ...(next === 'rivedo' && { language: 'en', persona_id: config().persona_id || 'sam' }),
      });
    return group(
      t('a:rivedoCopy.engine'),
      buttons(
        t('a:rivedoCopy.engine'),
        [
          ['tavus', t('a:rivedoCopy.tavus')],
          ['rivedo', t('a:rivedoCopy.rivedo')],
        ],
        isRivedo ? 'rivedo' : 'tavus',
        pick,
        (one) => isFixed || (one === 'rivedo' && !memory.hasRivedo),
      ),
      hint(t(isRivedo ? 'a:rivedoCopy.rivedoHelp' : 'a:rivedoCopy.tavusHelp')),
      isFixed && hint(t('a:rivedoCopy.locked')),
    );
  }

  const characters = () => {
    const current = asText(config().persona_id) || 'sam';
    return group(
      t('a:rivedoCopy.persona'),
      h(
        '.av-personas',
        { role: 'radiogroup', ariaLabel: t('a:rivedoCopy.persona') },
        personas.map(([id, name]) =>
          h(
            'label.av-persona',
            h('img', { src: ctx.absolute(personaImage(id)), alt: '', loading: 'lazy' }),
            h(
              'span',
              h('input', {
                type: 'radio',
                name: 'persona_id',
                value: id,
                checked: id === current,
                onchange: () => change('persona_id', id),
              }),
              name,
            ),
          ),
        ),
      ),
      hint(t('a:rivedoCopy.englishOnly')),
    );
  };

  async function uploadPicture() {
    const file = await pickFiles('image/jpeg,image/png,image/webp');
    if (!file || !ctx.alive) return;
    if (file.size > LARGEST_PICTURE) return editor.fail(new Error('image_too_large'));
    await editor.act(async (of) => {
      of.isUploadingPicture = true;
      editor.redraw();
      try {
        const media_url = await editor.routes.uploadPicture(file);
        of.avatar = { ...of.avatar, config: { ...of.avatar.config, media_url } };
      } finally {
        of.isUploadingPicture = false;
      }
    });
  }

  const address = (label: string, help?: string) =>
    field(
      label,
      textBox('media_url', config().media_url, (text) => change('media_url', text), {
        type: 'url',
        dir: 'ltr',
        disabled: editor.isLocked(),
      }),
      help,
    );

  function picture() {
    const shown = asText(config().media_url);
    const { isUploadingPicture } = open();
    const label = isUploadingPicture ? 'uploadingImage' : shown ? 'replaceImage' : 'uploadImage';
    return [
      shown &&
        h('img.av-photo', {
          src: ctx.shown(shown),
          alt: t('a:avatarCopy.imagePreview'),
          referrerPolicy: 'no-referrer',
        }),
      h(
        '.ns-row',
        button(t(`a:avatarCopy.${label}`), uploadPicture, {
          kind: 'plain',
          icon: 'image',
          disabled: editor.isLocked(),
        }),
      ),
      h(
        'p.ns-faint',
        { role: isUploadingPicture && 'status' },
        t(isUploadingPicture ? 'a:avatarCopy.uploadingImage' : 'a:avatarCopy.uploadImageHelp'),
      ),
      hint(t('a:avatarCopy.uploadImagePrivacy')),
      fold('picture-link', t('a:avatarCopy.useImageLink'), false, address(t('a:avatarCopy.media'))),
    ];
  }

  const rights = () =>
    check(
      'rights_confirmed',
      t('a:avatarCopy.rights'),
      config().rights_confirmed === true,
      (isOn) => change('rights_confirmed', isOn),
      { disabled: editor.isLocked() },
    );

  function source(): Child {
    const current = asText(config().source);
    return [
      group(
        t('a:avatarCopy.appearance'),
        buttons(
          t('a:avatarCopy.appearance'),
          [
            ['image', t('a:avatarCopy.image')],
            ['video', t('artifact_kind_video')],
            ['existing', t('a:avatarCopy.existing')],
          ],
          current,
          (next) => change('source', next, { isDrawn: true }),
          () => editor.isLocked(),
        ),
        editor.isLocked() && hint(t('a:avatarCopy.appearanceLocked')),
      ),
      current === 'existing' && faces(),
      current === 'image' && [picture(), voices.draw(), rights()],
      current === 'video' && [address(t('a:avatarCopy.media'), t('a:avatarCopy.mediaHelp')), rights()],
    ];
  }

  return {
    draw: (): Child => [
      !open().avatar.id && starters(),
      field(
        t('a:avatarCopy.name'),
        textBox('name', config().name, (text) => change('name', text), { maxLength: 100 }),
      ),
      engines(),
      editor.isRivedo() ? characters() : source(),
    ],
    update: () => !editor.isRivedo() && config().source === 'image' && voices.update(),
  };
}
