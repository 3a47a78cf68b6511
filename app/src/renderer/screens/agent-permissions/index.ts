// What each agent may do, in three grids that are saved together; and who may edit the owner's apps.
import './agent-permissions.css';
import { busyButton } from '../../controls/busy-button.ts';
import { failedNote, loadingNote } from '../../controls/load-notes.ts';
import { openCopy } from '../../controls/working-copy.ts';
import { oldNote } from '../../controls/old-note.ts';
import { button } from '../../shared/element.ts';
import { errorText, fill, h, type MountedScreen, type ScreenContext } from '../host/index.ts';
import { tabs } from '../kits/account/index.ts';
import { drawnGrid, grid, type GridRow } from './grid.ts';
import { gridRows } from './grid-rows.ts';
import { readMatrix, type Matrix } from './matrix.ts';
import { MATRIX, saveStaged } from './saving.ts';
import { countOf, nothingStaged, stillStaged } from './staged-changes.ts';
import { systemEditing } from './system-editing.ts';
import { t } from './words.ts';

export { words } from './words.ts';

type Topic = 'caps' | 'groups' | 'conns';

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  let matrix: Matrix | undefined;
  const copy = openCopy(ctx.copyOf('permissions', 'all'), nothingStaged(), (returned) => {
    staged = structuredClone(returned);
    changed();
  });
  let staged = structuredClone(copy.value());
  let isSaving = false;
  let hasFailed = false;
  const trouble = h('div');
  const shown = new Map<Topic, { build(): void; mark(): void }>();
  const system = systemEditing(ctx, () => matrix?.groups ?? []);

  const topics: Record<Topic, { label: HTMLElement; paint(panel: HTMLElement): void }> = {
    caps: {
      label: h('span', t('acc_perms_tab_caps')),
      paint: topic('caps', 'acc_perms_col_cap', ({ capabilities }) => capabilities, '', {
        above: () => h('p.muted', t('acc_perms_intro')),
      }),
    },
    groups: {
      label: h('span', t('acc_perms_tab_groups')),
      paint: topic('groups', 'acc_perms_col_group', ({ groups }) => groups, t('acc_perms_no_groups'), {
        below: () => !!matrix?.groups.length && h('p.ns-faint', t('acc_perms_groups_note')),
      }),
    },
    conns: {
      label: h('span', t('acc_perms_tab_conns')),
      paint: topic(
        'conns',
        'acc_perms_col_conn',
        ({ connections }) => connections,
        t('acc_perms_no_conns', { screen: t('page_channels') }),
        {
          below: () =>
            h(
              '.ns-row',
              h('p.ns-faint.ns-grow.perm-hint', t('acc_perms_conns_note', { screen: t('page_channels') })),
              h(
                '.ns-end',
                button('', t('acc_perms_open_conns', { screen: t('page_channels') }), () =>
                  ctx.window.openScreen('channels'),
                ),
              ),
            ),
        },
      ),
    },
  };

  type Around = { above?: () => HTMLElement; below?: () => HTMLElement | false };

  function topic(
    id: Topic,
    head: 'acc_perms_col_cap' | 'acc_perms_col_group' | 'acc_perms_col_conn',
    rowsOf: (rows: ReturnType<typeof gridRows>) => GridRow[],
    empty: string,
    { above, below }: Around,
  ) {
    return (panel: HTMLElement) => {
      let table: ReturnType<typeof grid> | undefined;
      const drawn = drawnGrid();
      function build() {
        if (!matrix) return void fill(panel, above?.(), !hasFailed && loadingNote());
        const focused = panel.contains(document.activeElement)
          ? (document.activeElement as HTMLElement)
          : null;
        const row = focused?.closest('tr')?.dataset.row;
        const rows = rowsOf(gridRows(matrix, () => staged, paintBar));
        const { scrollLeft: left = 0, scrollTop: top = 0 } = table?.node ?? {};
        table = grid(t(head), matrix.agents, rows, empty, drawn);
        fill(panel, h('.ns-stack', above?.(), table.node, below?.()));
        if (left || top) table.node.scrollTo(left, top);
        if (row && focused?.dataset.agent)
          panel
            .querySelector<HTMLElement>(
              `[data-row="${CSS.escape(row)}"] [data-agent="${CSS.escape(focused.dataset.agent)}"]`,
            )
            ?.focus({ preventScroll: true });
      }
      shown.set(id, { build, mark: () => table?.paint() });
      build();
    };
  }

  const frame = tabs([
    ...Object.entries(topics).map(([id, one]) => ({ id, ...one })),
    { id: 'editors', label: t('acc_perms_tab_editors'), paint: system.paintEditors },
    { id: 'log', label: t('acc_perms_tab_log'), paint: system.paintLog },
  ]);
  const count = h('p.ns-grow', { role: 'status' });
  const save = busyButton('primary', t('save_changes'), saveAll);
  const discard = button('', t('acc_perms_discard'), () => {
    staged = nothingStaged();
    changed();
  });
  const bar = h('.perm-bar.ns-row', { hidden: true }, count, h('.ns-row.ns-end', discard, save));

  function changed() {
    for (const { mark } of shown.values()) mark();
    paintBar();
  }

  function paintBar() {
    const n = countOf(staged);
    copy.change(structuredClone(staged));
    if (!n && bar.contains(document.activeElement))
      frame
        .panel(frame.current())
        ?.querySelector<HTMLElement>('.perm-cell[tabindex="0"]')
        ?.focus({ preventScroll: true });
    bar.hidden = !n;
    if (n) fill(count, t(n === 1 ? 'acc_perms_pending_one' : 'acc_perms_pending', { n }));
  }

  function paint(answer: Matrix) {
    matrix = answer;
    staged = stillStaged(staged, answer);
    const counts = {
      caps: answer.capabilities.length,
      groups: answer.groups.length,
      conns: answer.connections.length + answer.social.length,
    };
    for (const id of ['caps', 'groups', 'conns'] as const)
      fill(topics[id].label, h('bdi', t(`acc_perms_tab_${id}`)), ` (${counts[id]})`);
    for (const { build } of shown.values()) build();
    system.groupsChanged();
    changed();
  }

  /** While the data can't be read, one message above the tabs says so. The grids then show no messages of their own. */
  function showFailed(isSo: boolean) {
    hasFailed = isSo;
    for (const { build } of shown.values()) build();
  }

  ctx.onLeave(copy.leave);
  const begin = ctx.newest();
  async function load() {
    const isWanted = begin();
    if (hasFailed) showFailed(false);
    try {
      const read = async () => readMatrix(await ctx.get(MATRIX));
      await ctx.cached('matrix', read, (answer) => isWanted() && !isSaving && paint(answer));
      if (isWanted()) fill(trouble);
    } catch (failure) {
      if (!isWanted()) return;
      const why = errorText(failure, t('acc_perms_load_failed'));
      if (matrix) return void fill(trouble, oldNote(why, load));
      fill(trouble, failedNote(new Error(why), load));
      showFailed(true);
    }
  }

  /** Saves all staged changes, then reads the data again, so that the grids show what the platform really holds. */
  async function saveAll() {
    if (!matrix || isSaving || !countOf(staged)) return;
    isSaving = true;
    frame.node.inert = discard.disabled = true; // changes made during the save would be lost
    fill(save, t('saving'));
    const part = { failing: '' };
    const sent = structuredClone(staged);
    const before = matrix;
    try {
      await copy.send(() => saveStaged(ctx, before, sent, part).finally(() => copy.change(sent)));
      ctx.toast(t('acc_saved'), 'ok');
    } catch (failure) {
      const words =
        part.failing === 'acc_perms_share_failed' ? 'acc_perms_share_failed' : 'acc_perms_save_failed';
      ctx.toastFailure(failure, errorText(failure, t(words)));
    }
    if (ctx.signal.aborted) return;
    const left = sent;
    matrix = withSaved(matrix, staged, left);
    staged = left;
    isSaving = false;
    frame.node.inert = discard.disabled = false;
    fill(save, t('save_changes'));
    paint(matrix); // shows the saved values until `load` has read them again
    ctx.forget('matrix');
    await load();
  }

  root.append(h('.ns-page.wide.perm', h('div', trouble, frame.node), bar));
  void load();
  void system.load();
  return {
    refresh() {
      ctx.forget('matrix');
      return Promise.all([load(), system.load()]);
    },
    placeOf() {
      const at = frame.current();
      const label = t(`acc_perms_tab_${at as Topic | 'editors' | 'log'}`);
      const app = at === 'editors' || at === 'log' ? system.appName() : '';
      return [label, app].filter(Boolean).join(' › ');
    },
  };
}

/** The matrix after a save; `left` is the part of `staged` that wasn't saved. */
function withSaved(matrix: Matrix, staged: ReturnType<typeof nothingStaged>, left: typeof staged): Matrix {
  const saved = structuredClone(matrix);
  for (const [agent, values] of Object.entries(staged.capabilities))
    if (!left.capabilities[agent]) saved.capState[agent] = { ...saved.capState[agent], ...values };
  for (const group of saved.groups)
    if (!(group.jid in left.groups)) group.handler = staged.groups[group.jid] ?? group.handler;
  for (const connection of saved.connections)
    for (const [agent, isShared] of Object.entries(
      left.grants[connection.id] ? {} : (staged.grants[connection.id] ?? {}),
    ))
      connection.granted = [...connection.granted.filter((id) => id !== agent), ...(isShared ? [agent] : [])];
  return saved;
}
