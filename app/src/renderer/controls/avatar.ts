import type { Agent } from '../../shared/records/basics.ts';
import { appInfo } from '../shared/app-info.ts';
import { el } from '../shared/element.ts';

const AVATAR_COLOR_COUNT = 6;

/** The agent's picture, else its initial on its colour. `extraClass` replaces the colour. */
export function makeAvatar(agent: Agent | null, extraClass = ''): HTMLElement {
  const avatar = el('span', `avatar ${extraClass || avatarClassFor(agent?.id)}`, initialOf(agent?.name));
  avatar.ariaHidden = 'true';
  const { avatar_url: path, avatar_updated_at: version } = agent?.metadata ?? {};
  // `path` must start with "/": appended to the origin, any other text could name another host
  if (path?.startsWith('/')) {
    showPicture(avatar, `${path}?v=${encodeURIComponent(version ?? '')}`).catch(reportError);
  }
  return avatar;
}

async function showPicture(avatar: HTMLElement, path: string) {
  const { platform_origin: origin } = await appInfo();
  const initial = avatar.textContent;
  const picture = el('img');
  picture.alt = '';
  picture.onerror = () => (avatar.textContent = initial);
  picture.src = origin + path;
  avatar.replaceChildren(picture);
}

/** The colour is derived from the id, so that an agent has the same colour everywhere. */
export function avatarClassFor(id = ''): string {
  const sum = Array.from(id).reduce((total, character) => (total + character.charCodeAt(0)) % 997, 0);
  return `a${sum % AVATAR_COLOR_COUNT}`;
}

export function initialOf(name: string | null | undefined): string {
  const [initial = '?'] = name?.trim() ?? '';
  return initial.toUpperCase();
}
