// Runs in every document before the page's own code, if the crawler can't see the page's requests from outside. The
// hook only records requests and answers; it never changes them.

export interface HookRecord {
  kind: string;
  method?: string;
  url?: string;
  status?: number;
  content_type?: string;
  request?: { body: string; header_names?: string[]; auth_scheme?: string };
  response?: object;
  ms?: number;
  page?: string;
  dropped?: number;
}

export interface HookedPage {
  __qve2SwitchingNet?: HookRecord[];
  __qve2SwitchingNetDropped?: number;
  __qve2SwitchingActivity?: { pending: Set<number>; version: number };
}

const KEPT_BY_REQUEST = ['server', 'x-powered-by', 'x-aspnet-version', 'cache-control', 'x-request-id'];
const KEPT = [
  ...[
    'server',
    'x-powered-by',
    'x-aspnet-version',
    'x-aspnetmvc-version',
    'cache-control',
    'x-frame-options',
  ],
  ...['content-security-policy', 'set-cookie', 'x-request-id', 'x-tenant-id', 'x-api-version'],
];

export function installNetHook() {
  const page = globalThis as unknown as HookedPage;
  if (page.__qve2SwitchingNet) return;
  const buffer: HookRecord[] = (page.__qve2SwitchingNet = []);
  const activity = (page.__qve2SwitchingActivity = { pending: new Set<number>(), version: 0 });

  const begin = () => {
    activity.pending.add(++activity.version);
    return activity.version;
  };
  const end = (id: number) => void (activity.pending.delete(id) && activity.version++);
  const write = (record: HookRecord) => {
    if (buffer.length < 400) buffer.push({ ...record, page: location.href });
    else page.__qve2SwitchingNetDropped = (page.__qve2SwitchingNetDropped ?? 0) + 1;
  };
  const quietly = (note: () => void) => {
    try {
      note();
    } catch {
      // if a request can't be recorded, the page must still be able to send it
    }
  };

  const absolute = (address: unknown) => {
    const text = String(address ?? '');
    return URL.canParse(text, location.href) ? new URL(text, location.href).href : text;
  };
  const bodyText = (body: unknown, most = 4000) => (typeof body === 'string' ? body.slice(0, most) : '');
  const schemeOf = (value: unknown) =>
    String(value ?? '')
      .trim()
      .split(/\s/)[0] ?? '';
  const kept = (names: string[], read: (name: string) => string | null) =>
    Object.fromEntries(
      names.flatMap((name) => [[name, read(name)?.slice(0, 120)]]).filter(([, value]) => value),
    );
  function sample(text: string, type: string) {
    if (/json/i.test(type) || /^\s*[[{]/.test(text)) {
      try {
        return { json: JSON.parse(text.slice(0, 200_000)) as unknown, text: '' };
      } catch {
        // the text isn't JSON after all
      }
    }
    return { json: null, text: text.slice(0, 2000) };
  }

  const ownFetch = globalThis.fetch;
  globalThis.fetch = function fetch(this: unknown, ...values: Parameters<typeof ownFetch>) {
    const [input, options = {}] = values;
    const started = performance.now();
    const id = begin();
    const asRequest = input instanceof Request ? input : undefined;
    const record: HookRecord = { kind: 'fetch' };
    quietly(() => {
      const headers = options.headers ? [...new Headers(options.headers)] : [];
      record.method = (options.method || asRequest?.method || 'GET').toUpperCase();
      record.url = absolute(asRequest?.url ?? input);
      record.request = {
        body: bodyText(options.body),
        header_names: headers.map(([name]) => name).slice(0, 20),
        auth_scheme: schemeOf(headers.find(([name]) => name.toLowerCase() === 'authorization')?.[1]),
      };
    });
    return ownFetch.apply(this, values).then(
      (answer) => {
        try {
          const type = answer.headers.get('content-type') ?? '';
          const headers = kept(KEPT, (name) => answer.headers.get(name));
          const ms = Math.round(performance.now() - started);
          const whole = { ...record, status: answer.status, content_type: type, ms };
          if (/json|text|xml/i.test(type) && !/text\/event-stream/i.test(type)) {
            const read = answer.clone().text();
            void read
              .then((text) => write({ ...whole, response: { ...sample(text, type), headers } }))
              .catch(() => {})
              .finally(() => end(id));
          } else {
            end(id);
            write({ ...whole, response: { headers } });
          }
        } catch {
          end(id);
        }
        return answer;
      },
      (failure: unknown) => {
        end(id);
        throw failure;
      },
    );
  } as typeof ownFetch;

  interface Note {
    method: string;
    url: unknown;
    started: number;
    names: string[];
    scheme: string;
  }
  const notes = new WeakMap<XMLHttpRequest, Note>();
  const { open, setRequestHeader, send } = XMLHttpRequest.prototype;
  XMLHttpRequest.prototype.open = function (this: XMLHttpRequest, ...values: unknown[]) {
    const [method, url] = values;
    quietly(() => {
      const verb = String(method || 'GET').toUpperCase();
      notes.set(this, { method: verb, url, started: performance.now(), names: [], scheme: '' });
    });
    return (open as (...all: unknown[]) => void).apply(this, values);
  };
  XMLHttpRequest.prototype.setRequestHeader = function (name, value) {
    quietly(() => {
      const note = notes.get(this);
      note?.names.push(name);
      if (note && name.toLowerCase() === 'authorization') note.scheme = schemeOf(value);
    });
    return setRequestHeader.call(this, name, value);
  };
  XMLHttpRequest.prototype.send = function (body) {
    const id = begin();
    const typeOf = () => this.getResponseHeader('content-type') ?? '';
    this.addEventListener('readystatechange', () =>
      quietly(() => this.readyState >= 2 && /text\/event-stream/i.test(typeOf()) && end(id)),
    );
    const ended = () => {
      end(id);
      quietly(() => {
        const note = notes.get(this);
        const text = /^(?:text)?$/.test(this.responseType) ? this.responseText : '';
        write({
          kind: 'xhr',
          method: note?.method ?? 'GET',
          url: absolute(note?.url),
          status: this.status,
          content_type: typeOf(),
          request: {
            body: bodyText(body),
            header_names: note?.names.slice(0, 20) ?? [],
            auth_scheme: note?.scheme ?? '',
          },
          response: {
            ...sample(text, typeOf()),
            headers: kept(KEPT_BY_REQUEST, (name) => this.getResponseHeader(name)),
          },
          ms: Math.round(performance.now() - (note?.started ?? 0)),
        });
      });
    };
    // listens only once, since the page may send the same request object again
    this.addEventListener('loadend', ended, { once: true });
    try {
      return send.call(this, body);
    } catch (failure) {
      end(id);
      throw failure;
    }
  };

  const beacon = navigator.sendBeacon?.bind(navigator);
  if (beacon)
    navigator.sendBeacon = (url, data) => {
      const request = { body: bodyText(data, 2000) };
      quietly(() =>
        write({
          kind: 'beacon',
          method: 'POST',
          url: absolute(url),
          status: 0,
          content_type: '',
          request,
          response: {},
        }),
      );
      return beacon(url, data);
    };
}
