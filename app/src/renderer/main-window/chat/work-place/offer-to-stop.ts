// Commands that have begun go on changing files when the owner chooses "Read-only", or pauses or archives their agent. So
// the owner is asked then whether to stop them.
import { confirmDialog } from '../../../controls/dialogs.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { stillRunningText } from '../../../words/running-commands.ts';
import { onModeChosen } from '../../ground/policy/index.ts';
import { readBackgroundCommands, runningCommands, stopCommand } from './commands.ts';

export function startOfferingToStop() {
  onModeChosen((mode) => void (mode === 'read_only' && offerToStop('perm_mode_read_only')));
}

/** Names the commands that still run, of these agents or of all, and offers to stop them. `title`: what the owner did. */
export async function offerToStop(title: WordKey, agentIds?: string[]) {
  await readBackgroundCommands();
  const commands = runningCommands().filter(({ agent_id = '' }) => !agentIds || agentIds.includes(agent_id));
  if (!commands.length) return;
  const isToStop = await confirmDialog({
    title: () => t(title),
    body: () => stillRunningText(commands),
    cancel: () => t('close'),
    confirm: () => t('stop'),
  });
  if (isToStop) for (const { id } of commands) void stopCommand(id);
}
