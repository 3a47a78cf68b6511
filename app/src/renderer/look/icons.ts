// The app's line icons by name. Most come from an icon package, the others are drawn here.
import archive from 'lucide-static/icons/archive.svg';
import arrowDownLeft from 'lucide-static/icons/arrow-down-left.svg';
import arrowUpRight from 'lucide-static/icons/arrow-up-right.svg';
import bell from 'lucide-static/icons/bell.svg';
import camera from 'lucide-static/icons/camera.svg';
import chartColumn from 'lucide-static/icons/chart-column.svg';
import check from 'lucide-static/icons/check.svg';
import chevronRight from 'lucide-static/icons/chevron-right.svg';
import clock from 'lucide-static/icons/clock.svg';
import copy from 'lucide-static/icons/copy.svg';
import creditCard from 'lucide-static/icons/credit-card.svg';
import ellipsis from 'lucide-static/icons/ellipsis.svg';
import externalLink from 'lucide-static/icons/external-link.svg';
import file from 'lucide-static/icons/file.svg';
import folder from 'lucide-static/icons/folder.svg';
import forward from 'lucide-static/icons/forward.svg';
import globe from 'lucide-static/icons/globe.svg';
import image from 'lucide-static/icons/image.svg';
import inbox from 'lucide-static/icons/inbox.svg';
import layers from 'lucide-static/icons/layers.svg';
import layoutGrid from 'lucide-static/icons/layout-grid.svg';
import link from 'lucide-static/icons/link.svg';
import list from 'lucide-static/icons/list.svg';
import lock from 'lucide-static/icons/lock.svg';
import mail from 'lucide-static/icons/mail.svg';
import messageSquare from 'lucide-static/icons/message-square.svg';
import micOff from 'lucide-static/icons/mic-off.svg';
import mic from 'lucide-static/icons/mic.svg';
import monitor from 'lucide-static/icons/monitor.svg';
import moon from 'lucide-static/icons/moon.svg';
import network from 'lucide-static/icons/network.svg';
import palette from 'lucide-static/icons/palette.svg';
import paperclip from 'lucide-static/icons/paperclip.svg';
import pause from 'lucide-static/icons/pause.svg';
import pencil from 'lucide-static/icons/pencil.svg';
import phone from 'lucide-static/icons/phone.svg';
import play from 'lucide-static/icons/play.svg';
import plug from 'lucide-static/icons/plug.svg';
import plus from 'lucide-static/icons/plus.svg';
import power from 'lucide-static/icons/power.svg';
import reply from 'lucide-static/icons/reply.svg';
import rotateCcw from 'lucide-static/icons/rotate-ccw.svg';
import rotateCw from 'lucide-static/icons/rotate-cw.svg';
import search from 'lucide-static/icons/search.svg';
import send from 'lucide-static/icons/send-horizontal.svg';
import settings from 'lucide-static/icons/settings.svg';
import share from 'lucide-static/icons/share-2.svg';
import shieldCheck from 'lucide-static/icons/shield-check.svg';
import sparkle from 'lucide-static/icons/sparkle.svg';
import star from 'lucide-static/icons/star.svg';
import sun from 'lucide-static/icons/sun.svg';
import target from 'lucide-static/icons/target.svg';
import flag from 'lucide-static/icons/flag.svg';
import maximize from 'lucide-static/icons/maximize.svg';
import minus from 'lucide-static/icons/minus.svg';
import redo from 'lucide-static/icons/redo-2.svg';
import split from 'lucide-static/icons/split.svg';
import tag from 'lucide-static/icons/tag.svg';
import undo from 'lucide-static/icons/undo-2.svg';
import userCheck from 'lucide-static/icons/user-check.svg';
import trash2 from 'lucide-static/icons/trash-2.svg';
import triangleAlert from 'lucide-static/icons/triangle-alert.svg';
import user from 'lucide-static/icons/user.svg';
import users from 'lucide-static/icons/users.svg';
import video from 'lucide-static/icons/video.svg';
import volumeOff from 'lucide-static/icons/volume-x.svg';
import volume from 'lucide-static/icons/volume-2.svg';
import x from 'lucide-static/icons/x.svg';
import zap from 'lucide-static/icons/zap.svg';

/** The content of each SVG, in a box of 24 by 24 units. */
const drawings = {
  branch:
    '<circle cx="6" cy="5.5" r="2.5"/><circle cx="6" cy="18.5" r="2.5"/><circle cx="18" cy="8" r="2.5"/><path d="M6 8v8M18 10.5c0 4-4.5 6-9.6 7.2"/>',
  rewind: inner(rotateCcw),
  edit: inner(pencil),
  card: inner(creditCard),
  gauge:
    '<path d="M3.3 18a10 10 0 1 1 17.4 0"/><circle cx="12" cy="13" r="1.8"/><path d="m13.3 11.7 3.9-3.9"/>',
  palette: inner(palette),
  external: inner(externalLink),
  layers: inner(layers),
  panel: '<rect x="3" y="3" width="18" height="18" rx="2"/><path d="M14 3v18M17 8h1M17 12h1"/>',
  list: inner(list),
  more: inner(ellipsis),
  bell: inner(bell),
  clock: inner(clock),
  chart: inner(chartColumn),
  mail: inner(mail),
  grid: inner(layoutGrid),
  plug: inner(plug),
  lock: inner(lock),
  gear: inner(settings),
  message: inner(messageSquare),
  person: inner(user),
  team: inner(users),
  camera: inner(camera),
  mic: inner(mic),
  micOff: inner(micOff),
  plus: inner(plus),
  phone: inner(phone),
  send: inner(send),
  search: inner(search),
  check: inner(check),
  close: inner(x),
  play: inner(play),
  pause: inner(pause),
  power: inner(power),
  shield: inner(shieldCheck),
  warning: inner(triangleAlert),
  sparkle: `${inner(sparkle)}<path d="M19.2 2a.8.8 0 0 1 1.6 0v1.7h1.7a.8.8 0 0 1 0 1.6h-1.7V7a.8.8 0 0 1-1.6 0V5.3h-1.7a.8.8 0 0 1 0-1.6h1.7z"/>`,
  image: inner(image),
  folder: inner(folder),
  file: inner(file),
  arrowOut: inner(arrowUpRight),
  arrowIn: inner(arrowDownLeft),
  trash: inner(trash2),
  copy: inner(copy),
  globe: inner(globe),
  link: inner(link),
  stop: '<rect x="5" y="5" width="14" height="14" rx="2"/>',
  chevron: inner(chevronRight),
  hierarchy: inner(network),
  bolt: inner(zap),
  refresh: inner(rotateCw),
  target: inner(target),
  steps: '<path d="M3 20h7v-7h7V4M13 8l4-4 4 4"/>',
  display: inner(monitor),
  inbox: inner(inbox),
  flag: inner(flag),
  fit: inner(maximize),
  minus: inner(minus),
  undo: inner(undo),
  redo: inner(redo),
  split: inner(split),
  tag: inner(tag),
  follower: inner(userCheck),
  dot: '<circle cx="12" cy="12" r="4.5"/>',
  archive: inner(archive),
  reply: inner(reply),
  forward: inner(forward),
  clip: inner(paperclip),
  share: inner(share),
  star: inner(star),
  video: inner(video),
  sound: inner(volume),
  soundOff: inner(volumeOff),
  sun: inner(sun),
  moon: inner(moon),
};
export type IconName = keyof typeof drawings;

const filled: ReadonlySet<string> = new Set<IconName>(['play', 'send', 'sparkle', 'stop', 'pause']);

/** The icon's SVG as text, safe to insert into the page. An unknown name gives the chevron. */
export function iconSvg(name: string, size = 18): string {
  const known = (Object.hasOwn(drawings, name) ? name : 'chevron') as IconName;
  return framed(drawings[known], size, filled.has(known));
}

function framed(drawing: string, size: number, isFilled = false) {
  const style = isFilled
    ? 'fill="currentColor" stroke="currentColor" stroke-width="0"'
    : 'fill="none" stroke="currentColor" stroke-width="1.6"';
  return (
    `<svg viewBox="0 0 24 24" width="${size}" height="${size}" ${style} stroke-linecap="round" ` +
    `stroke-linejoin="round" aria-hidden="true" focusable="false">${drawing}</svg>`
  );
}

/** Icons that are mirrored in right-to-left languages. */
const pointing = new Set(['send', 'panel']);

/** Icons drawn so far. Long lists use the same icon in every row, and copying one is much cheaper than parsing it. */
const drawnIcons = new Map<string, HTMLElement>();

export function iconEl(name: string, size = 18): HTMLElement {
  let icon = drawnIcons.get(`${name} ${size}`);
  if (!icon) {
    icon = document.createElement('span');
    icon.className = pointing.has(name) ? 'icon mirrored' : 'icon';
    icon.innerHTML = iconSvg(name, size);
    drawnIcons.set(`${name} ${size}`, icon);
  }
  return icon.cloneNode(true) as HTMLElement;
}

/** Draws an icon that only one screen needs. The screen imports the icon's SVG from the icon package. */
export function drawnIcon(svg: string, size = 18): HTMLElement {
  const icon = document.createElement('span');
  icon.className = 'icon';
  icon.innerHTML = framed(inner(svg), size);
  return icon;
}

/** Fills the elements marked `data-icon`, at the size of `data-icon-size`. */
function paintIcons() {
  for (const place of document.querySelectorAll<HTMLElement>('[data-icon]')) {
    const icon = iconEl(place.dataset.icon ?? '', Number(place.dataset.iconSize) || undefined);
    place.replaceChildren(...icon.childNodes);
    place.classList.add('icon');
  }
}

/** Draws the icons now and after a change of language, which may add new elements. */
export function startIcons() {
  paintIcons();
  window.addEventListener('desktop-language-change', paintIcons);
}

function inner(svg: string) {
  return svg.slice(svg.indexOf('>', svg.indexOf('<svg')) + 1, svg.lastIndexOf('</svg>')).trim();
}
