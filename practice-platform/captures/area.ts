// What a capture of another application leaves on the platform, and a plain page that shows all of it.
import { randomUUID } from 'node:crypto';
import type { Ground } from '../ground.ts';
import type { OldApplication } from '../old-app/application.ts';
import type { Area } from '../server/area.ts';
import { html, onPress, page, type Markup } from '../server/page.ts';
import { asText, Refusal, timeNow, type Call, type Routes } from '../server/routes.ts';

export interface KeptScreen {
  id: string;
  meta: Record<string, unknown>;
  /** By part name; texts as they came, pictures by their size. */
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
  assets: { url: string; kind: string; bytes: number }[];
}

const MOST_META = 4_000_000;

const isFile = (value: unknown): value is File => value instanceof Blob;

export function open({ accounts: { accountOf } }: Ground) {
  const captures: KeptCapture[] = [];
  let application: OldApplication | undefined;
  let mostMeta = MOST_META;
  let losesGridPictures = false;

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
    if (text.length > mostMeta) throw new Refusal(413, 'The description of this screen is too large');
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
    'POST /api/switching/captures/{capture}/assets': (call) => {
      const { url, kind, file } = call.body;
      const asset = { url: asText(url), kind: asText(kind), bytes: isFile(file) ? file.size : 0 };
      captureOf(call).assets.push(asset);
      return { body: { ok: true } };
    },
    'POST /api/switching/captures/{capture}/advise': () => ({
      body: { available: false, error: 'not here' },
    }),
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
      // nothing of a captured page runs here
      const type = file.type.startsWith('image/') ? file.type : 'text/plain; charset=utf-8';
      return { headers: { 'content-type': type }, body: file.data };
    },
    'POST /control/old-app/end-session': onPress(() => application?.endSession()),
  };

  return {
    routes,
    controls: {
      captures: () => captures,
      /** A description above this size is refused. */
      refuseMetaAbove: (characters: number) => void (mostMeta = characters),
      /** Pictures of grids are answered as if they had not been kept. */
      loseGridPictures: () => void (losesGridPictures = true),
      /** Shows it on the control page. */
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

function reviewPage(capture: KeptCapture) {
  const { id, label, origin, status, stats, screens, network } = capture;
  return page(
    `Capture of ${label}`,
    html`<p>${origin}: ${status}, ${String(screens.size)} screens, ${String(network.length)} requests</p>
      <details>
        <summary>Figures</summary>
        <pre>${JSON.stringify(stats, null, 2)}</pre>
      </details>
      ${[...screens.values()].map((screen) => screenSection(id, screen, network))}`,
  );
}

function screenSection(
  capture: string,
  { id, meta, files, uploads }: KeptScreen,
  network: KeptCapture['network'],
): Markup {
  const own = network.filter(({ screen_id }) => screen_id === id);
  const isRefused = ({ resource_type }: Record<string, unknown>) => resource_type === 'BlockedWrite';
  const rows = (list: typeof own) =>
    list.map(({ method, url, status }) => html`<li>${asText(method)} ${asText(url)} ${String(status)}</li>`);
  const refused = own.filter(isRefused);
  const file = (part: string) => `/switching/file/${capture}/${id}/${part}`;
  return html`<section>
    <h2><bdi>${asText(meta['title']) || asText(meta['url'])}</bdi></h2>
    <p>
      <a href="${asText(meta['url'])}">${asText(meta['url'])}</a> ${asText(meta['state'])}, sent
      ${String(uploads)} times
    </p>
    ${files['viewport'] ? html`<img src="${file('viewport')}" alt="" width="480" loading="lazy" />` : ''}
    <p>
      ${Object.entries(files).map(([part, { bytes }]) => html`<a href="${file(part)}">${part}</a> (${String(bytes)}) `)}
    </p>
    <details>
      <summary>Record</summary>
      <pre>${JSON.stringify(meta, null, 1).slice(0, 60_000)}</pre>
    </details>
    <details>
      <summary>Requests (${String(own.length - refused.length)})</summary>
      <ul>
        ${rows(own.filter((one) => !isRefused(one)))}
      </ul>
    </details>
    <details open>
      <summary>Refused writes (${String(refused.length)})</summary>
      <ul>
        ${rows(refused)}
      </ul>
    </details>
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
