// Runs in every document before the page's own code, if the capture may fill forms. While a form is being filled, holds
// back requests that the crawler couldn't refuse from outside; at other times only those with the marker of a test
// value.
import { MARKER } from '../fill-marker.ts';

interface HeldRecord {
  what: string;
  detail: string;
  at: number;
}

export interface FillGuard {
  active: boolean;
  blocked: HeldRecord[];
  armed_at: number;
  /** Whether the page has a service worker, which may send requests that the crawler can't see. */
  sw: boolean;
  ws_seen?: string;
}

const MOST_HELD = 200;

const page = globalThis as unknown as { __qve2SwFill?: FillGuard };
export const installedGuard = () => page.__qve2SwFill;

const written = (value: unknown) => {
  if (value === undefined || value === null) return '';
  return String(value as string);
};

function carriesMarker(value: unknown): boolean {
  const holds = (text: unknown) => written(text).toUpperCase().includes(MARKER);
  try {
    return value instanceof FormData ? [...value].flat().some(holds) : holds(value);
  } catch {
    return false;
  }
}

function fieldsOf(form: HTMLFormElement): string {
  try {
    const pairs = [...new FormData(form)].map(([name, value]) => [name, written(value)]);
    return new URLSearchParams(pairs).toString();
  } catch {
    return '';
  }
}

export function installFillGuard() {
  if (page.__qve2SwFill) return;
  const guard: FillGuard = { active: false, blocked: [], armed_at: Date.now(), sw: false };
  Object.defineProperty(globalThis, '__qve2SwFill', { value: guard, configurable: true });
  const hold = (what: string, ...parts: unknown[]) => {
    if (guard.blocked.length >= MOST_HELD) return;
    const detail = parts.map(written).join(' ').slice(0, 600);
    guard.blocked.push({ what, detail, at: Date.now() });
  };
  const bodyOf = (value: unknown) => written(value).slice(0, 300);

  /** Replaces a function of the browser, unless the page has made it unchangeable. */
  function replace<Owner extends object, Name extends keyof Owner>(
    owner: Owner,
    name: Name,
    make: (own: Owner[Name]) => Owner[Name],
  ) {
    try {
      const own = owner[name];
      if (own) owner[name] = make(own);
    } catch {
      // the function stays as it is, but the crawler still checks the requests that it sends
    }
  }

  replace(HTMLFormElement.prototype, 'submit', (submit) => {
    return function (this: HTMLFormElement) {
      if (!guard.active) return submit.call(this);
      const method = this.getAttribute('method') || 'get';
      hold('form.submit', method, this.getAttribute('action') || location.href, fieldsOf(this));
    };
  });
  replace(Navigator.prototype, 'sendBeacon', (sendBeacon) => {
    return function (this: Navigator, url: string | URL, data?: BodyInit | null) {
      if (!guard.active && !carriesMarker(data) && !carriesMarker(url))
        return sendBeacon.call(this, url, data);
      hold('sendBeacon', url, bodyOf(data));
      return true;
    };
  });
  replace(WebSocket.prototype, 'send', (send) => {
    return function (this: WebSocket, data: Parameters<WebSocket['send']>[0]) {
      if (!guard.active && !carriesMarker(data)) return send.call(this, data);
      hold('websocket.send', bodyOf(data));
    };
  });
  replace(globalThis as { fetch: typeof fetch }, 'fetch', (own) => {
    return function (this: unknown, ...given: Parameters<typeof fetch>) {
      const [input, options] = given;
      if (guard.active || carriesMarker(options?.body)) {
        const address = input instanceof Request ? input.url : input;
        hold('fetch', options?.method || 'GET', address, bodyOf(options?.body));
      }
      return own.apply(this as typeof globalThis, given);
    };
  });

  const opened = new WeakMap<XMLHttpRequest, [method: string, url: string | URL]>();
  replace(
    XMLHttpRequest.prototype as { open: (...given: [string, string | URL]) => void },
    'open',
    (open) => {
      return function (this: XMLHttpRequest, ...given) {
        opened.set(this, [given[0], given[1]]);
        return open.apply(this, given);
      };
    },
  );
  replace(XMLHttpRequest.prototype, 'send', (send) => {
    return function (this: XMLHttpRequest, body) {
      if (guard.active || carriesMarker(body)) hold('xhr', ...(opened.get(this) ?? []), bodyOf(body));
      return send.call(this, body);
    };
  });

  replace(globalThis as { WebSocket: typeof WebSocket }, 'WebSocket', (Own) => {
    const Watched = function (url: string | URL, ...protocols: [string | string[]]) {
      guard.ws_seen = written(url).slice(0, 200);
      return new Own(url, ...protocols);
    } as unknown as typeof WebSocket;
    const { CONNECTING, OPEN, CLOSING, CLOSED } = Own;
    return Object.assign(Watched, { prototype: Own.prototype, CONNECTING, OPEN, CLOSING, CLOSED });
  });
  try {
    guard.sw = Boolean(navigator.serviceWorker?.controller);
  } catch {
    // if service workers can't be accessed, the page has none
  }
}
