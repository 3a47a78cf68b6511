// The icons of the live team. The status icons are drawn here on a 16 px grid; all others come from an icon package.
import arrowDownToLine from 'lucide-static/icons/arrow-down-to-line.svg';
import arrowRight from 'lucide-static/icons/arrow-right.svg';
import banknote from 'lucide-static/icons/banknote.svg';
import calendar from 'lucide-static/icons/calendar.svg';
import chartColumn from 'lucide-static/icons/chart-column.svg';
import chevronDown from 'lucide-static/icons/chevron-down.svg';
import chevronLeft from 'lucide-static/icons/chevron-left.svg';
import chevronRight from 'lucide-static/icons/chevron-right.svg';
import chevronUp from 'lucide-static/icons/chevron-up.svg';
import externalLink from 'lucide-static/icons/external-link.svg';
import fileText from 'lucide-static/icons/file-text.svg';
import globe from 'lucide-static/icons/globe.svg';
import image from 'lucide-static/icons/image.svg';
import inbox from 'lucide-static/icons/inbox.svg';
import link from 'lucide-static/icons/link.svg';
import list from 'lucide-static/icons/list.svg';
import mail from 'lucide-static/icons/mail.svg';
import maximize from 'lucide-static/icons/maximize.svg';
import megaphone from 'lucide-static/icons/megaphone.svg';
import messageCircle from 'lucide-static/icons/message-circle.svg';
import mic from 'lucide-static/icons/mic.svg';
import minus from 'lucide-static/icons/minus.svg';
import moon from 'lucide-static/icons/moon.svg';
import music from 'lucide-static/icons/music.svg';
import network from 'lucide-static/icons/network.svg';
import orbit from 'lucide-static/icons/orbit.svg';
import paperclip from 'lucide-static/icons/paperclip.svg';
import penLine from 'lucide-static/icons/pen-line.svg';
import phone from 'lucide-static/icons/phone.svg';
import play from 'lucide-static/icons/play.svg';
import plus from 'lucide-static/icons/plus.svg';
import rotateCcw from 'lucide-static/icons/rotate-ccw.svg';
import search from 'lucide-static/icons/search.svg';
import send from 'lucide-static/icons/send-horizontal.svg';
import settings from 'lucide-static/icons/settings.svg';
import sparkle from 'lucide-static/icons/sparkle.svg';
import square from 'lucide-static/icons/square.svg';
import sun from 'lucide-static/icons/sun.svg';
import user from 'lucide-static/icons/user.svg';
import users from 'lucide-static/icons/users.svg';
import x from 'lucide-static/icons/x.svg';

const line = 'fill="none" stroke="currentColor" stroke-linecap="round" stroke-linejoin="round"';
const ring = `<circle cx="8" cy="8" r="6" ${line} stroke-width="1.5"/>`;
const dot = (cx: number, cy: number, r: number) =>
  `<circle cx="${cx}" cy="${cy}" r="${r}" fill="currentColor"/>`;
const stroke = (path: string, width: number, color = 'currentColor') =>
  `<path d="${path}" fill="none" stroke="${color}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"/>`;
const bar = (at: number, width: number, high: number, top: number, radius: number) =>
  `<rect x="${at}" y="${top}" width="${width}" height="${high}" rx="${radius}" fill="currentColor"/>`;

const statuses = {
  working: bar(2.4, 2.7, 8, 5, 1.1) + bar(6.65, 2.7, 10, 3, 1.1) + bar(10.9, 2.7, 6.8, 6.2, 1.1),
  waiting: dot(3.4, 8, 1.6) + dot(8, 8, 1.6) + dot(12.6, 8, 1.6),
  attention: stroke('M8 2.3 14.2 13.2H1.8Z', 1.5) + stroke('M8 6.3V9.5', 1.6) + dot(8, 11.3, 0.95),
  approval: ring + stroke('M8 4.8V8.5', 1.6) + dot(8, 11, 0.95),
  input: ring + stroke('M6.2 6.4a1.8 1.8 0 1 1 2.7 1.55c-.6.35-.9.7-.9 1.4', 1.4) + dot(8, 11.3, 0.85),
  error: ring + stroke('m5.8 5.8 4.4 4.4m0-4.4-4.4 4.4', 1.5),
  failed: dot(8, 8, 6.6) + stroke('m5.9 5.9 4.2 4.2m0-4.2-4.2 4.2', 1.7, 'var(--on-failed)'),
  blocked: ring + stroke('M5 8h6', 1.7),
  ongoing: `<circle cx="8" cy="8" r="5.6" ${line} stroke-width="1.6" stroke-dasharray="23 12.2" transform="rotate(-90 8 8)"/>`,
  idle: `<circle cx="8" cy="8" r="4.6" ${line} stroke-width="1.5"/>`,
  off: bar(4.4, 2.5, 8.4, 3.8, 1) + bar(9.1, 2.5, 8.4, 3.8, 1),
  queued: ring + stroke('M8 5v3.3l2.2 1.4', 1.5),
  done: dot(8, 8, 6.6) + stroke('m5.1 8.2 2 1.9 3.8-4', 1.8, 'var(--on-done)'),
};

const others = {
  person: user,
  spark: sparkle,
  org: network,
  chevD: chevronDown,
  chevU: chevronUp,
  arrowL: chevronLeft,
  arrowR: chevronRight,
  search,
  plus,
  minus,
  fit: maximize,
  send,
  close: x,
  doc: fileText,
  replay: rotateCcw,
  next: arrowRight,
  sun,
  moon,
  down: arrowDownToLine,
  clip: paperclip,
  image,
  globe,
  play,
  link,
  inbox,
  mic,
  phone,
  gear: settings,
  people: users,
  chat: messageCircle,
  ext: externalLink,
  audio: music,
  pen: penLine,
  mail,
  call: phone,
  cal: calendar,
  chart: chartColumn,
  mega: megaphone,
  money: banknote,
  list,
  orbit,
  stop: square,
};

/** Parsed icons: copying one is much cheaper than parsing it again. */
const drawn = new Map<string, SVGElement>();

export const hasIcon = (name: string) => Object.hasOwn(others, name);

/** The icon with this name; an unknown name gives the icon for "idle". */
export function ico(name: string): SVGElement {
  const known = drawn.get(name) ?? draw(name);
  drawn.set(name, known);
  return known.cloneNode(true) as SVGElement;
}

function draw(name: string): SVGElement {
  const holder = document.createElement('template');
  if (Object.hasOwn(others, name)) holder.innerHTML = others[name as keyof typeof others];
  else {
    const known = (Object.hasOwn(statuses, name) ? name : 'idle') as keyof typeof statuses;
    holder.innerHTML = `<svg viewBox="0 0 16 16">${statuses[known]}</svg>`;
  }
  const icon = holder.content.querySelector('svg')!;
  for (const left of ['class', 'width', 'height', 'xmlns']) icon.removeAttribute(left);
  icon.classList.add('ic', `ic-${name}`);
  icon.setAttribute('aria-hidden', 'true');
  icon.setAttribute('focusable', 'false');
  return icon;
}
