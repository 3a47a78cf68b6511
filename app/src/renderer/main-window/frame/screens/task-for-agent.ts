import type { MountedScreen } from '../../../screens/registry.ts';
import { tf } from '../../../words/lookup.ts';
import { editBox, editLater } from '../../chat/composer/index.ts';
import { destinations } from '../../ground/layout/index.ts';
import { ensureChatAgent } from './agent-beside.ts';

/** Begins a task in the message box: names the screen and the place in it. The owner writes the rest and sends it. */
export async function handEmbedTask(title: string, screen: MountedScreen | undefined) {
  if (!(await ensureChatAgent())) return void destinations.go('btn-new-agent');
  const edit = editLater();
  const lead = tf('embed_task_prefix', { screen: title, where: (await placeIn(screen)) || '/' });
  if (edit(({ text }) => ({ text: text.startsWith(lead.trimEnd()) ? text : lead + text }))) editBox({});
}

async function placeIn(screen: MountedScreen | undefined) {
  try {
    return await screen?.placeOf?.();
  } catch {
    return ''; // the task then names only the screen, not the place in it
  }
}
