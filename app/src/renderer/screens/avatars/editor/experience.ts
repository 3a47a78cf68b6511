// The tab for how a call looks to a visitor, and for the texts before and after the conversation.
import { h, repaint } from '../../host/index.ts';
import { field } from '../../kits/making/index.ts';
import { isCentered, startWords, widgetWords } from '../embed/widget-words.ts';
import { avatarLocale } from '../languages.ts';
import type { Config } from '../records.ts';
import { t } from '../words.ts';
import { check, choice, fold, hint, languageChoice, numberBox, textBox } from './controls.ts';
import type { Editor } from './editor.ts';

type Word = Parameters<typeof t>[0];

const shapes: Record<string, string> = { '9:16': '9 / 16', '4:3': '4 / 3' };
const styles = ['basic', 'silk', 'wireframe', 'cyberpunk', 'retro', 'lemonade'] as const;

export function experienceTab(editor: Editor) {
  const { config, change, isRivedo } = editor;
  const settings = () => (config().experience ?? {}) as Config;
  const { language, greeting } = config();
  const words = widgetWords(String(language));
  const preview = h('div');

  function set(key: string, value: unknown) {
    change('experience', { ...settings(), [key]: value });
    paintPreview();
  }
  const text = (key: string, label: Word, maxLength: number, placeholder: string) =>
    field(
      t(label),
      textBox(`experience.${key}`, settings()[key], (value) => set(key, value), {
        rows: 2,
        maxLength,
        placeholder,
      }),
    );
  const oneOf = (key: string, label: Word, options: [value: string, label: string][]) =>
    field(
      t(label),
      choice(
        `experience.${key}`,
        options.map(([value, name]) => ({ value, label: name })),
        settings()[key] || options[0]![0],
        (value) => set(key, value),
      ),
    );
  const toggle = (key: string, label: Word) =>
    check(`experience.${key}`, t(label), settings()[key] !== false, (isOn) => set(key, isOn));

  function paintPreview() {
    const { dir } = avatarLocale(String(config().language));
    const { theme, aspect_ratio } = settings();
    const { join, disclosure } = startWords(String(config().language), settings());
    repaint(preview, () =>
      h(
        '.av-preview',
        {
          dir,
          dataset: { theme: theme === 'dark' ? 'dark' : 'light' },
          style: { 'aspect-ratio': shapes[String(aspect_ratio)] ?? '16 / 9' },
        },
        h('strong', { dir: 'auto' }, editor.name() || t('a:avatarCopy.new')),
        h(
          '.av-preview-start',
          { class: isCentered(settings()) ? '' : 'bottom' },
          h('span.av-preview-button', { dir: 'auto' }, join),
          h('span', { dir: 'auto' }, disclosure),
        ),
      ),
    );
  }
  paintPreview();

  return [
    h('div', h('h2', t('cr_av_exp_title')), hint(t('cr_av_exp_intro'))),
    field(
      t('a:avatarCopy.language'),
      languageChoice(language, (code) => change('language', code, { isDrawn: true }), isRivedo()),
    ),
    field(
      t('a:avatarCopy.greeting'),
      textBox('greeting', greeting, (value) => change('greeting', value), { rows: 3, maxLength: 600 }),
    ),
    fold('preview', t('cr_gr_preview'), false, hint(t('a:operationsCopy.previewHint')), preview),
    fold(
      'starting',
      t('cr_av_exp_starting'),
      true,
      text('verbal_disclosure', 'cr_av_exp_verbal', 600, t('cr_av_exp_default')),
      text('visual_disclosure', 'cr_av_exp_visual', 300, avatarLocale(String(language)).words.disclosure),
      h(
        '.av-pair',
        text('start_label', 'cr_av_exp_start_label', 80, words.preview.btn_title),
        oneOf('start_position', 'cr_av_exp_start_position', [
          ['center', t('cr_av_exp_center')],
          ['bottom', t('cr_av_exp_bottom')],
        ]),
      ),
    ),
    fold(
      'layout',
      t('cr_av_exp_layout'),
      true,
      h(
        '.av-pair',
        oneOf('theme', 'cr_av_exp_theme', [
          ['system', t('cr_av_exp_theme_system')],
          ['light', t('cr_av_exp_theme_light')],
          ['dark', t('cr_av_exp_theme_dark')],
        ]),
        oneOf(
          'style',
          'cr_av_exp_style',
          styles.map((style) => [style, t(`cr_av_exp_style_${style}`)]),
        ),
        oneOf('display_mode', 'cr_av_exp_display', [
          ['inline', t('cr_av_exp_inline')],
          ['modal', t('cr_av_exp_modal')],
        ]),
        oneOf('aspect_ratio', 'cr_av_exp_aspect', [
          ['16:9', t('cr_av_exp_landscape')],
          ['9:16', t('cr_av_exp_portrait')],
          ['4:3', '4:3'],
        ]),
        field(
          t('cr_av_exp_height'),
          numberBox('experience.height', settings().height ?? 560, (value) => set('height', value), {
            min: 320,
            max: 1000,
          }),
          t('cr_av_exp_height_help'),
        ),
      ),
    ),
    fold(
      'preparation',
      t('cr_av_exp_prep'),
      false,
      toggle('show_device_check', 'cr_av_exp_device_check'),
      toggle('camera_on_start', 'cr_av_exp_camera'),
      toggle('enable_captions', 'cr_av_exp_captions'),
      toggle('enable_chat', 'cr_av_exp_chat'),
      text('preparation_title', 'cr_av_exp_prep_title', 120, words.haircheck.permission_request_title),
      text(
        'preparation_description',
        'cr_av_exp_prep_desc',
        600,
        words.haircheck.permission_request_description,
      ),
      text('end_title', 'cr_av_exp_end_title', 120, words.after_call.title),
      text('end_description', 'cr_av_exp_end_desc', 600, words.after_call.description),
    ),
  ];
}
