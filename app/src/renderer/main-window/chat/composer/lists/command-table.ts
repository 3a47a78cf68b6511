// The rows of the "/" list that are known without asking the platform: business skills and commands of the window.
import { commandOf } from '../../../../commands.ts';
import { t, type WordKey } from '../../../../words/lookup.ts';
import { searchable } from '../../../../words/searchable.ts';
import { withLongBypass } from '../../../ground/notices/index.ts';
import { destinations, type DestinationId } from '../../../ground/layout/index.ts';
import { stopRun } from '../../run/index.ts';
import { toggleVoiceNote } from '../attachments/voice-note.ts';
import { editBox } from '../box.ts';
import { openDepthMenu, openModelMenu } from '../working/settings-menu.ts';
import { continueInNew } from '../working/usage-meter.ts';
import { chooseMode, planOn } from '../working/working-mode.ts';
import type { PopItem } from './popup-list.ts';

interface Command {
  name: string;
  icon: string;
  label: WordKey;
  /** What the command does. A command without `run` is left out of the list. */
  run?(): unknown;
  on?: boolean;
}

/** What agents can do for the business: names and icons. Choosing one begins a request, which the owner finishes. */
const BUSINESS = [
  ['email', 'mail'],
  ['whatsapp', 'message'],
  ['avatar', 'person'],
  ['video', 'play'],
  ['social', 'globe'],
  ['phone', 'phone'],
  ['landing', 'display'],
  ['app', 'grid'],
  ['team', 'hierarchy'],
  ['teach', 'layers'],
] as const;

const handedIn: { folder?(): unknown; changes?(): unknown } = {};

/** Adds the commands of features that import the composer, which therefore can't import them. */
export function fillCommands(commands: typeof handedIn) {
  Object.assign(handedIn, commands);
}

/** The rows that match `wanted`, the typed text in lower case. */
export function commandRows(wanted: string): PopItem[] {
  const rowsOf = (group: WordKey, table: Command[]) =>
    table
      .filter(
        ({ name, label, run }) =>
          run && (name.startsWith(wanted) || searchable(withLongBypass(label)).includes(searchable(wanted))),
      )
      .map(({ name, label, ...row }) => ({
        ...row,
        group,
        label: () => withLongBypass(label),
        hint: `/${name}`,
      }));
  return [...rowsOf('composer_group_business', skills()), ...rowsOf('composer_group_commands', commands())];
}

const skills = (): Command[] =>
  BUSINESS.map(([name, icon]) => ({
    name,
    icon,
    label: `skill_${name}_label`,
    run: () => editBox({ text: t(`skill_${name}_prompt`) }),
  }));

function placeRow(name: string, id: DestinationId): Command {
  const { icon, label } = commandOf(id);
  return { name, icon, label, run: destinations.wayTo(id) };
}

const commands = (): Command[] => [
  placeRow('new', 'btn-new-chat'),
  { name: 'plan', icon: 'list', label: 'composer_cmd_plan', run: () => chooseMode('plan'), on: planOn() },
  { name: 'ask', icon: 'shield', label: 'composer_cmd_ask', run: () => chooseMode('ask') },
  { name: 'edits', icon: 'file', label: 'perm_mode_accept_edits', run: () => chooseMode('accept_edits') },
  { name: 'auto', icon: 'bolt', label: 'composer_cmd_auto', run: () => chooseMode('bypass') },
  { name: 'model', icon: 'sparkle', label: 'composer_cmd_model', run: openModelMenu },
  { name: 'depth', icon: 'layers', label: 'composer_cmd_depth', run: openDepthMenu },
  { name: 'folder', icon: 'folder', label: 'work_choose', run: handedIn.folder },
  { name: 'changes', icon: 'edit', label: 'work_changes', run: handedIn.changes },
  { name: 'compact', icon: 'list', label: 'composer_meter_continue', run: continueInNew },
  { name: 'stop', icon: 'stop', label: 'stop', run: stopRun },
  placeRow('attach', 'btn-attach'),
  { name: 'voice', icon: 'mic', label: 'voice_note', run: toggleVoiceNote },
  { name: 'clear', icon: 'close', label: 'composer_cmd_clear', run: () => editBox({ text: '' }) },
  { name: 'shortcuts', icon: 'grid', label: 'kb_title', run: destinations.wayTo('btn-shortcuts') },
  placeRow('settings', 'btn-settings'),
];
