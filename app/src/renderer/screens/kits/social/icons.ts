// Line icons that only the social screens need, and that are loaded with the first of these screens.
import bookmark from 'lucide-static/icons/bookmark.svg';
import calendar from 'lucide-static/icons/calendar.svg';
import heart from 'lucide-static/icons/heart.svg';
import lightbulb from 'lucide-static/icons/lightbulb.svg';
import music from 'lucide-static/icons/music.svg';
import thumbsUp from 'lucide-static/icons/thumbs-up.svg';
import upload from 'lucide-static/icons/upload.svg';
import { drawnIcon, iconEl } from '../../../look/icons.ts';
import { isKeyOf } from '../../host/index.ts';

const own = { bookmark, calendar, heart, lightbulb, music, thumbsUp, upload };

/** One of the icons above, or any icon of the window. */
export const icon = (name: string, size = 16): HTMLElement =>
  isKeyOf(own, name) ? drawnIcon(own[name], size) : iconEl(name, size);

/** The window's chevron always points right; this one points to the start of the line. */
export function backChevron(size = 16) {
  const made = iconEl('chevron', size);
  made.classList.add('to-start');
  return made;
}

export function forwardChevron(size = 16) {
  const made = iconEl('chevron', size);
  made.classList.add('to-end');
  return made;
}
