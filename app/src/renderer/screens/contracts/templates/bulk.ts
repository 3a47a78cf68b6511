// Makes a draft for each row of a customer spreadsheet. The file is read here and checked by the platform.
import { route } from '../../../../shared/platform-path.ts';
import { textOfFile } from '../../../../shared/table-text.ts';
import { openCopy } from '../../../controls/working-copy.ts';
import { button, download, field, h, livePart, pickFiles, select } from '../../kits/making/index.ts';
import { newId } from '../editor/state.ts';
import { errorWords, problem } from '../errors.ts';
import { muted } from '../parts.ts';
import type { Template } from '../records.ts';
import type { RowAnswer } from '../routes.ts';
import type { Shell } from '../shell.ts';
import { t } from '../words.ts';
import { parseCsv, type Sheet } from './csv-reader.ts';
import { csvEntries, csvExample, csvTargets, firstMapping, type Mapping, type Target } from './mapping.ts';

const LARGEST = 1_048_576;

async function textOf(file: File): Promise<string> {
  if (file.size > LARGEST) throw problem('bulk_file_too_large');
  return textOfFile(new Uint8Array(await file.arrayBuffer()));
}

interface Work {
  sheet?: Sheet;
  mapping: Mapping;
  preview?: { rows: RowAnswer[]; revision: number };
  results?: RowAnswer[];
  requestKey: string;
}

export function bulkWizard(shell: Shell, template: () => Template): HTMLElement {
  const { api } = shell;
  // kept while the window is open, since the results of creating the drafts are stored nowhere else
  const work = shell.ctx.host.begun<Work>(`bulk:${template().id}`, { mapping: {}, requestKey: newId() });
  /** Stores the chosen file and its columns, so that they are still there after the window was closed. */
  const copy = openCopy<Partial<Pick<Work, 'sheet' | 'mapping' | 'requestKey'>>>(
    shell.ctx.host.copyOf(
      'template',
      `${template().id}/spreadsheet`,
      route`/api/contracts/templates/${template().id}/versions`,
    ),
    {},
  );
  if (!work.sheet) Object.assign(work, copy.value());
  function keep() {
    const { sheet, mapping, requestKey } = work;
    if (sheet && !work.results) copy.change({ sheet, mapping, requestKey });
    else copy.end();
  }
  const targets = () => csvTargets(template());
  const entries = () => csvEntries(template(), targets(), work.sheet!, work.mapping);
  const canMake = () => shell.canEdit() && !template().archived;

  /** Begins with another file. Its new request key tells the platform that this isn't the earlier request, repeated. */
  function begin(next?: Sheet) {
    work.sheet = next;
    work.mapping = next ? firstMapping(targets(), next) : {};
    work.preview = work.results = undefined;
    work.requestKey = newId();
    keep();
    part.update();
  }

  const upload = () =>
    shell.attempt(async () => {
      const file = await pickFiles('.csv,text/csv');
      if (file) begin(parseCsv(await textOf(file)));
    });
  const sample = () =>
    download(
      new Blob([csvExample(template(), targets())], { type: 'text/csv;charset=utf-8' }),
      'customers-example.csv',
    );
  const validate = () =>
    shell.attempt(async () => {
      const key = work.requestKey;
      const answer = await api.previewRows(template().id, entries());
      if (key !== work.requestKey) return;
      work.preview = answer;
      part.update();
    });
  const create = () =>
    shell.attempt(async () => {
      if (!work.preview) return;
      const key = work.requestKey;
      const answer = await api.createRows(template().id, entries(), key, work.preview.revision);
      if (key !== work.requestKey) return;
      work.results = answer;
      keep();
      part.update();
      await shell.reload();
    });

  function steps() {
    const current = !work.sheet ? 0 : work.preview ? 2 : 1;
    return h(
      'ol.ct-steps',
      ['Upload', 'Map columns', 'Review and create'].map((word, at) =>
        h('li', { 'aria-current': at === current && 'step', class: at === current && 'done' }, t(word)),
      ),
    );
  }

  const uploadView = () => [
    h(
      '.ns-row',
      button(t('Upload CSV spreadsheet'), upload, { kind: 'plain', icon: 'file', disabled: !canMake() }),
      button(t('Download sample spreadsheet'), sample),
    ),
    muted(t('Save an Excel sheet as CSV. Up to 200 customers per file.')),
  ];

  function labelOf({ kind, label }: Target): string {
    if (kind === 'title') return t('Contract title (optional)');
    return `${label} · ${t({ name: 'Name', email: 'Email', field: 'Field value' }[kind])}`;
  }

  function mappingView({ headers, rows }: Sheet) {
    const isReady = !!work.preview && work.preview.rows.every(({ error }) => !error);
    const options = [
      { value: '', label: t('No column') },
      ...headers.map((header, at) => ({ value: String(at), label: `${at + 1}. ${header}` })),
    ];
    return [
      h('p', t('customers in file', { n: rows.length })),
      h(
        '.ct-fields',
        targets().map((target) => {
          const chosen = work.mapping[target.key] ?? '';
          const box = select(options, chosen);
          box.onchange = () => {
            work.mapping = { ...work.mapping, [target.key]: box.value };
            work.preview = undefined;
            work.requestKey = newId();
            keep();
            part.update();
          };
          const example = chosen && `${t('Example')}: ${rows[0]?.[Number(chosen)] ?? ''}`;
          return field(labelOf(target), box, example || undefined);
        }),
      ),
      work.preview && (isReady ? readyRows(work.preview.rows) : refusedRows(work.preview.rows)),
      h(
        '.ns-row',
        button(t('Replace file'), () => begin(), { kind: 'plain' }),
        isReady
          ? button(t('Create drafts'), create, { kind: 'primary', disabled: !canMake() })
          : button(t('Validate all rows'), validate, { kind: 'primary', disabled: !canMake() }),
      ),
    ];
  }

  const readyRows = (rows: RowAnswer[]) => [
    h('p.ck-ok', t('All rows are validated and ready to create drafts.')),
    h(
      'ul.ct-lines',
      rows.slice(0, 5).map(({ index, title }) => h('li', `${index + 1}. `, h('bdi', title))),
    ),
  ];
  /** The row number in the spreadsheet, where the first customer is in row 2. */
  const rowName = (index: number) => `${t('Row')} ${index + 2}:`;
  const refusedRows = (rows: RowAnswer[]) => [
    h('p.ck-warn', t('Correct the indicated rows in the file and upload it again.')),
    h(
      'ul.ct-lines',
      rows
        .filter(({ error }) => error)
        .map(({ index, error }) => h('li', `${rowName(index)} ${errorWords(error)}`)),
    ),
  ];

  const resultsView = (rows: RowAnswer[]) => [
    h('h4', t('Creation results')),
    h(
      'ul.ct-lines',
      rows.map(({ index, id, error }) =>
        h(
          'li',
          h('span', { 'data-row-name': '' }, rowName(index)),
          ' ',
          id ? button(t('Open draft'), () => shell.openDetail(id), { small: true }) : errorWords(error),
        ),
      ),
    ),
    h(
      'div',
      button(t('Upload another spreadsheet'), () => begin(), { kind: 'plain' }),
    ),
  ];

  const part = livePart(
    'ns-stack',
    () => [work.sheet, work.mapping, work.preview, work.results, canMake()],
    () => [
      muted(t('Each row creates a separate draft. Invitations are never sent automatically.')),
      steps(),
      work.results ? resultsView(work.results) : work.sheet ? mappingView(work.sheet) : uploadView(),
    ],
  );

  return part.node;
}
