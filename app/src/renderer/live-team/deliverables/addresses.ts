// Where a file lies: behind the owner's sign-in, on the platform's public uploads, or somewhere else, where the page never
// reads anything.
import { PLATFORM_HOSTS } from '../page/settings.ts';
import { str } from '../page/text.ts';

const IMAGES = ['png', 'jpg', 'jpeg', 'webp', 'gif', 'avif'];
const VIDEOS = ['mp4', 'webm', 'mov', 'm4v'];
const SOUNDS = ['mp3', 'wav', 'm4a', 'ogg', 'aac'];

/** Lower case; empty when there is none. */
export const extOf = (address: string) =>
  /\.([a-z\d]{1,6})$/i.exec(address.split(/[?#]/)[0]!)?.[1]!.toLowerCase() ?? '';

export type MediaKind = 'image' | 'video' | 'audio';

/** By its ending. */
export function mediaKind(address: string): MediaKind | undefined {
  const ending = extOf(address);
  if (IMAGES.includes(ending)) return 'image';
  if (VIDEOS.includes(ending)) return 'video';
  return SOUNDS.includes(ending) ? 'audio' : undefined;
}

/** Path and query of an address on the platform whose path has this form. */
function onPlatform(href: unknown, form: RegExp): string {
  const { origin } = location;
  const address = URL.parse(str(href), origin);
  const isOurs = address && (address.origin === origin || PLATFORM_HOSTS.includes(address.hostname));
  return isOurs && form.test(address.pathname) ? address.pathname + address.search : '';
}

/** Of a private file; empty for any other. */
export const ownPath = (href: unknown) =>
  onPlatform(href, /^\/api\/(agents\/files|agent-media)\/[^/]+\/[^/?#]+/);
/** Of a file that the page's elements may load by its address. */
export const platformRel = (href: unknown) => onPlatform(href, /^\/api\/uploads\//);

/** A page that an agent wrote. It only ever opens apart from this one, where the platform keeps it to itself. */
export const isPage = (path: string) =>
  new URLSearchParams(path.split('?')[1]).get('preview') === '1' || ['html', 'htm'].includes(extOf(path));

export const lastSegment = (path: string) => path.slice(path.lastIndexOf('/') + 1);

const tidy = (name: string) =>
  name
    .replace(/[\\/:*?"<>|]+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 120);

function sentName(disposition: string): string {
  const [, coded] = /filename\*\s*=\s*([^;]+)/i.exec(disposition) ?? [];
  try {
    if (coded)
      return decodeURIComponent(
        coded
          .trim()
          .replace(/^UTF-8''/i, '')
          .replace(/^"|"$/g, ''),
      );
  } catch {
    // the plain one serves
  }
  const [, quoted, bare] = /filename\s*=\s*(?:"([^"]*)"|([^;]+))/i.exec(disposition) ?? [];
  return str(quoted ?? bare);
}

/** What a private file is called when it is saved: as the owner knows it, else as the platform sends it. */
export function fileNameFrom(disposition: string, name: string, path: string): string {
  const sent = tidy(sentName(disposition).replace(/^agent_code_[\da-f]{32}_/i, ''));
  const chosen = tidy(name) || (/^[\da-f]{24,}(\.\w+)?$/i.test(sent) ? '' : sent) || 'file';
  const ending = extOf(path);
  return !ending || chosen.toLowerCase().endsWith(`.${ending}`) ? chosen : `${chosen}.${ending}`;
}
