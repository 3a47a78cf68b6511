// The form in which the owner says what slideshow to make (the brief), from its goal to the buttons that make it.
import { h, setText } from '../../../host/index.ts';
import { button, field, select, textarea, toggle } from '../elements.ts';
import { pickFiles } from '../files.ts';
import { languageSelect } from '../languages.ts';
import { livePart } from '../live-part.ts';
import { briefFields, type BriefFields } from './brief-fields.ts';
import { copyVoice } from './copy-voice.ts';
import type { Maker } from './maker.ts';
import { photoCard } from './photo-card.ts';
import { LARGEST_PHOTO, smallerPicture } from './photos.ts';
import { slideCounts, withSalesBridge } from './rules.ts';
import {
  CONTENT_STYLES,
  FORMATS,
  NARRATIVE_DEVICES,
  optionsOf,
  photoLimit,
  templateOptions,
  VISUAL_STYLES,
  X_WAYS_SUBSTYLES,
} from './vocabulary.ts';
import { t } from './words.ts';

/** The visual styles that look like photos. Only with these does the brief's `textStyle` have an effect. */
const PHOTO_LOOKS = ['tiktok_native_photo', 'tiktok_text_chip', 'camera_roll_dump'];

export function briefView(maker: Maker): HTMLElement {
  const fields = briefFields(maker);
  const { brief, hasPhotos, shown, oneOf } = fields;
  const goal = textarea({ rows: 3, maxLength: 1500, placeholder: t('cr_gr_ss_goal_ph') });
  const photos = photoCard(maker);
  fields.whenPainted(photos.update);

  const node = h(
    'section.ss-brief',
    { ariaLabel: t('cr_gr_ss_title') },
    h('div', h('h3', t('cr_gr_ss_title')), h('p.muted', t('cr_gr_ss_intro'))),
    field(t('cr_gr_ss_goal_label'), fields.follow(goal, 'goal')),
    oneOf(
      'outputFormat',
      t('w:carousel.format.label'),
      optionsOf(FORMATS, 'fmt').map(({ value, label }) => [value, label]),
    ),
    shown(
      h('p.ns-faint', t('w:carousel.userImages.igCap')),
      () => brief().photos.length > photoLimit(brief().outputFormat),
    ),
    photos.node,
    story(fields),
    shown(research(fields), fields.isResearched),
    callToAction(fields),
    shown(salesBridge(fields), () => !hasPhotos()),
    look(fields),
    makeButtons(fields),
  );
  maker.onPaint(fields.update);
  fields.update();
  return node;
}

/** The fields for how the slideshow tells its story, and in which language. */
function story({ brief, change, hasPhotos, isStory, isResearched, ...fields }: BriefFields) {
  const { shown, choice, line } = fields;
  const device = choice('device', t('cr_gr_ss_device_label'), optionsOf(NARRATIVE_DEVICES, 'nd'));
  const topic = line('topic', t('cr_gr_ss_topic_label'), 300, t('cr_gr_ss_topic_ph'));
  const language = languageSelect(brief().language, (code) => change({ language: code }));
  fields.whenPainted(() => {
    device.list.disabled = topic.box.disabled = isResearched();
    language.value = brief().language;
  });
  return [
    h(
      '.ss-grid',
      device,
      topic,
      choice('template', t('cr_gr_sx_template'), templateOptions()),
      shown(
        choice('visualStyle', t('cr_gr_ss_visual_label'), optionsOf(VISUAL_STYLES, 'vs')),
        () => !hasPhotos(),
      ),
      choice('contentStyle', t('cr_gr_ss_content_label'), optionsOf(CONTENT_STYLES, 'cs')),
      shown(
        choice('xWays', t('cr_gr_ss_sub_style_label'), optionsOf(X_WAYS_SUBSTYLES, 'xw')),
        () => brief().contentStyle === 'x_ways',
      ),
      field(t('cr_gr_ss_lang_label'), language),
    ),
    shown(h('p.ns-faint', t('cr_gr_sx_template_hint')), () => !!brief().template),
    shown(h('p.ns-faint', t('cr_gr_ss_storybook_hint')), isStory),
  ];
}

function research({ brief, shown, line, oneOf }: BriefFields) {
  return h(
    '.ns-card.ns-stack',
    h('p.ns-faint', t('cr_gr_ss_research_hint')),
    line('researchTopic', t('cr_gr_ss_research_topic_label'), 500, t('cr_gr_ss_research_topic_ph')),
    oneOf('researchKind', t('cr_gr_ss_research_kind_label'), [
      ['tools', t('cr_gr_ss_research_tools')],
      ['tips', t('cr_gr_ss_research_tips')],
    ]),
    oneOf('promotionMode', t('cr_gr_ss_promotion_mode_label'), [
      ['editorial', t('cr_gr_ss_editorial_mode')],
      ['subtle', t('cr_gr_ss_subtle_mode')],
    ]),
    shown(
      h(
        '.ns-stack',
        line('featured', t('cr_gr_ss_featured_solution_label'), 180, t('cr_gr_ss_featured_solution_ph')),
        h('p.ns-faint', t('cr_gr_ss_subtle_hint')),
      ),
      () => brief().promotionMode === 'subtle',
    ),
  );
}

/** The call to action on the last slide: address, picture, and where the advertised app runs (iOS, Android, web). */
function callToAction({ maker, brief, change, hasPhotos, isResearched, ...fields }: BriefFields) {
  const { shown } = fields;
  const isPlain = () => !isResearched() && !hasPhotos();

  const address = fields.line('ctaUrl', t('cr_gr_ss_cta_url_label'), 1000, t('cr_gr_ss_cta_url_ph'), {
    dir: 'ltr',
  });
  fields.whenPainted(() =>
    reword(
      address.querySelector('span')!,
      t(isResearched() ? 'cr_gr_ss_featured_url_label' : 'cr_gr_ss_cta_url_label'),
    ),
  );

  async function addPicture() {
    const file = await pickFiles('image/*');
    if (!file) return;
    if (file.size > LARGEST_PHOTO) return maker.say(t('cr_gr_ss_err_img'));
    const ctaImage = await smallerPicture(file);
    if (!ctaImage) return;
    change({ ctaImage, ctaImageName: file.name });
    maker.say('');
  }
  const picture = livePart(
    'ns-stack',
    () => [brief().ctaImage.length, brief().ctaImageName],
    () => {
      const { ctaImage, ctaImageName } = brief();
      return [
        h('h4', t('cr_gr_ss_cta_img_label')),
        h(
          '.ns-row',
          ctaImage && [
            h('img.ss-thumb', { src: ctaImage, alt: '' }),
            h('span', { dir: 'auto' }, ctaImageName),
          ],
          button(t(ctaImage ? 'w:secretVault.rotateSave' : 'w:seo.65'), addPicture, {
            kind: 'plain',
            small: true,
          }),
          ctaImage &&
            button('', () => change({ ctaImage: '', ctaImageName: '' }), {
              icon: 'close',
              title: t('w:common.remove'),
              small: true,
            }),
        ),
      ];
    },
  );

  const platforms = fields.chips(
    t('cr_gr_ss_platform_label'),
    [
      ['ios', t('cr_gr_ss_platform_ios')],
      ['android', t('cr_gr_ss_platform_android')],
      ['web', t('cr_gr_ss_platform_web')],
    ],
    (id) => brief().ctaPlatforms.includes(id),
    (id) => {
      const { ctaPlatforms } = brief();
      const rest = ctaPlatforms.filter((one) => one !== id);
      return { ctaPlatforms: rest.length < ctaPlatforms.length ? rest : [...rest, id] };
    },
  );

  return h(
    '.ns-stack',
    h(
      '.ss-grid',
      shown(address, () => !isResearched() || brief().promotionMode === 'subtle'),
      shown(fields.live(picture), isPlain),
    ),
    shown(
      h('.ns-stack', platforms, h('p.ns-faint', t('cr_gr_ss_platform_hint'))),
      () => isPlain() && !!(brief().ctaUrl.trim() || brief().ctaImage),
    ),
  );
}

function salesBridge({ brief, change, isStory, isResearched, whenPainted }: BriefFields) {
  const name = t('cr_gr_ss_sales_bridge_label');
  const bridge = toggle(false, (isOn) => change(withSalesBridge(brief(), isOn)), name);
  const box = bridge.querySelector('input')!;
  whenPainted(() => {
    box.checked = brief().salesBridge;
    box.disabled = isStory() || isResearched();
  });
  return h('.ns-row', h('.ns-grow', h('h4', name), h('p.ns-faint', t('cr_gr_ss_sales_bridge_hint'))), bridge);
}

/** The fields for the slides: with or without pictures, how many, and how their texts look and read. */
function look(fields: BriefFields) {
  const { maker, brief, change, hasPhotos, isStory, shown, oneOf, chips, live } = fields;
  const lengths = oneOf('countMode', t('cr_gr_ss_count_label'), [
    ['random', t('cr_gr_automatic')],
    ['fixed', t('choose')],
  ]);
  const count = livePart(
    '',
    () => [brief().countMode, slideCounts(brief()), brief().slideCount],
    () => {
      if (brief().countMode !== 'fixed') return null;
      const list = select(
        slideCounts(brief()).map((of) => ({ value: String(of) })),
        String(brief().slideCount),
        { ariaLabel: t('cr_gr_ss_count_label') },
      );
      list.onchange = () => change({ slideCount: Number(list.value) });
      return list;
    },
  );
  const accent: HTMLInputElement = h('input.ss-accent', {
    type: 'color',
    ariaLabel: t('cr_gr_sx_accent'),
    oninput() {
      brief().accent = accent.value;
      maker.keep();
    },
  });
  fields.whenPainted(() => {
    reword(lengths.querySelector('button')!, t(isStory() ? 'cr_gr_ss_random_story' : 'cr_gr_automatic'));
    accent.value = brief().accent.toLowerCase();
  });
  const voice = livePart(
    'ns-row',
    () => [brief().voiceSpec, brief().voiceSpecName],
    () => {
      const { voiceSpec, voiceSpecName } = brief();
      const label = voiceSpec ? voiceSpecName || t('cr_gr_sx_style_active') : t('cr_gr_sx_extract');
      return [
        button(label, () => copyVoice(maker), { kind: 'plain', small: true }),
        voiceSpec &&
          button('', () => change({ voiceSpec: '', voiceSpecName: '' }), {
            icon: 'close',
            title: t('cr_gr_sx_clear'),
            small: true,
          }),
      ];
    },
  );

  return h(
    '.ss-grid',
    shown(
      chips(
        t('cr_gr_ss_graphics_label'),
        [
          [true, t('cr_gr_ss_with_graphics')],
          [false, t('w:mediaLibrary.textOnly')],
        ],
        (value) => brief().withGraphics === value,
        (withGraphics) => ({ withGraphics }),
        (value) => !value && isStory(),
      ),
      () => !hasPhotos(),
    ),
    shown(h('.ns-stack', lengths, live(count)), () => !hasPhotos()),
    oneOf('textAlign', t('cr_gr_ss_align_label'), [
      ['right', t('cr_gr_ss_align_right')],
      ['center', t('cr_gr_ss_align_center')],
      ['left', t('cr_gr_ss_align_left')],
    ]),
    shown(
      chips(
        t('cr_gr_sx_authenticity'),
        [
          [false, t('cr_gr_sx_polished')],
          [true, t('cr_gr_sx_authentic')],
        ],
        (value) => brief().authentic === value,
        (authentic) => ({ authentic }),
      ),
      () => !hasPhotos(),
    ),
    h(
      '.ns-stack',
      oneOf('textStyle', t('cr_gr_sx_text_style'), [
        ['auto', t('cr_gr_automatic')],
        ['overlay', t('cr_gr_sx_overlay')],
        ['chip', t('cr_gr_sx_chip')],
      ]),
      shown(accent, () => brief().textStyle === 'chip' || brief().visualStyle === 'tiktok_text_chip'),
      shown(h('p.ns-faint', t('cr_gr_sx_native_only')), () => !PHOTO_LOOKS.includes(brief().visualStyle)),
    ),
    h('.ns-stack', h('h4', t('cr_gr_sx_clone')), live(voice)),
  );
}

function makeButtons({ maker, brief, hasPhotos, whenPainted }: BriefFields) {
  const make = (enhanced: boolean, scriptOnly: boolean) => () => maker.generate({ enhanced, scriptOnly });
  const other = (name: string, act: () => unknown, title: string) =>
    button(name, act, { kind: 'plain', title });
  const script = button('', make(false, true), { kind: 'primary' });
  const straight = other(t('cr_gr_sx_straight'), make(false, false), t('cr_gr_sx_straight_hint'));
  const enhanced = other(t('cr_gr_ss_enhanced_btn'), make(true, false), t('cr_gr_ss_enhanced_hint'));
  const another = other(t('cr_gr_ss_btn_variation'), maker.roll, t('cr_gr_ss_variation_hint'));
  const waiting = h('p.ns-faint', { role: 'status' }, t('cr_gr_ss_generating_sub'));
  whenPainted(() => {
    const { isGenerating } = maker.state;
    const isIdle = !isGenerating && !!brief().goal.trim();
    const label = t(isGenerating ? 'cr_gr_ss_generating' : 'cr_gr_ss_generate');
    setText(script, label);
    script.disabled = isGenerating;
    for (const one of [straight, enhanced, another]) one.disabled = !isIdle;
    enhanced.hidden = hasPhotos();
    waiting.hidden = !isGenerating;
  });
  return [h('.ns-row', script, straight, enhanced, another), waiting];
}

const reword = (node: HTMLElement, text: string) =>
  void (node.textContent === text || (node.textContent = text));
