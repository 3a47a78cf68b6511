// The head of the chat: the open agent's name, role and avatar.
import { $ } from '../../../shared/element.ts';
import { localize } from '../../../words/bound-texts.ts';
import { roleLabel } from '../../../words/role-label.ts';
import { onPlace, place } from '../../ground/place/index.ts';
import { agentFace } from './agent-face.ts';
import { currentAgent } from './agent-names.ts';
import { openDelegation } from './delegated-work.ts';

export function startChatHead() {
  onPlace('entered', paintChatHead);
  window.addEventListener('desktop-businesses-changed', paintChatHead);
}

export function paintChatHead() {
  $('chat-pane').classList.toggle('no-agent', !place.agentId);
  localize($('chat-title'), () => currentAgent()?.name ?? '');
  localize($('chat-sub'), () => openDelegation()?.goal || roleLabel(currentAgent()?.role));
  const avatar = agentFace(currentAgent());
  avatar.id = 'chat-avatar';
  if (!avatar.isEqualNode($('chat-avatar'))) $('chat-avatar').replaceWith(avatar);
}
