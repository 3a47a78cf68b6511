// Tells which addresses in agents' texts are results of their work, and which belong to the platform's own site.

interface Site {
  /** The platform's public origin. */
  origin: string;
  /** A second domain of the same site, if it has one. */
  second?: string;
}

type AddressKind = 'image' | 'video' | 'page';

/** Something an agent made. */
export interface Made {
  url: string;
  kind: AddressKind;
  /** A file name with its ending, or empty. */
  title: string;
}

const ADDRESS = /(?:https?:\/\/|\/api\/uploads\/)[^\s"'<>)\]}\\]+/g;

const ending = (endings: string) => new RegExp(`[.](${endings})([?#]|$)`, 'i');
const PICTURE = ending('png|jpe?g|webp|gif|svg');
const FILM = ending('mp4|webm|mov');
const SOUND = ending('mp3|wav|m4a|ogg|aac');
const FROM_CODE = ending('png|jpe?g|webp|svg|gif|mp4|webm|pdf|pptx|docx|xlsx');
const WORKING_FILE = ending('py|js|json|txt|log|md|csv|sh');
const ANY_ENDING = /[.][a-z\d]{2,5}([?#]|$)/i;

const INTERFACES = /\/api\/(?:agents(?!\/files\/)|auth|admin|billing|desktop)(?!\w)|\/runs\//i;
const NOBODYS =
  /googleapis[.]com|gstatic[.]com|w3[.]org|schema[.]org|example[.](?:com|org|net)|localhost|127[.]0[.]0[.]1/i;
const STORED = /\/(?:uploads|agents\/files|agent-media)\//;
const PUBLIC_PAGE = /^\/(?:docs|help|pricing|login|signup)(?![\w-])/;
const CUT_SHORT = /\/api(?:\/[a-z-]+)?\/?$/i;
const EDITOR = /(\/apps\/[^/?#]+)\/editor[^?#]*/;
const EDITOR_OR_PREVIEW = /\/apps\/[^/?#]+\/(editor|preview)/;

export const kindOfAddress = (url: string): AddressKind =>
  PICTURE.test(url) ? 'image' : FILM.test(url) ? 'video' : 'page';

export const isSound = ({ title, url }: { title: string; url: string }) =>
  SOUND.test(title) || SOUND.test(url);
export const isAppBuilder = (url: string) => EDITOR_OR_PREVIEW.test(url);
export const isAppEditor = (url: string) => EDITOR.test(url);

/** Whether a tool made up this name, for a drawing or a screenshot. */
export const isMachineName = (title: string) => /^([\da-f]{16,}|genimg_)/i.test(title);

const bareHost = (host: string) => host.replace(/^www[.]/, '');

const urlOf = (address: string) => {
  try {
    return new URL(address);
  } catch {
    return undefined;
  }
};

export function siteAddresses({ origin, second = '' }: Site) {
  const own = new URL(origin);
  const domains = [bareHost(own.hostname), second].filter(Boolean);
  const isOwnOrigin = (url: URL) =>
    url.protocol === own.protocol && bareHost(url.host) === bareHost(own.host);

  /** The full address. For an app's editor, this is the address of the app's preview. */
  const absolute = (address: string) => {
    const full = address.startsWith('/') ? own.origin + address : address;
    return full.replace(EDITOR, '$1/preview');
  };

  /** The path of a platform file, which is loaded with the owner's session. Any other address stays as it is. */
  function path(address: string) {
    const url = urlOf(address);
    return url && isOwnOrigin(url) && url.pathname.startsWith('/api/') ? url.pathname + url.search : address;
  }

  function isOurs(address: string) {
    const host = urlOf(absolute(address))?.hostname ?? '';
    return domains.some((domain) => host === domain || host.endsWith(`.${domain}`));
  }

  function isPublicPage(address: string) {
    const url = urlOf(absolute(address));
    return url && isOwnOrigin(url) && (url.pathname === '/' || PUBLIC_PAGE.test(url.pathname));
  }

  /** Whether an address is a result. API addresses, working files and public pages of the platform's site aren't. */
  function isResult(address: string): boolean {
    if (INTERFACES.test(address) || NOBODYS.test(address) || isPublicPage(address)) return false;
    if (address.includes('agent_code_') ? !FROM_CODE.test(address) : WORKING_FILE.test(address)) return false;
    return !STORED.test(address) || ANY_ENDING.test(address);
  }

  /** The results that a text names and that aren't in `known`. */
  function resultsIn(text: string, known: readonly { url: string }[]): Made[] {
    const found = new Map<string, Made>();
    for (const [match] of text.matchAll(ADDRESS)) {
      const url = match.replace(/[.,;:!?]+$/, '');
      const isWhole = url.startsWith('/') || isWholeAddress(url);
      if (!isWhole || !isResult(url) || known.some((one) => one.url === url)) continue;
      found.set(url, { url, kind: kindOfAddress(url), title: '' });
    }
    return [...found.values()];
  }

  return {
    absolute,
    path,
    isOurs,
    isResult,
    resultsIn,
    origin: own.origin,
    alsoAt: (domain: string) => void (domain && domains.push(domain)),
  };
}

export type SiteAddresses = ReturnType<typeof siteAddresses>;

/** Whether the address is complete: the text of an event may be cut off in the middle of an address. */
const isWholeAddress = (url: string) =>
  /^https?:\/\/[^/?#]+[.][a-z]{2,}(:\d+)?([/?]|$)/i.test(url) && !CUT_SHORT.test(url);
