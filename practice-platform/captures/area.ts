// What the app uploads while it captures another web application, and a simple page that shows all of it.
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { Ground } from '../ground.ts';
import type { OldApplication } from '../old-app/application.ts';
import type { Area } from '../server/area.ts';
import { html, onPress, page, type Markup } from '../server/page.ts';
import { asText, Refusal, timeNow, type Call, type Routes } from '../server/routes.ts';
import { makeWatch } from './watch.ts';

export interface KeptScreen {
  id: string;
  meta: Record<string, unknown>;
  /** The uploaded files, by the names of their form fields, such as "viewport". */
  files: Record<string, { bytes: number; type: string; data: Buffer }>;
  uploads: number;
}

export interface KeptCapture {
  id: string;
  owner: string;
  origin: string;
  label: string;
  settings: Record<string, unknown>;
  status: string;
  stats: Record<string, unknown>;
  created_at: string;
  screens: Map<string, KeptScreen>;
  network: Record<string, unknown>[];
  assets: { url: string; kind: string; type: string; data: Buffer }[];
}

/** How the platform answers when a capture asks what to open next. It recommends the entries in `order` first. */
interface PracticeAdvisor {
  kind: 'ready' | 'absent' | 'failing' | 'confused';
  waitMs: number;
  order: { id: string; score: number }[];
}

const MOST_META = 4_000_000;

const isFile = (value: unknown): value is File => value instanceof Blob;

export function open({ accounts: { accountOf } }: Ground) {
  const captures: KeptCapture[] = [];
  let application: OldApplication | undefined;
  let losesGridPictures = false;
  const watch = makeWatch();
  const advisor: PracticeAdvisor = { kind: 'ready', waitMs: 0, order: [] };

  function captureOf(call: Call): KeptCapture {
    const { id } = accountOf(call);
    const found = captures.find((one) => one.id === call.ids['capture'] && one.owner === id);
    if (!found) throw new Refusal(404, 'Capture not found');
    return found;
  }

  const listed = ({ screens, network, assets, owner: _owner, ...capture }: KeptCapture) => ({
    ...capture,
    screens: screens.size,
    network: network.length,
    assets: assets.length,
  });

  async function keepScreen(call: Call) {
    const capture = captureOf(call);
    const text = asText(call.body['meta']);
    if (text.length > MOST_META) throw new Refusal(413, 'The description of this screen is too large');
    const meta = JSON.parse(text) as KeptScreen['meta'];
    const key = asText(meta['screen_key']);
    if (!key) throw new Refusal(422, 'A screen needs its key');
    const before = capture.screens.get(key);
    const files: KeptScreen['files'] = { ...before?.files };
    for (const [name, value] of Object.entries(call.body)) {
      if (!isFile(value)) continue;
      const data = Buffer.from(await value.arrayBuffer());
      files[name] = { bytes: data.length, type: value.type, data };
    }
    const screen = { id: before?.id ?? randomUUID(), meta, files, uploads: (before?.uploads ?? 0) + 1 };
    capture.screens.set(key, screen);
    const kept = Object.entries(files).map(([name, { bytes }]) => {
      const isLost = losesGridPictures && name.startsWith('view_');
      return [name, { bytes, ...(!isLost && { path: `${capture.id}/${screen.id}/${name}` }) }];
    });
    return { body: { screen: { id: screen.id }, files: Object.fromEntries(kept) } };
  }

  /** Advises a capture what to open next. Kinds of screens that were captured before get a low score. */
  async function advise({ screens }: KeptCapture, question: unknown) {
    await pause(advisor.waitMs);
    if (advisor.kind === 'failing') throw new Refusal(503, 'The advisor is asleep');
    if (advisor.kind === 'absent') return { body: { available: false, error: 'not here' } };
    if (advisor.kind === 'confused') return { body: { available: true, plan: 'go on', answer: [7] } };
    const templates = [...screens.values()].map(({ meta }) => asText(meta['template_key']));
    const order = [...new Set(templates)].map((template) => ({ id: `t:${template}`, score: 10 }));
    const plan = {
      order: [...advisor.order, ...order],
      reasoning: 'New kinds of screens first',
      stop: false,
    };
    const missing = [{ what: 'Reports' }, { what: 'User rights' }];
    const answer = { system_kind: 'wholesale', verdict: 'Nearly everything is here', missing };
    return { body: question === 'audit' ? { available: true, answer } : { available: true, plan } };
  }

  const routes: Routes = {
    'GET /api/switching/captures': (call) => {
      const { id } = accountOf(call);
      return { body: { captures: captures.filter(({ owner }) => owner === id).map(listed) } };
    },
    'POST /api/switching/captures': (call) => {
      const capture: KeptCapture = {
        id: randomUUID(),
        owner: accountOf(call).id,
        origin: asText(call.body['origin']),
        label: asText(call.body['label']),
        settings: Object(call.body['settings']) as KeptCapture['settings'],
        status: 'running',
        stats: {},
        created_at: timeNow(),
        screens: new Map(),
        network: [],
        assets: [],
      };
      captures.unshift(capture);
      return { body: { capture: listed(capture) } };
    },
    'GET /api/switching/captures/{capture}': (call) => ({ body: { capture: listed(captureOf(call)) } }),
    'PATCH /api/switching/captures/{capture}': (call) => {
      const capture = captureOf(call);
      const { status, stats } = call.body;
      Object.assign(capture, {
        status: asText(status) || capture.status,
        stats: Object(stats ?? capture.stats),
      });
      return { body: { capture: listed(capture) } };
    },
    'POST /api/switching/captures/{capture}/screens': keepScreen,
    'POST /api/switching/captures/{capture}/network': (call) => {
      const { samples } = call.body;
      if (!Array.isArray(samples)) throw new Refusal(422, 'samples is missing');
      captureOf(call).network.push(...(samples as KeptCapture['network']));
      return { body: { stored: samples.length } };
    },
    'POST /api/switching/captures/{capture}/assets': async (call) => {
      const { url, kind, file } = call.body;
      if (!isFile(file)) throw new Refusal(422, 'file is missing');
      const data = Buffer.from(await file.arrayBuffer());
      captureOf(call).assets.push({ url: asText(url), kind: asText(kind), type: file.type, data });
      return { body: { ok: true } };
    },
    'POST /api/switching/captures/{capture}/advise': (call) => advise(captureOf(call), call.body['question']),
    'GET /switching': (call) => {
      const { id } = accountOf(call);
      const own = captures.filter(({ owner }) => owner === id);
      const wanted = own.find((one) => one.id === call.query.get('capture'));
      return wanted ? reviewPage(wanted) : listPage(own);
    },
    'GET /switching/file/{capture}/{screen}/{part}': (call) => {
      const screen = [...captureOf(call).screens.values()].find((one) => one.id === call.ids['screen']);
      const file = screen?.files[call.ids['part'] ?? ''];
      if (!file) throw new Refusal(404, 'File not found');
      // sent as plain text: as a page, it would run its scripts with the platform's address
      const type = file.type.startsWith('image/') ? file.type : 'text/plain; charset=utf-8';
      return { headers: { 'content-type': type }, body: file.data };
    },
    'POST /control/old-app/end-session': onPress(() => application?.endSession()),
  };

  const looking = Object.entries(routes).map(([route, answer]): [string, Routes[string]] => [
    route,
    async (call) => {
      if (/^(?:POST|PATCH) \/api/.test(route)) await watch.lookThrough(call);
      return answer(call);
    },
  ]);

  return {
    routes: Object.fromEntries(looking),
    controls: {
      watchFor: watch.watchFor,
      told: watch.told,
      captures: () => captures,
      /**
       * Answers as if the platform hadn't stored the pictures that a capture takes of a table or list while it scrolls
       * through it.
       */
      loseGridPictures: () => void (losesGridPictures = true),
      setAdvisor: (next: Partial<PracticeAdvisor>) => void Object.assign(advisor, next),
      /** Shows this practice application, which the app can capture, on the practice platform's control page. */
      watch: (running: OldApplication) => void (application = running),
    },
    section: () => (application ? applicationSection(application) : html``),
  } satisfies Area;
}

const listPage = (captures: KeptCapture[]) =>
  page(
    'Captures',
    html`${captures.length ? '' : html`<p>Nothing has been captured yet.</p>`}
    ${captures.map(
      ({ id, label, status, screens }) =>
        html`<p>
          <a href="/switching?capture=${id}">${label}</a> ${status}, ${String(screens.size)} screens
        </p>`,
    )}`,
  );

const words = (list: unknown[]) =>
  html`<ul>
    ${list.map((one) => html`<li>${written(one)}</li>`)}
  </ul>`;
const written = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value));

const folded = (title: string, content: Markup, isOpen = false) =>
  html`<details ${isOpen ? 'open' : ''}>
    <summary>${title}</summary>
    ${content}
  </details>`;

function reviewPage(capture: KeptCapture) {
  const { id, label, origin, status, stats, screens, network, assets } = capture;
  const { audit, advice } = stats;
  return page(
    `Capture of ${label}`,
    html`<p>${origin}: ${status}, ${String(screens.size)} screens, ${String(network.length)} requests</p>
      ${folded('Figures', html`<pre>${JSON.stringify(stats, null, 2)}</pre>`)}
      ${audit ? folded('Audit', html`<pre>${JSON.stringify(audit, null, 2)}</pre>`, true) : ''}
      ${advice ? folded('Last advice', html`<p>${written(advice)}</p>`) : ''}
      ${folded(
        `Files (${assets.length})`,
        words(assets.map(({ kind, url, type, data }) => `${kind} ${url} ${type}, ${data.length} bytes`)),
      )}
      ${[...screens.values()].map((screen) => screenSection(id, screen, network))}`,
  );
}

type Fields = Record<string, unknown>;
const listOf = (value: unknown) => (Array.isArray(value) ? (value as Fields[]) : []);

/** What each control did, on the page, in its frames and inside a dialog. */
function effectsOf(meta: Fields): string[] {
  const documents = [meta, ...listOf(meta['frames_meta'])];
  const controls = documents.flatMap((one) => listOf(one['interactive'])).filter(({ effect }) => effect);
  const nested = Object.entries(Object(meta['nested_effects']) as Fields);
  return [
    ...controls.map(({ label, icon, effect }) => `${asText(label) || asText(icon)}: ${asText(effect)}`),
    ...nested.map(([name, effect]) => `${name.replace(/\|\w+$/, '')}: ${asText(effect)}`),
  ];
}

function screenSection(
  capture: string,
  { id, meta, files, uploads }: KeptScreen,
  network: KeptCapture['network'],
): Markup {
  const own = network.filter(({ screen_id }) => screen_id === id);
  const isRefused = ({ resource_type }: Fields) => resource_type === 'BlockedWrite';
  const lineOf = ({ method, url, status }: Fields) => `${asText(method)} ${asText(url)} ${String(status)}`;
  const refused = own.filter(isRefused).map((one) => {
    const { trigger, blocked_reason } = one['request'] as { trigger?: Fields; blocked_reason?: string };
    return `${asText(trigger?.['label']) || 'The page itself'}: ${lineOf(one)} ${blocked_reason ?? ''}`;
  });
  const frames = listOf(meta['frames_meta']);
  const documents = [meta, ...frames];
  const grids = documents.flatMap((one) => listOf(one['tables'])).filter(({ deep }) => deep);
  const fills = documents.flatMap((one) => listOf(one['form_fills']));
  const effects = effectsOf(meta);
  const via = meta['via'] as Fields | null;
  const file = (part: string) => `/switching/file/${capture}/${id}/${part}`;
  return html`<section>
    <h2><bdi>${asText(meta['title']) || asText(meta['url'])}</bdi></h2>
    <p>
      <a href="${asText(meta['url'])}">${asText(meta['url'])}</a>
      ${asText(meta['state'])}${via?.['label'] ? ` opened by “${asText(via['label'])}”` : ''}, sent
      ${String(uploads)} times
    </p>
    ${files['viewport'] ? html`<img src="${file('viewport')}" alt="" width="480" loading="lazy" />` : ''}
    <p>
      ${Object.entries(files).map(([part, { bytes }]) => html`<a href="${file(part)}">${part}</a> (${String(bytes)}) `)}
    </p>
    ${folded('Record', html`<pre>${JSON.stringify(meta, null, 1).slice(0, 60_000)}</pre>`)}
    ${frames.length ? folded(`Frames (${frames.length})`, words(frames.map((one) => `${asText(one['url'])} ${asText(one['text'])}`))) : ''}
    ${effects.length ? folded(`Controls (${effects.length})`, words(effects), true) : ''}
    ${grids.length ? folded(`Grids (${grids.length})`, words(grids.map(({ deep }) => deep)), true) : ''}
    ${fills.length ? folded(`Filled forms (${fills.length})`, words(fills), true) : ''}
    ${folded(`Requests (${own.length - refused.length})`, words(own.filter((one) => !isRefused(one)).map(lineOf)))}
    ${folded(`Refused writes (${refused.length})`, words(refused), true)}
  </section>`;
}

function applicationSection(application: OldApplication) {
  const latest = application.received().slice(-20).reverse();
  return html`
    <h2>Old application</h2>
    <p>
      <a href="${application.address}">${application.address}</a> ${String(application.writes().length)}
      writes
    </p>
    <form method="post" action="/control/old-app/end-session"><button>End its session</button></form>
    <table>
      ${latest.map(
        ({ method, path, wrote }) =>
          html`<tr>
            <td>${method}</td>
            <td>${path}</td>
            <td>${wrote}</td>
          </tr>`,
      )}
    </table>
  `;
}
