import { badge, fill, h } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import type { DriveImport } from '../routes/index.ts';
import type { sheetLife } from '../sheet-life.ts';
import { has, t } from '../words.ts';

const POLL_MS = 1600;
const FAILURES_TOLD = 5;
const final = ['ready', 'failed', 'partial_failed'];

/** Shows the progress of an import until it ends, then runs `onEnd`. */
export function followImport(
  { routes }: Brain,
  batch: string,
  life: ReturnType<typeof sheetLife>,
  box: HTMLElement,
  onEnd: () => unknown,
) {
  const line = h('p.muted', { role: 'status' }, t('importing'));
  const rows = h('ul.panel-rows');
  fill(box, line, rows);
  let failures = 0;

  async function poll() {
    const state = await routes.readImport(batch).catch(() => undefined);
    failures = state ? 0 : failures + 1;
    if (failures >= FAILURES_TOLD) line.textContent = t('no_news');
    if (!state || life.signal.aborted) return;
    show(state);
    if (!final.includes(state.status)) return;
    stop();
    onEnd();
  }

  function show({ completed_count: done, total_count: total, failed_count: failed, items }: DriveImport) {
    line.textContent = t('import_progress', { done, total, failed });
    fill(
      rows,
      items.map(({ name, status }) => {
        const tone = status === 'ready' ? 'ok' : status === 'failed' ? 'bad' : 'warn';
        const key = `doc_${status}`;
        return h('li.panel-row', h('.set-text', h('bdi', name)), badge(has(key) ? t(key) : status, tone));
      }),
    );
  }

  const stop = life.every(POLL_MS, poll, { whileHidden: true });
}
