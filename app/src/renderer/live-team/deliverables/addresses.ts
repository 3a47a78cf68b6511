// Tells where a file is: behind the owner's sign-in, in the platform's public uploads, or on another site, from which
// this page never reads files.
import { mediaKind as kindOfPath } from '../../shared/chat-markdown/media-address.ts';
import { PLATFORM_HOSTS } from '../page/settings.ts';
import { str } from '../page/text.ts';

/** The file extension in lower case; empty if there is none. */
export const extOf = (address: string) =>
  /\.([a-z\d]{1,6})$/i.exec(address.split(/[?#]/)[0]!)?.[1]!.toLowerCase() ?? '';

/** The kind of a media file, judged by its extension. */
export const mediaKind = (address: string) => kindOfPath(address.split(/[?#]/)[0]!) || undefined;

/** Path and query of `href` if it is on the platform and its path matches `form`; else empty. */
function onPlatform(href: unknown, form: RegExp): string {
  const { origin } = location;
  const address = URL.parse(str(href), origin);
  const isOurs = address && (address.origin === origin || PLATFORM_HOSTS.includes(address.hostname));
  return isOurs && form.test(address.pathname) ? address.pathname + address.search : '';
}

/** The path of a private file; empty for any other address. */
export const ownPath = (href: unknown) =>
  onPlatform(href, /^\/api\/(agents\/files|agent-media)\/[^/]+\/[^/?#]+/);
/** The path of a public upload, which elements may load directly; empty for any other address. */
export const platformRel = (href: unknown) => onPlatform(href, /^\/api\/uploads\//);

/** Whether a file is a web page written by an agent. It only opens in a window of its own, isolated by the platform. */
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
    // the encoded name is malformed, so the plain file name is used
  }
  const [, quoted, bare] = /filename\s*=\s*(?:"([^"]*)"|([^;]+))/i.exec(disposition) ?? [];
  return str(quoted ?? bare);
}

/** The name under which a private file is saved: `name` if there is one, else the name that the platform sends. */
export function fileNameFrom(disposition: string, name: string, path: string): string {
  const sent = tidy(sentName(disposition).replace(/^agent_code_[\da-f]{32}_/i, ''));
  const chosen = tidy(name) || (/^[\da-f]{24,}(\.\w+)?$/i.test(sent) ? '' : sent) || 'file';
  const ending = extOf(path);
  return !ending || chosen.toLowerCase().endsWith(`.${ending}`) ? chosen : `${chosen}.${ending}`;
}
