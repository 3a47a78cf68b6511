// The form for what an automation makes: its fixed texts, and choices of which each run takes one value. Fields are
// built once and only hidden while they have no effect, so that the owner's typing is never lost.
import { SCREEN_LANGUAGES } from '../../../../../../shared/languages.ts';
import { h } from '../../../../host/index.ts';
import { formatNumber } from '../../../../../words/figures.ts';
import { field, input, select, textarea } from '../../elements.ts';
import { chipGroup } from '../chip-group.ts';
import {
  CONTENT_STYLES,
  FORMATS,
  NARRATIVE_DEVICES,
  optionsOf,
  templateOptions,
  VISUAL_STYLES,
  X_WAYS_SUBSTYLES,
} from '../vocabulary.ts';
import { t } from '../words.ts';
import { combinations, toggled, type ChoiceKey, type FixedText } from './configuration.ts';
import { pictureGroups } from './picture-groups.ts';
import type { Planner } from './planner.ts';

const SLIDES = Array.from({ length: 11 }, (_, at) => at + 4);

export function configurationForm(planner: Planner) {
  const updates: (() => void)[] = [];
  const configuration = () => planner.state.draft.configuration;

  function fixed<Box extends HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement>(
    key: FixedText,
    name: string,
    box: Box,
  ) {
    box.addEventListener('input', () => {
      const { fixed: texts } = configuration();
      const wasBlank = !texts[key].trim();
      texts[key] = box.value;
      if (wasBlank !== !box.value.trim()) planner.paint();
    });
    updates.push(() => {
      const value =
        box.type === 'color' ? configuration().fixed[key].toLowerCase() : configuration().fixed[key];
      if (box.value !== value) box.value = value;
    });
    return field(name, box);
  }
  const line = (key: FixedText, name: string, maxLength: number, attributes = {}) =>
    fixed(key, name, input({ maxLength, ...attributes }));

  function choice(
    key: ChoiceKey,
    name: string,
    options: readonly (readonly [string | number | boolean, string])[],
  ) {
    const group = chipGroup(name, options, (value) => {
      const { choices } = configuration();
      choices[key] = toggled(choices[key], value);
      planner.paint();
    });
    updates.push(() => group.mark((value) => configuration().choices[key].includes(value)));
    return group.node;
  }
  const named = (ids: readonly string[], family: Parameters<typeof optionsOf>[1]) =>
    optionsOf(ids, family).map(({ value, label }) => [value, label] as const);

  function whileChosen(key: ChoiceKey, value: string, node: HTMLElement) {
    updates.push(() => (node.hidden = !configuration().choices[key].includes(value)));
    return node;
  }

  const places = chipGroup(
    t('cr_gr_au_leads_to'),
    [
      ['ios', 'iPhone'],
      ['android', 'Android'],
      ['web', t('cr_gr_ss_platform_web')],
    ],
    (id) => {
      const { fixed: texts } = configuration();
      const rest = texts.cta_platforms.filter((one) => one !== id);
      texts.cta_platforms = rest.length < texts.cta_platforms.length ? rest : [...rest, id];
      planner.paint();
    },
  );
  updates.push(() => places.mark((id) => configuration().fixed.cta_platforms.includes(id)));

  const count = h('p.ns-faint', { role: 'status' });
  const groups = pictureGroups(planner);
  const node = h(
    '.ns-stack.au-configuration',
    count,
    fixed(
      'goal',
      t('cr_gr_ss_goal_label'),
      textarea({ rows: 3, maxLength: 1500, placeholder: t('cr_gr_au_goal_ph') }),
    ),
    groups.node,
    choice('narrative_device', t('cr_gr_au_device'), named(NARRATIVE_DEVICES, 'nd')),
    line('narrative_topic', t('cr_gr_ss_topic_label'), 300),
    choice('visual_style', t('cr_gr_ss_visual_label'), named(VISUAL_STYLES, 'vs')),
    choice('content_style', t('cr_gr_ss_content_label'), named(CONTENT_STYLES, 'cs')),
    whileChosen(
      'content_style',
      'x_ways',
      choice('x_ways_substyle', t('cr_gr_ss_sub_style_label'), named(X_WAYS_SUBSTYLES, 'xw')),
    ),
    whileChosen(
      'content_style',
      'web_researched',
      h(
        '.ns-card.ns-stack',
        line('research_topic', t('cr_gr_ss_research_topic_label'), 500),
        choice('research_kind', t('cr_gr_ss_research_kind_label'), [
          ['tools', t('cr_gr_ss_research_tools')],
          ['tips', t('cr_gr_ss_research_tips')],
        ]),
        choice('promotion_mode', t('cr_gr_ss_promotion_mode_label'), [
          ['editorial', t('cr_gr_ss_editorial_mode')],
          ['subtle', t('cr_gr_ss_subtle_mode')],
        ]),
        whileChosen(
          'promotion_mode',
          'subtle',
          line('featured_solution', t('cr_gr_ss_featured_solution_label'), 180),
        ),
      ),
    ),
    choice(
      'language',
      t('cr_gr_ss_lang_label'),
      SCREEN_LANGUAGES.map(({ code, label }) => [code, label] as const),
    ),
    h('.ss-grid', line('cta_url', t('cr_gr_ss_cta_url_label'), 1000, { dir: 'ltr' }), places.node),
    h(
      'details.au-look',
      h('summary', t('cr_gr_au_look')),
      h(
        '.ss-grid',
        choice('with_graphics', t('cr_gr_ss_graphics_label'), [
          [true, t('cr_gr_ss_with_graphics')],
          [false, t('w:mediaLibrary.textOnly')],
        ]),
        choice('sales_bridge', t('cr_gr_ss_sales_bridge_label'), [
          [true, t('cr_gr_au_with_bridge')],
          [false, t('cr_gr_au_without_bridge')],
        ]),
        choice('count_mode', t('cr_gr_ss_count_label'), [
          ['random', t('cr_gr_automatic')],
          ['fixed', t('cr_gr_au_fixed')],
        ]),
        choice(
          'slide_count',
          t('cr_gr_au_slide_counts'),
          SLIDES.map((number) => [number, String(number)] as const),
        ),
        choice('text_align', t('cr_gr_ss_align_label'), [
          ['right', t('cr_gr_ss_align_right')],
          ['center', t('cr_gr_ss_align_center')],
          ['left', t('cr_gr_ss_align_left')],
        ]),
        choice('enhanced', t('cr_gr_au_quality'), [
          [false, t('cr_gr_au_standard')],
          [true, t('cr_gr_au_enhanced')],
        ]),
        choice('authentic_mode', t('cr_gr_sx_authenticity'), [
          [false, t('cr_gr_sx_polished')],
          [true, t('cr_gr_sx_authentic')],
        ]),
        choice('text_style', t('cr_gr_sx_text_style'), [
          ['auto', t('cr_gr_automatic')],
          ['overlay', t('cr_gr_sx_overlay')],
          ['chip', t('cr_gr_sx_chip')],
        ]),
        fixed('template', t('cr_gr_sx_template'), select(templateOptions())),
        fixed(
          'output_format',
          t('cr_gr_au_format'),
          select([{ value: '', label: t('cr_gr_au_format_default') }, ...optionsOf(FORMATS, 'fmt')]),
        ),
        line('collection', t('cr_gr_au_collection'), 60, { dir: 'ltr', placeholder: 'business-desk' }),
        fixed('accent_color', t('cr_gr_sx_accent'), h('input.ss-accent', { type: 'color' })),
      ),
      fixed(
        'voice_spec',
        t('cr_gr_sx_clone'),
        textarea({ rows: 3, maxLength: 6000, placeholder: t('cr_gr_au_voice_spec_ph') }),
      ),
    ),
  );

  return {
    node,
    update() {
      for (const update of updates) update();
      groups.update();
      count.textContent = t('cr_gr_au_combos', { count: formatNumber(combinations(configuration())) });
    },
  };
}
