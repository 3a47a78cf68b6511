// The app builder: which app is open, and which of its tabs.
import { loadingNote } from '../../controls/load-notes.ts';
import { route } from '../../../shared/platform-path.ts';
import { qv2 } from '../../shared/qv2.ts';
import { storeChoice, storedChoice } from '../../shared/stored-choices.ts';
import { asRecord, fill, h, readUpToDate } from '../host/index.ts';
import {
  APP_KEY,
  button,
  errorNote,
  errorText,
  tabs,
  toast,
  type MakingContext,
} from '../kits/making/index.ts';
import { appViews, type AppViews, type TabKey } from './app-views.ts';
import { writtenDrafts, type Mode } from './composer.ts';
import { newAppId, readStyle, type OpenApp, type Style } from './open-app.ts';
import { listApps, type ListedApp } from './routes.ts';
import { plainLabel, t } from './words.ts';

const APPS_KEY = 'studio:apps';
/** Under this key the screen remembers a new app until its first build: before that, the platform doesn't list it. */
const NEW_KEY = 'studio:new';

export async function buildStudio(root: HTMLElement, ctx: MakingContext) {
  const handed = ctx.takeHandoff();
  const { newApp, design } = asRecord(handed);
  let style = readStyle(design);
  let apps = ctx.kept<ListedApp[]>(APPS_KEY) ?? [];
  let mode: Mode = 'build';
  let open: AppViews | undefined;
  /** The apps created since this screen was opened. A list of apps that was requested earlier lacks them. */
  const made = new Set<OpenApp>();
  const beginReading = ctx.newest();

  const isListed = (id: string | undefined) => apps.some((app) => app.id === id);
  const plain = { kind: 'plain' } as const;
  const picker = h('select.studio-picker', { ariaLabel: t('w:studio.myApps'), 'data-passing': '' });
  picker.onchange = () => openApp(picker.value, !isListed(picker.value));
  const create = button(t('w:studio.newAppTitle'), openNew, { ...plain, icon: 'plus' });
  const preview = button(t('w:studio.tabs.preview'), openPreview, {
    ...plain,
    icon: 'external',
    title: t('cr_st_preview_window'),
  });
  const bar = tabs<TabKey>(
    [
      { key: 'chat', label: plainLabel(t('w:studio.tabs.chat')) },
      { key: 'files', label: t('w:studio.tabs.code') },
      { key: 'versions', label: t('w:studio.set.ver.title') },
      { key: 'publish', label: plainLabel(t('w:studio.tabs.publish')) },
    ],
    showTab,
    'chat',
  );
  const body = h('.studio-place', loadingNote('studio_title'));
  const screen = h('.studio', h('header.studio-head', h('.ns-row', picker, create, preview), bar.node), body);
  fill(root, screen);

  function openApp(id: string, isNew: boolean) {
    open?.leave();
    storeChoice(APP_KEY, id);
    if (isNew) ctx.keep(NEW_KEY, { id, style });
    open = appViews(ctx, id, isNew, {
      mode,
      onMode: (chosen) => (mode = chosen),
      style: () => style,
      onMade(app) {
        style = undefined;
        made.add(app);
        ctx.forget(NEW_KEY);
        if (app.isOpen()) paintHead();
        readApps().catch(() => {}); // if this fails, the known list stays
      },
    });
    fill(body, open.node);
    paintHead();
    showTab();
  }

  function openNew() {
    openApp(newAppId(), true);
    open?.focus();
  }

  function showTab() {
    open?.show(bar.current || 'chat');
    setPlace();
  }

  function paintHead() {
    const app = open?.app;
    const options = apps.map(({ id, name }) => h('option', { value: id }, name));
    if (app && !isListed(app.id)) options.unshift(h('option', { value: app.id }, t('w:studio.newAppTitle')));
    fill(picker, options).disabled = !app;
    picker.value = app?.id ?? '';
    create.disabled = !app;
    preview.hidden = !app || app.isNew;
    setPlace();
  }

  function setPlace() {
    const id = open?.app.id;
    const name = apps.find((app) => app.id === id)?.name ?? id;
    ctx.setPlace([name, bar.current].filter(Boolean).join(' · '));
  }

  async function readApps() {
    const isWanted = beginReading();
    const read = await ctx.fresh(APPS_KEY, () => readUpToDate(() => listApps(ctx), isWanted));
    if (!isWanted()) return;
    apps = read;
    if (open) paintHead();
  }

  async function openPreview() {
    const id = open?.app.id ?? '';
    try {
      // a preview must not count as a visit or take part in an A/B test
      await qv2.openAuthed(`${route`/apps/${id}/preview`}?qve2_preview=1&qve2_no_ab=1&qve2_no_analytics=1`);
    } catch (failure) {
      toast(errorText(failure), 'error');
    }
  }

  paintHead();
  const remembered = storedChoice(APP_KEY) ?? '';
  if (newApp) openNew();
  else if (isListed(remembered)) openApp(remembered, false);
  try {
    await readApps();
  } catch (failure) {
    // the app that was open last isn't opened without the list of apps, since it may belong to another business
    if (ctx.alive && !open)
      fill(
        body,
        errorNote(failure, () => ctx.refresh(handed), t('cr_st_apps_failed')),
      );
    return;
  }
  if (!ctx.alive) return;
  const isThere = open && (open.app.isNew || made.has(open.app) || isListed(open.app.id));
  if (isThere) return;
  // a new app whose first request was typed but not sent before a restart
  const written = writtenDrafts(ctx).get(remembered)?.newApp;
  const begun =
    ctx.kept<{ id: string; style?: Style }>(NEW_KEY) ?? (written && { id: remembered, ...written });
  if (isListed(remembered)) openApp(remembered, false);
  else if (begun?.id === remembered) {
    style = begun.style;
    openApp(remembered, true);
  } else if (apps[0]) openApp(apps[0].id, false);
  else openNew();
}
