// The button for mode, model, depth and usage, and its menu. The menu opens with the known values and is then updated.
import { cut } from '../../../../../shared/cut.ts';
import { $ } from '../../../../shared/element.ts';
import { localize } from '../../../../words/bound-texts.ts';
import { joined } from '../../../../words/figures.ts';
import { t, tf } from '../../../../words/lookup.ts';
import { place } from '../../../ground/place/index.ts';
import { withLongBypass } from '../../../ground/notices/index.ts';
import { permissionMode } from '../../../ground/policy/index.ts';
import { toggleComposerMenu, type PopItem } from '../lists/popup-list.ts';
import {
  DEPTHS,
  chooseDepth,
  chooseModel,
  offeredModels,
  onModelChanged,
  ownModel,
  refreshModel,
  shownDepth,
} from './model-and-depth.ts';
import { continueInNew, refreshUsage, shownUsage } from './usage-meter.ts';
import { WORKING_MODES, chooseMode, workingModeName, onModeChanged, shownMode } from './working-mode.ts';

const longestModelName = 26;

const settingsButton = () => $<HTMLButtonElement>('composer-settings');

export function startSettingsMenu() {
  const allRows = () => [...modeRows(), ...modelRows(), ...depthRows(), ...usageRows()];
  settingsButton().onclick = () => openMenu('settings', allRows, [refreshModel, refreshUsage]);
  localize(settingsButton(), () => t('composer_settings_title'), 'tip');
  onModeChanged(paintButton);
  onModelChanged(paintButton);
}

export const openModelMenu = () => openMenu('model', modelRows, [refreshModel]);
export const openDepthMenu = () => openMenu('depth', depthRows, []);

function openMenu(kind: string, rows: () => PopItem[], readings: (() => Promise<void>)[]) {
  const refill = toggleComposerMenu(kind, rows(), settingsButton());
  if (refill) for (const read of readings) void read().then(() => refill(rows()));
}

function paintButton() {
  settingsButton().disabled = !place.agentId;
  settingsButton().classList.toggle('plan', shownMode() === 'plan');
  settingsButton().classList.toggle('auto', shownMode() === 'bypass');
  localize($('composer-settings-label'), unusualChoices);
  const name = () => [t('composer_settings_title'), unusualChoices()].filter(Boolean).join(': ');
  localize(settingsButton(), name, 'ariaLabel');
}

/** The names of the choices that differ from the default. Without any, the button shows just its icon. */
function unusualChoices() {
  const [mode, model, depth] = [shownMode(), ownModel(), shownDepth()];
  return joined(
    mode !== 'ask' && workingModeName(mode),
    // plan mode doesn't end "bypass", so both names are shown
    mode === 'plan' && permissionMode() === 'bypass' && workingModeName('bypass'),
    model !== undefined && cut(model.name || model.model, longestModelName),
    depth !== 'normal' && t(`composer_depth_${depth}`),
  );
}

const modeDetails = {
  ask: 'perm_mode_ask_desc',
  accept_edits: 'perm_mode_accept_edits_desc',
  bypass: 'composer_mode_auto_desc',
  plan: 'composer_mode_plan_desc',
} as const;

const modeRows = (): PopItem[] =>
  WORKING_MODES.map((mode) => ({
    group: 'composer_group_mode',
    // says for how long agents would act without asking ("bypass"), but not while they already do: that may have been
    // set for another duration
    label: () =>
      joined(
        workingModeName(mode),
        mode === 'bypass' && shownMode() !== mode && withLongBypass('perm_bypass_length'),
      ),
    detail: () => withLongBypass(modeDetails[mode]),
    on: mode === shownMode(),
    run: () => chooseMode(mode),
  }));

const modelRows = (): PopItem[] => [
  {
    group: 'composer_group_model',
    label: () => t('composer_model_default'),
    detail: () => t('composer_model_default_desc'),
    on: !ownModel(),
    run: () => chooseModel('default'),
  },
  ...offeredModels().map(({ model, name, note, provider }): PopItem => ({
    group: 'composer_group_model',
    label: name || model,
    detail: note || provider,
    on: ownModel()?.model === model,
    run: () => chooseModel(model),
  })),
];

const depthRows = (): PopItem[] =>
  DEPTHS.map((depth) => ({
    group: 'composer_group_depth',
    label: () => t(`composer_depth_${depth}`),
    detail: () => t(`composer_depth_${depth}_desc`),
    on: depth === shownDepth(),
    run: () => chooseDepth(depth),
  }));

function usageRows(): PopItem[] {
  const usage = shownUsage();
  if (!usage) return [];
  const { credits = 0, messages, summarize_from: limit, summarized_messages: count } = usage;
  return [
    {
      group: 'composer_group_usage',
      label: () => tf('composer_meter_credits', { credits }),
      detail: count
        ? () => tf('composer_meter_summarized', { count })
        : limit
          ? () => tf('composer_meter_detail', { messages, limit })
          : undefined,
    },
    {
      group: 'composer_group_usage',
      label: () => t('composer_meter_continue'),
      detail: () => t('composer_meter_continue_desc'),
      run: continueInNew,
    },
  ];
}
