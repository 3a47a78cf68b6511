// The diagnostics, which the owner can pass on to support. All values are read again each time the panel is opened.
import './diagnostics.css';
import type { DiagnosticsRecord } from '../../../../shared/records/problem.ts';
import { failureLine } from '../../../controls/fields.ts';
import { failedNote, loadingNote } from '../../../controls/load-notes.ts';
import { button, el } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t } from '../../../words/lookup.ts';
import { copyText } from '../../../shared/copy-text.ts';
import { openPanel } from '../layout/index.ts';
import { reauthorizeButton } from './device-state.ts';
import { diagnosticRows } from './diagnostic-rows.ts';
import { problemsSection } from './problems.ts';
import { sectionWith } from './section.ts';

/** Opens the diagnostics. `unknownEvents` are events of runs whose type the chat doesn't know. */
export async function openDiagnostics(unknownEvents: readonly object[]) {
  const openAgain = () => openDiagnostics(unknownEvents);
  const body = openPanel('diagnostics');
  body.append(loadingNote('diagnostics'));
  try {
    const [record, problems] = await Promise.all([qv2.diagnostics(), qv2.crashList().catch(() => undefined)]);
    const panel = el('div', 'diagnostics');
    if (record.device.revoked) panel.append(revokedSection());
    panel.append(rowList(record));
    if (problems) panel.append(problemsSection(problems.entries, openAgain));
    panel.append(recordSection(JSON.stringify({ ...record, unknown_events: unknownEvents }, null, 2)));
    body.replaceChildren(panel);
  } catch (failure) {
    body.replaceChildren(failedNote(failure, openAgain));
  }
}

function rowList(record: DiagnosticsRecord) {
  const list = el('dl', 'diag-rows');
  for (const [label, value] of diagnosticRows(record))
    list.append(
      el('dt', '', () => t(label)),
      Object.assign(el('dd', '', value), { dir: 'ltr' }),
    );
  return list;
}

function revokedSection() {
  const status = failureLine();
  const section = sectionWith('device_revoked_title', 'device_revoked_body', reauthorizeButton(status));
  section.classList.add('diag-revoked');
  section.append(status);
  return section;
}

function recordSection(text: string) {
  const block = Object.assign(el('pre', 'diag-record', text), { dir: 'ltr', tabIndex: 0 });
  const status = failureLine();
  const copy = button(
    'diag-copy',
    () => t('copy'),
    async () => {
      const copied = await copyText(text);
      localize(copy, () => t(copied ? 'copied' : 'copy'));
      localize(status, () => (copied ? '' : t('diag_copy_failed')));
      if (!copied) getSelection()?.selectAllChildren(block);
    },
  );
  const section = sectionWith('diag_record', 'diag_record_hint', copy);
  section.append(status, block);
  return section;
}
