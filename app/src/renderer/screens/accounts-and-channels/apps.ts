// The outside apps that the owner can connect with one click. The owner finds them by a search and signs in to them in
// the browser.
import { route } from '../../../shared/platform-path.ts';
import { busyButton } from '../../controls/busy-button.ts';
import { panelRows } from '../../controls/panel-parts.ts';
import { inOwnDirection } from '../../words/isolate.ts';
import {
  asList,
  asNumber,
  asRecord,
  asText,
  badge,
  emptyNote,
  fill,
  h,
  listIn,
  loadedView,
  searchInput,
  type ScreenContext,
} from '../host/index.ts';
import { providerTile } from '../kits/connections/index.ts';
import type { Tab, TabPane } from './frame.ts';
import { head } from './parts.ts';
import { t } from './words.ts';

const PAUSE_MS = 350;

export interface AppsPane extends TabPane {
  connectSlug(slug: string, name?: string): Promise<void>;
}

const readApp = (entry: unknown) => {
  const { slug, name, logo, connectable, native_connect, instances } = asRecord(entry);
  return {
    slug: asText(slug),
    name: asText(name) || asText(slug),
    logo: asText(logo),
    canConnect: connectable === true,
    isOwn: native_connect === true,
    count: asList(instances).length,
  };
};

const readConnected = (entry: unknown) => {
  const { id, label, toolkit } = asRecord(entry);
  return { id: asText(id), name: asText(label) || asText(toolkit), toolkit: asText(toolkit) };
};

/** In some of the platform's answers, `answer[name]` is the list itself, in others a record that contains the list. */
const within = (answer: unknown, name: string) => listIn(asRecord(answer)[name], name);

export function appsTab({ ctx, wait, clear, sayFailed }: Tab): AppsPane {
  const search = searchInput(t('appsCard.searchPlaceholder'), { oninput: searchSoon });
  const intro = h('p.muted');
  const how = h('p.muted');
  let credits = 1;
  let query = '';
  let stopPause = () => {};

  function searchSoon() {
    stopPause();
    stopPause = ctx.later(PAUSE_MS, () => {
      query = search.value.trim();
      return view.reload();
    });
  }

  const connectedRows = panelRows(connectedRow);

  const view = loadedView(ctx, {
    async load() {
      const asked = query;
      const answer = asRecord(await ctx.get(route`/api/connections/apps?search=${asked}&limit=60`));
      return { answer, asked };
    },
    paint({ answer, asked }) {
      if (answer.credits_per_call !== undefined && answer.credits_per_call !== null)
        credits = asNumber(answer.credits_per_call);
      sayPrice();
      if (answer.enabled === false) return emptyNote(t('appsCard.unavailable'));
      const [apps, connected] = [
        within(answer, 'items').map(readApp),
        within(answer, 'connected').map(readConnected),
      ];
      return h(
        '.ns-stack.conn-wide-gaps',
        connected.length > 0 &&
          h(
            'section',
            h('h3', t('appsCard.connectedTitle')),
            connectedRows(connected),
            h('p.ns-faint', t('appsCard.shareHint')),
          ),
        h(
          'section.ns-stack',
          h('h3', t(asked ? 'appsCard.resultsTitle' : 'appsCard.shelfTitle')),
          apps.length ? h('ul.conn-tiles', apps.map(appCard)) : emptyNote(t('appsCard.empty')),
        ),
      );
    },
    failed: t('appsCard.loadFailed'),
  });

  function sayPrice() {
    fill(intro, t('appsCard.subtitle', { credits }));
    fill(how, t('appsCard.howBody', { credits }));
  }

  function connectedRow({ id, name, toolkit }: ReturnType<typeof readConnected>) {
    const disconnect = busyButton('', t('disconnect_account'), () => remove(id, name));
    return h(
      'li.conn-row.ns-row',
      { dataset: { connection: id } },
      providerTile(toolkit),
      h(
        '.ns-grow',
        h('strong', h('bdi', { 'data-row-name': '' }, name)),
        h('p.ns-faint', `${inOwnDirection(toolkit)} · ${t('appsCard.viaPartner')}`),
      ),
      disconnect,
    );
  }

  function appCard({ slug, name, logo, canConnect, isOwn, count }: ReturnType<typeof readApp>) {
    const connect = busyButton('', t('connect'), () => connectSlug(slug, name));
    const line = count
      ? t('appsCard.connectedCount', { n: count })
      : t(isOwn ? 'appsCard.nativeLane' : canConnect ? 'appsCard.oneClick' : 'appsCard.unavailable');
    return h(
      'li.conn-tile',
      { class: !canConnect && !isOwn && 'off', dataset: { app: slug } },
      logo ? picture(ctx, logo, slug) : providerTile(slug),
      h(
        '.ns-grow',
        h('strong', h('bdi', { 'data-row-name': '' }, name)),
        h('p.ns-faint', count ? badge(line, 'ok') : line),
      ),
      canConnect && connect,
    );
  }

  async function connectSlug(slug: string, name = slug) {
    await wait.signIn(`composio:${slug}`, name);
  }

  async function remove(id: string, name: string) {
    const question = t('appsCard.disconnectConfirm', { name: inOwnDirection(name) });
    if (!(await ctx.confirm(question, { ok: t('disconnect_account'), danger: true }))) return;
    clear();
    try {
      await ctx.api('DELETE', route`/api/connections/apps/${id}`);
      await view.reload();
    } catch (failure) {
      sayFailed(failure, t('acc_channels_not_disconnected'));
    }
  }

  sayPrice();
  return {
    node: h(
      '.ns-stack.conn-wide-gaps',
      head(t('appsCard.title'), intro),
      search,
      view.node,
      h('section', h('h3', t('appsCard.howTitle')), how),
    ),
    load: view.reload,
    place: () => query,
    connectSlug,
  };
}

/** The app's logo, loaded only from the platform or over https. Without one, a tile shows the app's first letter. */
function picture(ctx: ScreenContext, logo: string, slug: string) {
  const src = ctx.media(logo);
  if (!/^(https|qv-team):/i.test(src) && src === logo) return providerTile(slug);
  const image = h('img.conn-logo', { src, alt: '', loading: 'lazy' });
  image.onerror = () => image.replaceWith(providerTile(slug));
  return image;
}
