// The plus button in the composer, and the requests that it prepares for the owner.
import { commandOf } from '../../../commands.ts';
import { openMenu, type MenuItem } from '../../../controls/floating-menu.ts';
import { $ } from '../../../shared/element.ts';
import { t } from '../../../words/lookup.ts';
import { firstAgentId } from '../../chat/agents/index.ts';
import { boxDraft, editBox } from '../../chat/composer/index.ts';
import { selectAgent } from '../../chat/conversations/index.ts';
import { destinations, showChat, type DestinationId } from '../../ground/layout/index.ts';
import { place } from '../../ground/place/index.ts';
import { runChoice } from './run-choice.ts';

export function startComposerTools() {
  destinations.offer('btn-build-system', () => prepareCapability('build_system'));
  destinations.offer('btn-create-image', () => prepareCapability('create_image'));
  const button = $('btn-composer-tools');
  button.onclick = () => openMenu(button, tools(), { side: 'above', label: t('tools') });
  // the press must not reach the composer's frame, which would focus the text field: that would close an open menu, and
  // the click would open the menu again
  button.onmousedown = (event) => event.stopPropagation();
}

const tools = (): MenuItem[] => [
  tool('btn-build-system'),
  tool('btn-create-image'),
  tool('btn-connections'),
  'divider',
  tool('btn-attach'),
  tool('btn-region'),
];

function tool(id: DestinationId): MenuItem {
  const { icon, label } = commandOf(id);
  return destinations.has(id) && { icon, label: t(label), run: () => runChoice(id) };
}

/** Starts a request in the composer for the owner to complete. Text that is already there stays. */
async function prepareCapability(key: 'build_system' | 'create_image'): Promise<void> {
  if (!place.agentId) {
    const first = firstAgentId();
    if (!first) return void destinations.go('btn-new-agent');
    await selectAgent(first);
  }
  showChat();
  if (!boxDraft().text.trim()) editBox({ text: `${t(key)}: ` });
  $('input').focus();
}
