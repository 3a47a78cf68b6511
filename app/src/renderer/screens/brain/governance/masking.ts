// Masks sensitive passages in one or several sources: the platform finds them, the owner chooses which to mask.
import { busyButton } from '../../../controls/busy-button.ts';
import { loadingNote } from '../../../controls/load-notes.ts';
import { button } from '../../../shared/element.ts';
import { errorText, fill, h, type Child } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import type { OpenNotebook } from '../notebook/open-notebook.ts';
import { sourceName } from '../notebook/source-facts.ts';
import type { Findings, Search, Source } from '../routes/index.ts';
import { sheetLife } from '../sheet-life.ts';
import { has, t } from '../words.ts';
import { findingRow } from './finding-row.ts';

const POLL_MS = 1600;
const FAILURES_TOLD = 5;
const finalStatuses = ['report_ready', 'failed', 'partial_failed', 'applied', 'reverted'];

interface Found {
  run: string;
  status: string;
  findings: Findings;
}

export function openMasking(brain: Brain, book: OpenNotebook, sources: Source[]) {
  const { ctx, box, routes } = brain;
  const [single] = sources.length === 1 ? sources : [];
  const instructions = h('textarea', {
    rows: 3,
    dir: 'auto',
    placeholder: t('redact_instructions_hint'),
    ariaLabel: t('redact_by_instructions'),
  });
  const keepOriginal = h('input', { type: 'checkbox', checked: true });
  const result = h('.ns-stack', { ariaLive: 'polite' });

  const sheet = ctx.sheet({
    over: box,
    title: single ? t('redact_title', { name: sourceName(single) }) : t('scan_title', { n: sources.length }),
    body: h(
      '.ns-stack',
      h('p.muted', t('redact_intro')),
      h('label.brain-choice', keepOriginal, t('keep_original')),
      h(
        '.ns-row',
        busyButton('primary', t('find_sensitive'), () => search({ mode: 'recommend' })),
      ),
      h('label.field', h('span', t('redact_by_instructions')), instructions),
      h('.ns-row', busyButton('', t('find_by_instructions'), searchByInstructions)),
      result,
    ),
    keeps: {
      ...ctx.copyOf('masking', sources.map(({ id }) => id).join()),
      ...{ isRecord: false, fields: { instructions, keepOriginal } },
    },
  });
  const life = sheetLife(sheet);
  const begin = life.newest();

  function searchByInstructions() {
    const text = instructions.value.trim();
    if (!text) return instructions.focus();
    return search({ mode: 'instructions', instructions: text });
  }

  async function search(how: Search) {
    const isWanted = begin();
    // for several sources, the platform is told before the search whether to keep the originals, so the box is disabled
    keepOriginal.disabled = !single;
    fill(result, waiting(t('scanning')));
    try {
      const found = single ? await findInOne(single, how) : await scan(how, isWanted);
      if (isWanted()) show(found);
    } catch (failure) {
      if (!isWanted()) return;
      keepOriginal.disabled = false;
      fill(result, h('p.write-why', { role: 'alert' }, errorText(failure, t('scan_failed'))));
    }
  }

  async function findInOne({ id }: Source, how: Search): Promise<Found> {
    const { run, findings } = await routes.findIn(book.id, id, how);
    return { run, status: 'report_ready', findings: new Map([[id, findings]]) };
  }

  async function scan(how: Search, isWanted: () => boolean): Promise<Found> {
    const ids = sources.map(({ id }) => id);
    const run = await routes.beginScan(book.id, ids, how, keepOriginal.checked);
    for (let failures = 0; ;) {
      await life.pause(POLL_MS);
      if (!isWanted()) return { run, status: '', findings: new Map() };
      const state = await routes.readRun(book.id, run).catch(() => undefined);
      failures = state ? 0 : failures + 1;
      if (state && finalStatuses.includes(state.status)) return { run, ...state };
      if (!isWanted()) continue;
      const known = state && statusWords(state.status);
      fill(
        result,
        waiting(failures >= FAILURES_TOLD ? t('no_news') : [t('scanning'), known].filter(Boolean).join(' ')),
      );
    }
  }

  function show({ run, status, findings }: Found) {
    const ticked = new Map(
      [...findings].map(([source, found]) => [
        source,
        new Set(found.filter(({ canApply }) => canApply).map(({ id }) => id)),
      ]),
    );
    const count = [...findings.values()].flat().length;
    const canApply = ['report_ready', 'partial_failed'].includes(status) && count > 0;
    const apply = () =>
      end(t('redaction_applied'), () => {
        const chosen = Object.fromEntries([...ticked].map(([source, ids]) => [source, [...ids]]));
        return single
          ? routes.applyTo(book.id, single.id, run, chosen[single.id] ?? [], keepOriginal.checked)
          : routes.applyRun(book.id, run, chosen);
      });
    fill(
      result,
      !single && h('p.muted', statusWords(status)),
      [...findings].map(([id, found]) =>
        h(
          'section.ns-stack',
          !single && h('h3', { dir: 'auto' }, nameOf(id)),
          found.length
            ? found.map((finding) => findingRow(finding, ticked.get(id)!))
            : h('p.ns-faint', t('no_findings')),
        ),
      ),
      status === 'applied' &&
        busyButton('', t('revert'), () => end(t('reverted'), () => routes.revertRun(book.id, run))),
      h(
        '.ns-row',
        canApply && busyButton('primary', t('apply_redaction'), apply),
        !single && button('ghost', t('new_scan'), startOver),
      ),
    );
  }

  function startOver() {
    begin();
    keepOriginal.disabled = false;
    fill(result);
    keepOriginal.focus();
  }

  const nameOf = (id: string) => {
    const source = sources.find((one) => one.id === id);
    return source ? sourceName(source) : id;
  };

  const end = (told: string, act: () => Promise<unknown>) =>
    brain.attempt(async () => {
      await act();
      ctx.toast(told, 'ok');
      sheet.close();
      await book.reload();
    });
}

const waiting = (text: Child) => {
  const note = loadingNote();
  fill(note.lastElementChild!, text);
  return note;
};

function statusWords(status: string) {
  const key = `run_status_${status}`;
  return has(key) ? t(key) : status;
}
