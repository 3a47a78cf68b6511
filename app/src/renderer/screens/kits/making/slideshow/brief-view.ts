// The brief. Every field is built once and only hidden while it has no say, so that nothing takes the owner's typing.
import { h, type Child, fill } from '../../../host/index.ts';
import { button, field, input, select, textarea, toggle } from '../elements.ts';
import { pickFiles } from '../files.ts';
import { languageSelect } from '../languages.ts';
import { livePart } from '../live-part.ts';
import { chipGroup } from './chip-group.ts';
import { copyVoice } from './copy-voice.ts';
import type { Maker } from './maker.ts';
import { photoCard } from './photo-card.ts';
import { LARGEST_PHOTO, smallerPicture } from './photos.ts';
import type { Brief } from './records.ts';
import { isResearched, isStory, slideCounts, withContentStyle } from './rules.ts';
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

type KeyOf<Kind> = { [Key in keyof Brief]: Brief[Key] extends Kind ? Key : never }[keyof Brief];

const reword = (node: HTMLElement, text: string) =>
  void (node.textContent === text || (node.textContent = text));

export function briefView(maker: Maker): HTMLElement {
  const { state } = maker;
  const updates: (() => void)[] = [];
  const brief = () => state.brief;
  const hasPhotos = () => brief().photos.length > 0;
  const story = () => isStory(brief().contentStyle);
  const researched = () => isResearched(brief().contentStyle);
  const subtle = () => researched() && brief().promotionMode === 'subtle';

  function change(patch: Partial<Brief>) {
    Object.assign(state.brief, patch);
    maker.paint();
  }
  function shown<Node extends HTMLElement>(node: Node, isShown: () => boolean): Node {
    updates.push(() => (node.hidden = !isShown()));
    return node;
  }
  function line(key: KeyOf<string>, name: string, most: number, placeholder = '', attributes = {}) {
    const box = input({
      maxLength: most,
      placeholder,
      ...attributes,
      oninput() {
        const wasBlank = !String(brief()[key]).trim();
        Object.assign(state.brief, { [key]: box.value });
        if (wasBlank !== !box.value.trim()) maker.paint();
      },
    });
    updates.push(() => box.value !== brief()[key] && (box.value = String(brief()[key])));
    return Object.assign(field(name, box), { box });
  }
  function choice(
    key: KeyOf<string>,
    name: string,
    options: { value: string; label: string }[],
    hint?: Child,
  ) {
    const list = select(options, brief()[key]);
    list.onchange = () =>
      change(key === 'contentStyle' ? withContentStyle(brief(), list.value) : { [key]: list.value });
    updates.push(() => (list.value = brief()[key]));
    return Object.assign(field(name, list), { list, hint });
  }
  function chips<Value extends string | boolean>(
    name: string,
    options: [Value, string][],
    isOn: (value: Value) => boolean,
    choose: (value: Value) => Partial<Brief>,
    isOff?: (value: Value) => boolean,
  ) {
    const group = chipGroup(name, options, (value) => change(choose(value)));
    updates.push(() => group.mark(isOn, isOff));
    return group.node;
  }
  const oneOf = (key: KeyOf<string>, name: string, options: [string, string][]) =>
    chips(
      name,
      options,
      (value) => brief()[key] === value,
      (value) => ({ [key]: value }),
    );

  const goal = textarea({
    rows: 3,
    maxLength: 1500,
    placeholder: t('cr_gr_ss_goal_ph'),
    oninput() {
      const wasBlank = !brief().goal.trim();
      state.brief.goal = goal.value;
      if (wasBlank !== !goal.value.trim()) maker.paint();
    },
  });
  updates.push(() => goal.value !== brief().goal && (goal.value = brief().goal));

  const format = oneOf(
    'outputFormat',
    t('w:carousel.format.label'),
    optionsOf(FORMATS, 'fmt').map(({ value, label }) => [value, label]),
  );
  const tooMany = shown(
    h('p.ns-faint', t('w:carousel.userImages.igCap')),
    () => brief().photos.length > photoLimit(brief().outputFormat),
  );

  const device = choice('device', t('cr_gr_ss_device_label'), optionsOf(NARRATIVE_DEVICES, 'nd'));
  const topic = line('topic', t('cr_gr_ss_topic_label'), 300, t('cr_gr_ss_topic_ph'));
  updates.push(() => {
    device.list.disabled = researched();
    topic.box.disabled = researched();
  });
  const language = languageSelect(brief().language, (code) => change({ language: code }));
  updates.push(() => (language.value = brief().language));
  const grid = h(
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
  );
  const hints = [
    shown(h('p.ns-faint', t('cr_gr_sx_template_hint')), () => !!brief().template),
    shown(h('p.ns-faint', t('cr_gr_ss_storybook_hint')), story),
  ];

  const research = shown(
    h(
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
        subtle,
      ),
    ),
    researched,
  );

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
  updates.push(picture.update);
  async function addPicture() {
    const file = await pickFiles('image/*');
    if (!file) return;
    if (file.size > LARGEST_PHOTO) return maker.say(t('cr_gr_ss_err_img'));
    const ctaImage = await smallerPicture(file);
    if (!ctaImage) return;
    change({ ctaImage, ctaImageName: file.name });
    maker.say('');
  }
  const address = line('ctaUrl', t('cr_gr_ss_cta_url_label'), 1000, t('cr_gr_ss_cta_url_ph'), { dir: 'ltr' });
  updates.push(() =>
    reword(
      address.querySelector('span')!,
      t(researched() ? 'cr_gr_ss_featured_url_label' : 'cr_gr_ss_cta_url_label'),
    ),
  );
  const platforms = chips(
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
  const isPlain = () => !researched() && !hasPhotos();
  const action = h(
    '.ns-stack',
    h(
      '.ss-grid',
      shown(address, () => !researched() || subtle()),
      shown(picture.node, isPlain),
    ),
    shown(
      h('.ns-stack', platforms, h('p.ns-faint', t('cr_gr_ss_platform_hint'))),
      () => isPlain() && !!(brief().ctaUrl.trim() || brief().ctaImage),
    ),
  );

  const bridge = toggle(
    false,
    (salesBridge) =>
      change({
        salesBridge,
        slideCount:
          salesBridge && brief().countMode === 'fixed' && brief().slideCount < 5 ? 6 : brief().slideCount,
      }),
    t('cr_gr_ss_sales_bridge_label'),
  );
  const bridgeBox = bridge.querySelector('input')!;
  updates.push(() => {
    bridgeBox.checked = brief().salesBridge;
    bridgeBox.disabled = story() || researched();
  });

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
  updates.push(count.update);

  const accent = h('input.ss-accent', {
    type: 'color',
    ariaLabel: t('cr_gr_sx_accent'),
    oninput: () => void (state.brief.accent = accent.value),
  });
  updates.push(() => (accent.value = brief().accent.toLowerCase()));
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
  updates.push(voice.update);

  const lengths = oneOf('countMode', t('cr_gr_ss_count_label'), [
    ['random', t('cr_gr_ss_random')],
    ['fixed', t('cr_gr_ss_choose')],
  ]);
  updates.push(() =>
    reword(lengths.querySelector('button')!, t(story() ? 'cr_gr_ss_random_story' : 'cr_gr_ss_random')),
  );

  const native = ['tiktok_native_photo', 'tiktok_text_chip', 'camera_roll_dump'];
  const look = h(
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
        (value) => !value && story(),
      ),
      () => !hasPhotos(),
    ),
    shown(h('.ns-stack', lengths, count.node), () => !hasPhotos()),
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
        ['auto', t('cr_gr_sx_auto')],
        ['overlay', t('cr_gr_sx_overlay')],
        ['chip', t('cr_gr_sx_chip')],
      ]),
      shown(accent, () => brief().textStyle === 'chip' || brief().visualStyle === 'tiktok_text_chip'),
      shown(h('p.ns-faint', t('cr_gr_sx_native_only')), () => !native.includes(brief().visualStyle)),
    ),
    h('.ns-stack', h('h4', t('cr_gr_sx_clone')), voice.node),
  );

  const generate = button('', () => maker.generate({ enhanced: false, scriptOnly: true }), {
    kind: 'primary',
  });
  const straight = button(
    t('cr_gr_sx_straight'),
    () => maker.generate({ enhanced: false, scriptOnly: false }),
    {
      kind: 'plain',
      title: t('cr_gr_sx_straight_hint'),
    },
  );
  const enhanced = button(
    t('cr_gr_ss_enhanced_btn'),
    () => maker.generate({ enhanced: true, scriptOnly: false }),
    {
      kind: 'plain',
      title: t('cr_gr_ss_enhanced_hint'),
    },
  );
  const another = button(t('cr_gr_ss_btn_variation'), maker.roll, {
    kind: 'plain',
    title: t('cr_gr_ss_variation_hint'),
  });
  const waiting = h('p.ns-faint', { role: 'status' }, t('cr_gr_ss_generating_sub'));
  const photos = photoCard(maker);

  function update() {
    for (const one of updates) one();
    photos.update();
    const { isGenerating } = state;
    const isIdle = !isGenerating && !!brief().goal.trim();
    const label = t(isGenerating ? 'cr_gr_ss_generating' : 'cr_gr_ss_generate');
    if (generate.textContent !== label) fill(generate, label);
    generate.disabled = isGenerating;
    for (const one of [straight, enhanced, another]) one.disabled = !isIdle;
    enhanced.hidden = hasPhotos();
    waiting.hidden = !isGenerating;
  }
  maker.onPaint(update);
  update();

  return h(
    'section.ss-brief',
    { ariaLabel: t('cr_gr_ss_title') },
    h('div', h('h3', t('cr_gr_ss_title')), h('p.muted', t('cr_gr_ss_intro'))),
    field(t('cr_gr_ss_goal_label'), goal),
    format,
    tooMany,
    photos.node,
    grid,
    hints,
    research,
    action,
    shown(
      h(
        '.ns-row',
        h(
          '.ns-grow',
          h('h4', t('cr_gr_ss_sales_bridge_label')),
          h('p.ns-faint', t('cr_gr_ss_sales_bridge_hint')),
        ),
        bridge,
      ),
      () => !hasPhotos(),
    ),
    look,
    h('.ns-row', generate, straight, enhanced, another),
    waiting,
  );
}
