// The saved versions of an app by days, and the way back to each.
import { emptyNote, fill, h, loadedView, readFailure } from '../host/index.ts';
import { button, errorText, toast, type MakingContext } from '../kits/making/index.ts';
import type { OpenApp, TabView } from './open-app.ts';
import type { BuildMessage } from './routes.ts';
import { burstParts, type VersionEntry, type VersionItem } from './saved-versions.ts';
import { dayKey, dayTitle, entriesOf, textOfEntry, timeOf, titleOf, touched } from './timeline.ts';
import { T, W } from './words.ts';

interface Around {
  /** The app is another one now; so is its conversation, of which `left` is known already. */
  onRestored(left: BuildMessage[] | undefined): Promise<void>;
}

/** A row with what a search looks through, under the heading of its day. */
interface Row {
  node: HTMLElement;
  text: string;
  heading: HTMLElement;
}

export function versionsTab(ctx: MakingContext, app: OpenApp, { onRestored }: Around): TabView {
  const list = h('ul.studio-versions');
  const nothing = h('p.empty', { role: 'status', hidden: true }, W('studio.set.noResults'));
  const content = h('div', list, nothing);
  /** The runs whose steps are shown. */
  const open = new Set<string>();
  let rows: Row[] = [];
  let query = '';

  const search = h('input', {
    type: 'search',
    dir: 'auto',
    placeholder: W('studio.set.ver.search'),
    ariaLabel: W('studio.set.ver.search'),
  });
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
    failed: T('cr_st_versions_failed'),
  });

  function show(entries: VersionEntry[]) {
    let heading: HTMLElement | undefined;
    let day: string | undefined;
    const nodes: HTMLElement[] = [];
    rows = entries.map((entry) => {
      const { date } = entry.last;
      if (!heading || day !== dayKey(date)) {
        day = dayKey(date);
        nodes.push((heading = h('li.studio-day', h('h3', dayTitle(date)))));
      }
      const node = entry.items.length > 1 ? runRow(entry) : h('li.studio-version', versionLine(entry.last));
      nodes.push(node);
      return { node, heading, text: textOfEntry(entry) };
    });
    fill(list, nodes);
    paintButtons();
    narrow();
  }

  function narrow() {
    const days = new Set<HTMLElement>();
    for (const { node, heading, text } of rows) {
      const isFound = text.includes(query);
      if (node.hidden === isFound) node.hidden = !isFound;
      if (isFound) days.add(heading);
    }
    for (const { heading } of rows) heading.hidden = !days.has(heading);
    nothing.hidden = days.size > 0;
  }

  function versionLine(item: VersionItem, isStep = false) {
    const { what, date } = item;
    const source = what.external
      ? W('studio.set.ver.fromOutside')
      : what.kind === 'request' && W('studio.set.ver.fromChat');
    const facts = [timeOf(date), !isStep && source].filter(Boolean).join(' · ');
    return h(
      '.studio-version-line',
      h(
        'div',
        h('p.studio-version-title', { dir: 'auto' }, titleOf(what)),
        what.note && h('p', { dir: 'auto' }, what.note),
        facts && h('p.ns-faint', facts),
      ),
      restoreButton(item, titleOf(what)),
    );
  }

  function runRow({ key, items, first }: VersionEntry) {
    const steps = h('ul.studio-steps');
    const more = button('', turn, { kind: 'ghost', small: true });
    const title = W('studio.set.ver.burst', { count: items.length });

    function turn() {
      if (!open.delete(key)) open.add(key);
      paint();
    }
    function paint() {
      const isOpen = open.has(key);
      more.ariaExpanded = String(isOpen);
      fill(more, W(isOpen ? 'studio.set.ver.hideSteps' : 'studio.set.ver.showSteps'));
      fill(steps, isOpen && items.map((item) => h('li', versionLine(item, true)))).hidden = !isOpen;
      paintButtons();
    }
    paint();
    return h(
      'li.studio-version',
      h(
        '.studio-version-line',
        h(
          'div',
          h('p.studio-version-title', title),
          h('p', { dir: 'auto' }, touched(burstParts(items))),
          h('p.ns-faint', W('studio.set.ver.burstNote')),
          more,
        ),
        restoreButton(first, title),
      ),
      steps,
    );
  }

  function restoreButton({ snap }: VersionItem, title: string) {
    const made = button(W('studio.set.ver.restore'), () => restore(snap.id), {
      kind: 'plain',
      icon: 'rewind',
    });
    made.classList.add('studio-restore');
    made.ariaDescription = title;
    return made;
  }

  function paintButtons() {
    for (const restoring of list.querySelectorAll<HTMLButtonElement>('.studio-restore')) {
      restoring.disabled = app.isBuilding;
      // a disabled button hears no pointer, so its line tells why
      const line = restoring.parentElement!;
      if (app.isBuilding) line.dataset.tip = W('studio.set.ver.busy');
      else delete line.dataset.tip;
    }
  }

  async function restore(version: string) {
    const isSure = await ctx.confirmDo(
      W('studio.revertTitle'),
      W('studio.confirmRevert'),
      W('studio.revertAction'),
    );
    if (!isSure || app.isBuilding) return;
    let restored: Awaited<ReturnType<typeof app.routes.restore>>;
    try {
      restored = await app.routes.restore(version);
    } catch (failure) {
      const isOfPlan = readFailure(failure).status === 403;
      return toast(isOfPlan ? W('studio.set.ver.needsPlan') : errorText(failure), 'error', 8000);
    }
    if (!app.isOpen()) return;
    void onRestored(restored.messages);
    void view.reload();

    const close = { label: W('common.close'), value: false, kind: 'primary' as const };
    const undo = { label: T('cr_st_undo'), value: true, kind: 'plain' as const };
    const actions = restored.undoId ? [undo, close] : [close];
    if (!(await ctx.dialog(T('cr_st_restored_title'), T('cr_st_restored'), actions))) return;
    let messages: BuildMessage[] | undefined;
    try {
      messages = await app.routes.undoRestore(restored.undoId);
    } catch (failure) {
      toast(errorText(failure), 'error');
    }
    if (!app.isOpen()) return;
    void onRestored(messages);
    void view.reload();
  }

  return {
    node: h(
      '.ns-page',
      h('div', h('h2', W('studio.set.ver.title')), h('p.muted', W('studio.set.ver.subtitle'))),
      search,
      view.node,
    ),
    refresh: view.reload,
    onBuild: paintButtons,
  };
}

export const noVersions = () => emptyNote(W('studio.set.ver.empty'), W('studio.set.ver.emptyDesc'));
