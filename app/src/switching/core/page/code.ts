// Finds the captured application's libraries, scripts, stored state and event handlers.
import { isSecretName } from '../secret-names.ts';
import { deepQ } from './shared/deep.ts';

type Owner = Record<string, unknown>;

/** Reads a global value by its path, such as "jQuery.fn.jquery". Undefined if a part is missing or throws. */
function read(path: string): unknown {
  try {
    return path.split('.').reduce<unknown>((owner, name) => (owner as Owner | undefined)?.[name], globalThis);
  } catch {
    return undefined;
  }
}

/** The global values that may have a library's version. If only the value `mark` exists, the version is `asMarked`. */
const LIBRARIES: [name: string, versions: string[], mark?: string, asMarked?: string][] = [
  ['jquery', ['jQuery.fn.jquery']],
  ['jquery_ui', ['jQuery.ui.version']],
  ['react', ['React.version'], '__REACT_DEVTOOLS_GLOBAL_HOOK__'],
  ['vue', ['Vue.version'], '__VUE__', '3'],
  ['angular', ['ng.version.full']],
  ['angularjs', ['angular.version.full']],
  ['ember', ['Ember.VERSION']],
  ['backbone', ['Backbone.VERSION']],
  ['knockout', ['ko.version']],
  ['extjs', ['Ext.versions.core.version'], 'Ext.version'],
  ['kendo', ['kendo.version']],
  ['devextreme', ['DevExpress.VERSION']],
  [
    'bootstrap',
    [
      'bootstrap.Tooltip.VERSION',
      'jQuery.fn.tooltip.Constructor.VERSION',
      'jQuery.fn.modal.Constructor.VERSION',
    ],
  ],
  ['telerik', [], 'Telerik.Web.UI'],
  ['aspnet_ajax', [], 'Sys.WebForms.PageRequestManager'],
  ['signalr', [], 'signalR'],
  ['moment', ['moment.version']],
  ['lodash', ['_.VERSION']],
  ['chartjs', ['Chart.version']],
  ['highcharts', ['Highcharts.version']],
  ['google_maps', ['google.maps.version']],
];

const PRESENT = 'present';

function versionOf(paths: string[]): string {
  for (const path of paths) {
    const value = read(path);
    if (value === undefined || value === null || value === '') continue;
    return typeof value === 'object' ? PRESENT : String(value as string | number).slice(0, 40);
  }
  return '';
}

/** Whether React has drawn the page. React leaves marks on elements, even if the library isn't a global value. */
function drawnByReact(): boolean {
  try {
    const drawn = document.querySelector('#root *, #app *, [data-reactroot] *');
    return drawn !== null && Object.getOwnPropertyNames(drawn).some((name) => name.startsWith('__react'));
  } catch {
    return false;
  }
}

export function swFrameworkProbe(): Record<string, string> {
  const found: Record<string, string> = {};
  for (const [name, versions, mark, asMarked = PRESENT] of LIBRARIES) {
    const version = versionOf(versions) || (mark && read(mark) ? asMarked : '');
    if (version) found[name] = version;
  }
  if (!found['react'] && drawnByReact()) found['react'] = PRESENT;
  return found;
}

const KNOWN_SCRIPTS = [
  ...['jquery', 'react', 'vue', 'angular', 'bootstrap', 'lodash', 'moment', 'kendo', 'devextreme', 'telerik'],
  ...['extjs', 'ext-all', 'highcharts', 'chart.js', 'd3.', 'polyfill', 'core-js', 'zone.js', 'rxjs'],
  ...['webcomponents', 'google', 'gtag', 'gtm', 'analytics', 'facebook', 'fbevents', 'hotjar', 'intercom'],
  ...['sentry', 'newrelic', 'datadog', 'cloudflare', 'recaptcha', 'hcaptcha', 'stripe', 'paypal'],
  ...['fontawesome', 'cdnjs', 'unpkg', 'jsdelivr', 'ajax.aspnetcdn', 'webresource.axd', 'scriptresource.axd'],
  ...['microsoftajax', 'signalr', 'socket.io', 'tinymce', 'ckeditor', 'monaco', 'codemirror', 'pdf.js'],
  ...['swiper', 'slick', 'owl', 'select2', 'chosen', 'datatables', 'fullcalendar', 'leaflet', 'mapbox'],
];
const OWN_FOLDER = /\/(?:app|main|bundle|index|chunk|static|dist|build|js)\//i;
const MOST_INLINE_EACH = 50_000;

export function swScriptInventory({ maxInlineBytes = 200_000 }: { maxInlineBytes?: number } = {}) {
  const most = maxInlineBytes || 200_000;
  const scripts: object[] = [];
  const inline: string[] = [];
  let total = 0;
  for (const script of document.scripts) {
    const { type, async, defer, text } = script;
    const written = script.getAttribute('src');
    if (written) {
      const url = URL.parse(written, location.href)?.href;
      if (!url) continue;
      const same_origin = url.startsWith(location.origin);
      const isKnown = KNOWN_SCRIPTS.some((part) => url.toLowerCase().includes(part));
      const vendor = isKnown || (!same_origin && !OWN_FOLDER.test(new URL(url).pathname));
      scripts.push({ url, type, module: type === 'module', async, defer, vendor, same_origin });
    } else if (text.trim() && !/^application\/(?:ld\+)?json$/.test(type) && total < most) {
      inline.push(text.slice(0, MOST_INLINE_EACH));
      total += Math.min(text.length, MOST_INLINE_EACH);
    }
  }
  return {
    scripts: scripts.slice(0, 120) as { url: string; vendor: boolean }[],
    inline: inline.join('\n\n/* ── */\n\n'),
    inline_count: inline.length,
  };
}

const STATE_GLOBALS = (
  '__INITIAL_STATE__ __PRELOADED_STATE__ __NEXT_DATA__ __NUXT__ __APOLLO_STATE__ __RELAY_PAYLOAD__ INITIAL_DATA initialData ' +
  'appConfig AppConfig APP_CONFIG config Config settings Settings appSettings env ENV App app user currentUser CurrentUser ' +
  'session Session store __store model Model pageData viewModel'
).split(' ');
const SECRET = /token|secret|password|passwd|apikey|api_key|authorization|bearer|credential|private/i;
const DROPPED = Symbol('dropped');

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Reads the state that applications usually keep in global values and in scripts with JSON. Leaves out secrets. */
export function swStateProbe({ maxBytes = 200_000 }: { maxBytes?: number } = {}) {
  const most = maxBytes || 200_000;
  const state: Record<string, unknown> = {};
  let used = 0;

  function clean(value: unknown, depth: number): unknown {
    if (used > most || value === undefined || /^(?:function|symbol|bigint)$/.test(typeof value))
      return DROPPED;
    if (typeof value !== 'object' || value === null) {
      const kept = typeof value === 'string' && value.length > 300 ? `${value.slice(0, 300)}…` : value;
      used += String(kept as string | number | boolean | null).length + 4;
      return kept;
    }
    if (value instanceof Node) return DROPPED;
    if (depth >= 7) return Array.isArray(value) ? '[…]' : '{…}';
    if (Array.isArray(value))
      return value.slice(0, 40).map((one) => {
        const kept = clean(one, depth + 1);
        return kept === DROPPED ? null : kept;
      });
    return cleanFields(value as Owner, depth);
  }

  function cleanFields(value: Owner, depth: number): Owner {
    const kept: Owner = {};
    for (const [at, key] of Object.keys(value).entries()) {
      if (at === 151) {
        kept['…'] = 'more';
        break;
      }
      if (SECRET.test(key) || isSecretName(key)) {
        kept[key] = '[redacted]';
        continue;
      }
      try {
        const own = clean(value[key], depth + 1);
        if (own !== DROPPED) kept[key] = own;
      } catch {
        // a value that can't be read is left out
      }
    }
    return kept;
  }

  function keep(name: string, value: unknown) {
    if (typeof value !== 'object' || value === null) return;
    const kept = clean(value, 0);
    if (kept !== DROPPED && Object.keys(kept as object).length) state[name] = kept;
  }

  for (const name of STATE_GLOBALS) {
    if (used > most) break;
    const value = read(name);
    const isText = typeof value === 'string' && value.length > 20 && /^\s*[[{]/.test(value);
    keep(name, isText ? parsed(value) : value);
  }
  for (const script of document.querySelectorAll<HTMLScriptElement>(
    'script[type="application/json"], script#__NEXT_DATA__',
  ))
    if (used <= most)
      keep(`script#${script.id || script.getAttribute('data-name') || 'json'}`, parsed(script.text));
  return { state, bytes: used };
}

interface JqueryEvents {
  [type: string]: { selector?: string; handler?: unknown }[];
}

/** Finds event handlers added with jQuery, for which the browser lists only one common handler. */
export function swJqueryHandlers(stampAttr = 'data-qve2-swid', maxElements = 60) {
  const jQuery = read('jQuery') as { _data?(element: Element, name: string): JqueryEvents | undefined };
  if (typeof jQuery?._data !== 'function') return { available: false, handlers: [] };
  const attribute = stampAttr || 'data-qve2-swid';
  const handlers: { swid: string; events: object[] }[] = [];
  for (const element of deepQ(`[${attribute}]`)) {
    if (handlers.length === (maxElements || 60)) break;
    let bound: JqueryEvents = {};
    try {
      bound = jQuery._data(element, 'events') ?? {};
    } catch {
      // this element can't be read, but others may be
    }
    const events = Object.entries(bound).flatMap(([type, list]) =>
      [...list].flatMap(({ selector = '', handler }) =>
        typeof handler === 'function'
          ? [{ type, selector: selector || '', source: String(handler).replace(/\s+/g, ' ').slice(0, 240) }]
          : [],
      ),
    );
    if (events.length)
      handlers.push({ swid: element.getAttribute(attribute) ?? '', events: events.slice(0, 6) });
  }
  return { available: true, handlers };
}
