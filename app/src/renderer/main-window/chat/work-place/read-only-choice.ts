// When the owner chooses "Read-only", commands that have begun would still change files, so the owner can stop them.
import { confirmDialog } from '../../../controls/dialogs.ts';
import { t } from '../../../words/lookup.ts';
import { stillRunningText } from '../../../words/running-commands.ts';
import { onModeChosen } from '../../ground/policy/index.ts';
import { readBackgroundCommands, runningCommands, stopCommand } from './commands.ts';

export function startReadOnlyChoice() {
  onModeChosen(async (mode) => {
    if (mode !== 'read_only') return;
    await readBackgroundCommands();
    const commands = runningCommands();
    if (!commands.length) return;
    const isToStop = await confirmDialog({
      title: () => t('perm_mode_read_only'),
      body: () => stillRunningText(commands),
      cancel: () => t('close'),
      confirm: () => t('stop'),
    });
    if (isToStop) for (const { id } of commands) void stopCommand(id);
  });
}
