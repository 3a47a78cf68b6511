// The chips under the composer's text: where the conversation works, what it changed, and what runs in the background.
import type { WorkView } from '../../../../shared/records/work.ts';
import { ownDirection } from '../../../controls/row-parts.ts';
import { iconEl } from '../../../look/icons.ts';
import { $, el } from '../../../shared/element.ts';
import { localize, nameControl } from '../../../words/bound-texts.ts';
import { joined } from '../../../words/figures.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { t, tf } from '../../../words/lookup.ts';
import { place } from '../../ground/place/index.ts';
import { onPolicyChanged } from '../../ground/policy/index.ts';
import { openChanges } from './open-changes.ts';
import { openCommands } from './commands-pane.ts';
import { backgroundCommands, onCommandsChanged } from './commands.ts';
import { openReach } from './open-reach.ts';
import { openPlaceMenu } from './place-menu.ts';
import { onWorkChanged, workChanges, workView } from './place.ts';
import { changedFilesWords, lineCounts, oneOrMany } from './work-words.ts';

export function startPlaceChips() {
  $('work-folder').onclick = openPlaceMenu;
  $('work-changes').onclick = openChanges;
  $('work-commands').onclick = openCommands;
  onWorkChanged(paintPlaceChip);
  onPolicyChanged(paintPlaceChip);
  onWorkChanged(paintChangesChip);
  onCommandsChanged(paintCommandsChip);
}

function paintPlaceChip() {
  const view = workView();
  const icon = view.folder ? 'folder' : view.files.length ? 'file' : openReach().icon;
  const chip = $('work-folder');
  chip.classList.toggle('hidden', !place.agentId);
  chip.classList.toggle('on', Boolean(view.folder || view.files.length));
  chip.classList.toggle('missing', view.missing);
  chip.replaceChildren(
    iconEl(view.missing ? 'warning' : icon, 13),
    chipWords(() => placeName(view)),
  );
  if (view.copy) chip.append(el('span', 'work-copy-mark', () => t('work_copy_mark')));
  localize(chip, () => placeTip(view), 'tip');
}

function placeName({ name, files }: WorkView): string {
  const names = files.map((file) => file.name);
  const picked = names.length ? oneOrMany(names, 'work_files_count') : '';
  return joined(name, picked) || openReach().label();
}

function placeTip({ folder, files, missing, copy }: WorkView): string {
  if (missing) return t('work_missing');
  if (copy) return tf('work_in_copy', { folder: inOwnDirection(folder) });
  const paths = [folder, ...files.map(({ path }) => path)].filter(Boolean);
  return paths.map(inOwnDirection).join('\n') || openReach().detail();
}

function paintChangesChip() {
  const changes = workChanges();
  const chip = $('work-changes');
  chip.classList.toggle('hidden', !changes?.files.length);
  if (!changes?.files.length) return;
  chip.replaceChildren(iconEl('edit', 12), lineCounts(changes));
  nameControl(chip, () => changedFilesWords(changes));
}

function paintCommandsChip() {
  const running = backgroundCommands().flatMap(({ command, ended }) => (ended ? [] : [command]));
  const chip = $('work-commands');
  chip.classList.toggle('hidden', !running.length);
  if (!running.length) return;
  const words = () => oneOrMany(running, 'work_running');
  chip.replaceChildren(iconEl('bolt', 12), chipWords(words));
  nameControl(chip, words);
}

const chipWords = (words: () => string) => ownDirection('work-chip-words', words);
