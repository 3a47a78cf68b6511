// An agent's face: its portrait or drawn character, or its initials without a picture.
import { listeners } from '../../shared/listeners.ts';
import { h } from '../../shared/h.ts';
import { storeChoice } from '../../shared/stored-choices.ts';
import { sayName } from '../live-model/agent-words.ts';
import { aiAvatar } from '../live-model/characters.ts';
import type { Agent } from '../live-model/records.ts';
import { S } from '../live-model/store.ts';
import { AVATARS } from '../page/environment.ts';
import { initials, str, tint } from '../page/text.ts';

export type FaceMode = 'people' | 'ai';

export const FACES = { mode: 'people' as FaceMode };
export const facesChanged = listeners();

export function setFaces(mode: string) {
  FACES.mode = mode === 'ai' ? 'ai' : 'people';
  storeChoice('agentsLive.faces', FACES.mode);
  document.body.classList.toggle('faces-ai', FACES.mode === 'ai');
  facesChanged.tell();
}

/** The address of the picture to show, always on the page's own origin; empty for none. */
export function safeAvatar(agent: Agent | undefined, origin = location.origin): string {
  if (!agent || !AVATARS) return '';
  if (FACES.mode === 'ai') return aiAvatar(agent);
  const { avatar_url, avatar_updated_at } = agent.meta;
  const address = str(avatar_url) && URL.parse(str(avatar_url), origin);
  if (!address || address.origin !== origin || !/^https?:$/.test(address.protocol)) return '';
  if (str(avatar_updated_at)) address.searchParams.set('v', str(avatar_updated_at));
  return address.pathname + address.search;
}

/** What rows show of an agent. `whenDifferent` redraws a row when one of these values changes. */
export const looksOf = (agent: Agent | undefined) => agent && [sayName(agent), agent.name, safeAvatar(agent)];

/** A picture that covers the initials once it has loaded, and is removed if loading fails. */
export function picture(address: string, alt = ''): HTMLImageElement {
  const image = h('img', { alt, draggable: 'false', decoding: 'async', loading: 'lazy' });
  image.onload = () => image.classList.add('in');
  image.onerror = () => image.remove();
  image.src = address;
  return image;
}

export function avatarEl(agent: Agent | undefined): HTMLElement {
  const address = safeAvatar(agent);
  return h(
    'span.av',
    { 'aria-hidden': 'true' },
    h('span.av-in', { style: { background: tint(agent?.id ?? '') } }, agent ? initials(agent.name) : '?'),
    address && picture(address),
    h('span.av-ring'),
  );
}

/** The faces of the first five of these agents, those with a picture first. */
export const fewFaces = (ids: readonly string[]) =>
  ids
    .flatMap((id) => S.byId.get(id) ?? [])
    .sort((one, other) => Number(!safeAvatar(one)) - Number(!safeAvatar(other)))
    .slice(0, 5)
    .map(avatarEl);
