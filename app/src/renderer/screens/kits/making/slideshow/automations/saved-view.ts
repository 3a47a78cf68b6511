// The saved automations: when each runs next, how its runs ended, and what can be done with it.
import { badge, fmtDate, h } from '../../../../host/index.ts';
import { firstRows, grownList } from '../../../../../shared/long-list.ts';
import { rowsById, type LiveRow } from '../../../../../shared/rows-by-id.ts';
import { networkLabel } from '../../../../../shared/network-names.ts';
import { formatNumber, joined } from '../../../../../words/figures.ts';
import { inOwnDirection } from '../../../../../words/isolate.ts';
import { button } from '../../elements.ts';
import { livePart } from '../../live-part.ts';
import { nameOf } from '../vocabulary.ts';
import { t } from '../words.ts';
import { choiceCombinations } from './configuration.ts';
import type { Planner } from './planner.ts';
import { outcomesOf, runStatus, type Automation, type Run, type Target } from './records.ts';
import { intervalOf } from './schedule.ts';

const statusWord = (status: string) => {
  const { word } = runStatus(status);
  return word ? t(word) : status;
};

function everyWords(minutes: number) {
  const { every, unit } = intervalOf(minutes);
  if (every === 1 && unit !== 'minutes')
    return t(unit === 'days' ? 'cr_gr_au_every_day' : 'cr_gr_au_every_hour');
  return t(`cr_gr_au_every_${unit}`, { count: formatNumber(every) });
}

/** `onEdit` scrolls to the form, which holds the automation by then. */
export function savedView(planner: Planner, onEdit: () => void) {
  const { state, ctx } = planner;

  function facts(item: Automation): string[] {
    const { configuration, minutes, recentRuns, noteCount } = item;
    const [latest] = recentRuns;
    return [
      configuration
        ? t('cr_gr_au_combinations', { count: formatNumber(choiceCombinations(configuration)) })
        : t('cr_gr_au_legacy'),
      everyWords(minutes),
      latest ? `${t('cr_gr_au_latest')} ${statusWord(latest.status)}` : '',
      noteCount > 0 ? t('cr_gr_au_memory_notes', { count: noteCount }) : '',
    ].filter(Boolean);
  }

  function destination(id: string) {
    const account = state.readiness?.accounts.find((one) => one.id === id);
    return account ? `${inOwnDirection(account.name)} (${networkLabel(account.platform)})` : id;
  }

  function textsOf(item: Automation) {
    const { isActive, nextRun, destinations, publish, timezone, notes, recentRuns, lastError, runCount } =
      item;
    const { enabled, start_time, end_time, action } = publish.sleep_mode;
    const wrong = recentRuns[0]?.error || lastError;
    const next = nextRun ? `${t('cr_gr_au_next_run')} ${fmtDate(nextRun)}` : t('cr_gr_au_next_unset');
    return [
      h(
        '.ns-row',
        h('h4.ns-grow', { dir: 'auto', 'data-row-name': '' }, item.name),
        isActive ? h('span.ns-faint', next) : badge(t('cr_gr_au_paused')),
      ),
      h('p.ns-faint', joined(...facts(item))),
      destinations.length > 0 &&
        h('p.ns-faint', `${t('cr_gr_au_publishing_to')} ${joined(...destinations.map(destination))}`),
      enabled &&
        h(
          'p.ns-faint',
          `${t('cr_gr_au_sleep')} \u2066${start_time}–${end_time}\u2069 · ${timezone} · ${t(
            action === 'auto_publish' ? 'cr_gr_au_auto_publish' : 'cr_gr_au_skip_run',
          )}`,
        ),
      runCount > 0 &&
        h(
          '.ns-row.au-outcomes',
          badge(t('cr_gr_au_runs', { count: runCount })),
          outcomesOf(item).map(({ word, tone, count }) => badge(`${count} ${t(word)}`, tone)),
        ),
      notes.length > 0 && h('p.ns-faint', `${t('cr_gr_au_latest_learning')} `, h('bdi', notes.at(-1)!.text)),
      !!wrong && h('p.ck-error', { dir: 'auto' }, wrong),
    ];
  }

  function acts(item: Automation) {
    const { isActive, runCount, recentRuns } = item;
    const preview = recentRuns[0]?.previewUrl;
    const { isOpen } = planner.runs.of(item);
    const small = { small: true, disabled: state.isBusy };
    const history = button(
      `${t('cr_gr_au_history')}${runCount > 0 ? ` (${runCount})` : ''}`,
      () => planner.runs.toggle(item),
      { icon: 'clock', small: true },
    );
    history.ariaExpanded = String(isOpen);
    return h(
      '.ns-row.ss-acts',
      history,
      button(
        t('edit'),
        async () => {
          if (await planner.startEdit(item)) onEdit();
        },
        { ...small, icon: 'edit' },
      ),
      button(
        t('ck_duplicate'),
        async () => {
          if (await planner.duplicate(item)) onEdit();
        },
        { ...small, icon: 'copy' },
      ),
      preview &&
        button(t('cr_gr_au_latest_preview'), () => ctx.openOutside(ctx.absolute(preview)), {
          icon: 'external',
          small: true,
        }),
      button('', () => planner.runNow(item), { ...small, icon: 'play', title: t('cr_gr_au_run_now') }),
      button('', () => planner.setActive(item, !isActive), {
        ...small,
        icon: isActive ? 'pause' : 'power',
        title: t(isActive ? 'pause' : 'resume'),
      }),
      button('', () => planner.remove(item), { ...small, icon: 'trash', title: t('cr_gr_au_delete') }),
    );
  }

  const link = (address: string, word: Parameters<typeof t>[0]) =>
    address &&
    button(t(word), () => ctx.openOutside(ctx.absolute(address)), { icon: 'external', small: true });

  function targetLine({ name, platform, outcome, status, error, url }: Target) {
    const mark = { failed: '✕', published: '✓', open: '…' }[outcome];
    return h(
      '.ns-row',
      h(
        'span',
        { class: outcome === 'failed' ? 'ck-error' : 'ns-faint' },
        `${mark} `,
        h('bdi', name),
        platform && ` (${networkLabel(platform)})`,
        status && ` · ${statusWord(status)}`,
        error && [' · ', h('bdi', error)],
      ),
      outcome === 'published' && link(url, 'ck_open_post'),
    );
  }

  function runRow(run: Run) {
    const { title, slideshowId, createdAt, slides, visualStyle, targets, quiet, error } = run;
    const unnamed = slideshowId ? `${t('cr_gr_au_slideshow')} #${slideshowId}` : t('cr_gr_au_no_slideshow');
    return h(
      'li.au-run',
      { dataset: { id: run.id } },
      h(
        '.ns-row',
        h('strong.ns-grow', { dir: 'auto', 'data-row-name': '' }, title || unnamed),
        badge(statusWord(run.status), runStatus(run.status).tone),
      ),
      h('p.ns-faint', joined(fmtDate(createdAt), slides > 0 && t('cr_gr_au_n_slides', { count: slides }))),
      visualStyle && h('p.ns-faint', `${t('cr_gr_au_selected_design')} ${nameOf('vs', visualStyle)}`),
      targets.map(targetLine),
      quiet &&
        h(
          'p.ns-faint',
          joined(
            t(quiet.isPublished ? 'cr_gr_au_sleep_auto_ran' : 'cr_gr_au_sleep_skipped_ran'),
            quiet.timezone,
          ),
        ),
      error && h('p.ck-error', { dir: 'auto' }, error),
      (run.previewUrl || run.postUrl) &&
        h(
          '.ns-row.ss-acts',
          link(run.previewUrl, 'cr_gr_au_view_slideshow'),
          link(run.postUrl, 'cr_gr_au_open_published'),
        ),
    );
  }

  function runsList(item: Automation) {
    const { isOpen, isLoading, runs = [], total } = planner.runs.of(item);
    if (!isOpen) return null;
    if (!runs.length)
      return h(
        'p.ns-faint',
        { role: 'status' },
        t(isLoading ? 'cr_gr_au_runs_loading' : 'cr_gr_au_runs_none'),
      );
    const left = total - runs.length;
    return [
      h('ol.ss-items', runs.map(runRow)),
      left > 0 &&
        button(t('cr_gr_au_load_more', { count: left }), () => planner.runs.load(item, true), {
          kind: 'plain',
          small: true,
          disabled: isLoading,
        }),
    ];
  }

  function row(first: Automation): LiveRow<Automation> {
    let item = first;
    const about = livePart(
      'ns-stack',
      () => [item, state.readiness?.accounts],
      () => textsOf(item),
    );
    const buttons = livePart(
      '',
      () => [item, state.isBusy, planner.runs.of(item).isOpen],
      () => acts(item),
    );
    const runs = livePart(
      'ns-stack',
      () => planner.runs.of(item),
      () => runsList(item),
    );
    return {
      row: h('li.ns-card.ns-stack', { tabIndex: -1 }, about.node, buttons.node, runs.node),
      update(next) {
        item = next;
        for (const part of [about, buttons, runs]) part.update();
      },
    };
  }

  const list = h('ol.ss-items', { tabIndex: -1 });
  const rows = rowsById(list, row, list);
  const shown = grownList(list, rows.show, firstRows(8));
  const node = h(
    'section.ns-stack',
    { ariaLabel: t('cr_gr_au_saved_title') },
    h('h3', t('cr_gr_au_saved_title')),
    list,
  );
  function update() {
    node.hidden = !state.automations.length;
    shown.show(state.automations);
    rows.updateShown(state.automations);
  }
  planner.onPaint(update);
  update();
  return node;
}
