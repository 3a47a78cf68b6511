// The forms for a new webhook, and for a new watch, which regularly asks a connected service such as Gmail for news.
import type { Trigger, Written } from '../../../../shared/records/panel.ts';
import { labelled } from '../../../controls/fields.ts';
import { panelForm } from '../../../controls/panel-form.ts';
import type { CopyPlace } from '../../../controls/working-copy.ts';
import { button } from '../../../shared/element.ts';
import { h } from '../../../shared/h.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { BLANK_WATCH, WATCH_PRESETS, watchTrigger, type TypedWatch } from './watches.ts';
import { t } from './words.ts';

const MOST_SERVICES_NAMED = 12;

type Create = (trigger: Written<Trigger>) => Promise<unknown>;
type Preset = keyof typeof WATCH_PRESETS;

const field = (key: Parameters<typeof t>[0], control: HTMLElement) => labelled(() => t(key), control);

export function webhookForm(opener: HTMLElement, create: Create, next: CopyPlace) {
  const name = h('input', { dir: 'auto' });
  const instructions = h('textarea', { dir: 'auto', rows: 2 });
  const { form, close } = panelForm({
    className: 'webhook-form',
    heading: () => t('new_webhook'),
    fields: [field('name', name), field('trigger_instructions', instructions)],
    submit: () => t('create'),
    opener,
    keeps: { ...next, fields: { name, instructions } },
    check: () => !name.value.trim() && [name, () => t('trigger_needs_name')],
    async send() {
      await create({
        name: name.value.trim(),
        trigger_type: 'webhook',
        status: 'active',
        instructions: instructions.value.trim(),
      });
      close();
    },
  });
  return form;
}

export function watchForm(opener: HTMLElement, create: Create, next: CopyPlace) {
  const technical = () => h('input', { dir: 'ltr', spellcheck: 'false', autocomplete: 'off' });
  const choice = (value: string, key: 'fire_when_new' | 'fire_when_time') =>
    localize(h('option', { value }), () => t(key));
  const fields = {
    name: h('input', { dir: 'auto' }),
    provider: technical(),
    path: technical(),
    item_path: technical(),
    dedup_path: technical(),
    fire_when: h(
      'select',
      { onchange: showTimeBox },
      choice('new', 'fire_when_new'),
      choice('time_before', 'fire_when_time'),
    ),
    time_field: technical(),
    lead_minutes: h('input', { type: 'number', min: '1' }),
    instructions: h('textarea', { dir: 'auto', rows: 2 }),
    interval_minutes: h('input', { type: 'number', min: '1' }),
  } satisfies Record<keyof TypedWatch, HTMLElement>;
  const names = Object.keys(fields) as (keyof TypedWatch)[];
  const timeBox = h(
    '.watch-pair',
    field('watch_time_field', fields.time_field),
    field('watch_lead_minutes', fields.lead_minutes),
  );
  const presets = (Object.keys(WATCH_PRESETS) as Preset[]).map((key) => ({
    key,
    chip: button(
      '',
      () => t(`watch_${key}`),
      () => applyPreset(key),
    ),
  }));

  function showTimeBox() {
    timeBox.hidden = fields.fire_when.value !== 'time_before';
  }
  function write(watch: TypedWatch, preset?: Preset) {
    for (const name of names) fields[name].value = watch[name];
    for (const { key, chip } of presets) chip.ariaPressed = String(key === preset);
    showTimeBox();
  }
  function applyPreset(key: Preset) {
    const worded = { name: t(`watch_${key}_name`), instructions: t(`watch_${key}_instructions`) };
    write({ ...BLANK_WATCH, ...WATCH_PRESETS[key], ...worded }, key);
    form.dispatchEvent(new Event('input')); // clears the error of a field that the preset has just filled
  }

  write(BLANK_WATCH);
  const { form, close } = panelForm({
    className: 'watch-form',
    heading: () => t('new_watch'),
    fields: [
      h(
        '.segmented',
        { role: 'group', ariaLabel: () => t('watch_presets') },
        presets.map(({ chip }) => chip),
      ),
      field('name', fields.name),
      field('watch_service', fields.provider),
      connectedServices(fields.provider),
      field('watch_path', fields.path),
      h('p.panel-hint', () => t('watch_path_hint')),
      h(
        '.watch-pair',
        field('watch_item_path', fields.item_path),
        field('watch_dedup_path', fields.dedup_path),
      ),
      field('watch_fire_when', fields.fire_when),
      timeBox,
      field('trigger_instructions', fields.instructions),
      h('.watch-pair', field('check_every', fields.interval_minutes)),
    ],
    submit: () => t('create'),
    opener,
    keeps: { ...next, fields },
    check() {
      const missing = [fields.provider, fields.path].find(({ value }) => !value.trim());
      return missing ? [missing, () => t('watch_needs_source')] : false;
    },
    async send() {
      const typed = Object.fromEntries(names.map((name) => [name, fields[name].value])) as TypedWatch;
      await create(watchTrigger(typed, t('watch_default_instruction')));
      close();
    },
  });
  return form;
}

/** Suggests the connected services for the field and lists them below it. Without them the form works too. */
function connectedServices(service: HTMLInputElement) {
  const suggestions = h('datalist', { id: `services-${crypto.randomUUID()}` });
  const note = h('p.panel-hint.watch-services');
  service.setAttribute('list', suggestions.id);
  qv2OfOpenBusiness()
    .listConnectors()
    .then(
      ({ connectors, incomplete }) => {
        const connected = connectors.filter(({ instances }) => instances.length);
        suggestions.append(
          ...connected.map(({ provider, label }) => new Option(label || provider, provider)),
        );
        const named = connected
          .slice(0, MOST_SERVICES_NAMED)
          .map(({ provider, label }) => inOwnDirection(label || provider));
        if (named.length) localize(note, () => `${t('watch_connected')}: ${named.join(', ')}`);
        else if (!incomplete) localize(note, () => t('watch_none_connected'));
      },
      () => {},
    );
  return [suggestions, note];
}
