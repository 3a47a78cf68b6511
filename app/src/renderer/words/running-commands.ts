import { shortened } from '../../shared/cut.ts';
import type { RunningCommand } from '../../shared/records/restore.ts';
import { isolate } from './isolate.ts';
import { tf } from './lookup.ts';

type Named = Pick<RunningCommand, 'command'>;

const LONGEST = 80;

export const commandNames = (commands: readonly Named[]) =>
  commands.map(({ command }) => isolate(shortened(command.trim(), LONGEST))).join(', ');

/** Says which commands of agents may still change files; empty if there are none. */
export const stillRunningText = (commands: readonly Named[] = []) =>
  commands.length ? tf('commands_still_run', { commands: commandNames(commands) }) : '';
