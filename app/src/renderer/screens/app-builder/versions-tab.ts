// The saved versions of an app by day, each with a button to restore it.
import { nearEnd } from '../../shared/long-list.ts';
import { replaceRows } from '../../shared/replace-rows.ts';
import { emptyNote, fill, h, loadedView, readFailure, searchInput } from '../host/index.ts';
import { button, errorText, type MakingContext } from '../kits/making/index.ts';
import type { OpenApp, TabView } from './open-app.ts';
import type { BuildMessage } from './routes.ts';
import { burstParts, type VersionEntry, type VersionItem } from './saved-versions.ts';
import { dayKey, dayTitle, entriesOf, textOfEntry, timeOf, titleOf, touched } from './timeline.ts';
import { t } from './words.ts';

interface Around {
  /** Restoring a version also removes messages of the conversation. `left` are the remaining ones, if we know them. */
  onRestored(left: BuildMessage[] | undefined): Promise<void>;
}

/** An entry with its search text. `node` is built when it is first shown. */
interface Row {
  entry: VersionEntry;
  text: string;
  node?: HTMLElement;
}

/** More rows are added as the owner scrolls: laying out a thousand takes too long. */
const AT_ONCE = 30;

export function versionsTab(ctx: MakingContext, app: OpenApp, { onRestored }: Around): TabView {
  const list = h('ul.studio-versions');
  const nothing = h('p.empty', { role: 'status', hidden: true }, t('w:studio.set.noResults'));
  const content = h('div', list, nothing);
  /** Keys of the unfolded groups, which show each of their versions. */
  const open = new Set<string>();
  let rows: Row[] = [];
  let found: Row[] = [];
  let shown = 0;
  const days = new Map<string, HTMLElement>();
  let query = '';

  const end = h('li', { 'aria-hidden': 'true', dataset: { entry: 'end' } });
  const growing = nearEnd(() => showMore());

  const search = searchInput(t('w:studio.set.ver.search'));
  search.oninput = () => {
    query = search.value.trim().toLowerCase();
    narrow();
  };

  const view = loadedView(ctx.host, {
    load: () => app.routes.versions(),
    paint(versions) {
      if (!versions.length) return noVersions();
      show(entriesOf(versions));
      return content;
    },
    failed: t('cr_st_versions_failed'),
  });

  function show(entries: VersionEntry[]) {
    rows = entries.map((entry) => ({ entry, text: textOfEntry(entry) }));
    days.clear();
    fill(list);
    narrow(shown);
  }

  function narrow(count = 0) {
    found = rows.filter(({ text }) => text.includes(query));
    shown = 0;
    showMore(Math.max(count, AT_ONCE));
    nothing.hidden = found.length > 0;
  }

  /** Shows more rows. Rows that are already in the list aren't moved: laying them out again is the slowest part. */
  function showMore(count = AT_ONCE) {
    shown = Math.min(shown + count, found.length);
    const nodes = found.slice(0, shown).flatMap((row, at) => {
      const { date } = row.entry.last;
      const before = found[at - 1]?.entry.last;
      const isNewDay = !before || dayKey(before.date) !== dayKey(date);
      row.node ??= rowOf(row.entry);
      return isNewDay ? [dayOf(date), row.node] : [row.node];
    });
    const hasMore = shown < found.length;
    replaceRows(list, hasMore ? [...nodes, end] : nodes, 'entry');
    paintButtons();
    growing.watch(hasMore && end);
  }

  function dayOf(date: Date | null) {
    const key = dayKey(date);
    const heading =
      days.get(key) ?? h('li.studio-day', { dataset: { entry: `day ${key}` } }, h('h3', dayTitle(date)));
    days.set(key, heading);
    return heading;
  }

  const rowOf = (entry: VersionEntry) =>
    entry.items.length > 1
      ? runRow(entry)
      : h('li.studio-version', { dataset: { entry: entry.key } }, versionLine(entry.last));

  function versionLine(item: VersionItem, isStep = false) {
    const { what, date } = item;
    const source = what.external
      ? t('w:studio.set.ver.fromOutside')
      : what.kind === 'request' && t('w:studio.set.ver.fromChat');
    const facts = [timeOf(date), !isStep && source].filter(Boolean).join(' · ');
    return h(
      '.studio-version-line',
      h(
        'div',
        h('p.studio-version-title', { dir: 'auto', 'data-row-name': '' }, titleOf(what)),
        what.note && h('p', { dir: 'auto' }, what.note),
        facts && h('p.ns-faint', facts),
      ),
      restoreButton(item),
    );
  }

  function runRow({ key, items, first }: VersionEntry) {
    const steps = h('ul.studio-steps');
    const more = button('', turn, { kind: 'ghost', small: true });
    const title = t('w:studio.set.ver.burst', { count: items.length });

    function turn() {
      if (!open.delete(key)) open.add(key);
      paint();
    }
    function paint() {
      const isOpen = open.has(key);
      more.ariaExpanded = String(isOpen);
      fill(more, t(isOpen ? 'w:studio.set.ver.hideSteps' : 'w:studio.set.ver.showSteps'));
      fill(steps, isOpen && items.map((item) => h('li', versionLine(item, true)))).hidden = !isOpen;
      paintButtons();
    }
    paint();
    return h(
      'li.studio-version',
      { dataset: { entry: key } },
      h(
        '.studio-version-line',
        h(
          'div',
          h('p.studio-version-title', { 'data-row-name': '' }, title),
          h('p', { dir: 'auto' }, touched(burstParts(items))),
          h('p.ns-faint', t('w:studio.set.ver.burstNote')),
          more,
        ),
        restoreButton(first),
      ),
      steps,
    );
  }

  function restoreButton({ snap }: VersionItem) {
    const made = button(t('w:studio.set.ver.restore'), () => restore(snap.id), {
      kind: 'plain',
      icon: 'rewind',
    });
    made.classList.add('studio-restore');
    return made;
  }

  function paintButtons() {
    for (const restoring of list.querySelectorAll<HTMLButtonElement>('.studio-restore')) {
      restoring.disabled = app.isBuilding;
      // disabled buttons show no tooltip, so the row around them has it
      const line = restoring.parentElement!;
      if (app.isBuilding) line.dataset.tip = t('w:studio.set.ver.busy');
      else delete line.dataset.tip;
    }
  }

  async function restore(version: string) {
    const isSure = await ctx.confirmDo(
      t('w:studio.revertTitle'),
      t('w:studio.confirmRevert'),
      t('w:studio.revertAction'),
    );
    if (!isSure || app.isBuilding) return;
    let restored: Awaited<ReturnType<typeof app.routes.restore>>;
    try {
      restored = await app.routes.restore(version);
    } catch (failure) {
      const isOfPlan = readFailure(failure).status === 403;
      return ctx.host.toastFailure(
        failure,
        isOfPlan ? t('w:studio.set.ver.needsPlan') : errorText(failure),
        8000,
      );
    }
    if (!app.isOpen()) return;
    void onRestored(restored.messages);
    void view.reload();

    const close = { label: t('close'), value: false, kind: 'primary' as const };
    const undo = { label: t('cr_st_undo'), value: true, kind: 'plain' as const };
    const actions = restored.undoId ? [undo, close] : [close];
    if (!(await ctx.dialog(t('cr_st_restored_title'), t('cr_st_restored'), actions))) return;
    let messages: BuildMessage[] | undefined;
    try {
      messages = await app.routes.undoRestore(restored.undoId);
    } catch (failure) {
      ctx.host.toastFailure(failure);
    }
    if (!app.isOpen()) return;
    void onRestored(messages);
    void view.reload();
  }

  return {
    node: h(
      '.ns-page',
      h('div', h('h2', t('w:studio.set.ver.title')), h('p.muted', t('w:studio.set.ver.subtitle'))),
      search,
      view.node,
    ),
    refresh: view.reload,
    onBuild: paintButtons,
  };
}

export const noVersions = () => emptyNote(t('w:studio.set.ver.empty'), t('w:studio.set.ver.emptyDesc'));
