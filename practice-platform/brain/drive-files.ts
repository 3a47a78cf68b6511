// Sample files in an owner's Google Drive, in folders up to seven levels deep, and importing them into a notebook.
import { randomUUID } from 'node:crypto';
import type { Connections } from '../connections/connections.ts';
import { Refusal, timeIn, type Call, type Routes } from '../server/routes.ts';
import { addSource, statusOf, type Source } from './records.ts';
import type { BrainLookup } from './brain-lookup.ts';

interface Item {
  id: string;
  name: string;
  parent: string;
  is_folder: boolean;
  can_import: boolean;
  size: number;
}

const item = (parent: string, name: string, more: Partial<Item> = {}): Item => ({
  id: `drive-${`${parent}-${name}`.replace(/^drive-/, '').replace(/[^\p{L}\p{N}]+/gu, '-')}`,
  name,
  parent,
  is_folder: false,
  can_import: true,
  size: 2400 + name.length * 713,
  ...more,
});
const folder = (parent: string, name: string) => item(parent, name, { is_folder: true, size: 0 });

function allItems() {
  const invoices = folder('', 'Invoices');
  const photos = folder('', 'Photos');
  const items = [
    invoices,
    photos,
    item('', 'Bakery plan.docx'),
    item('', 'תקציב שנתי.csv'),
    item('', 'Broken scan.pdf'),
    item(photos.id, 'Shop front.png', { can_import: false, size: 2_400_000 }),
    item(photos.id, 'Captions.txt'),
    ...Array.from({ length: 130 }, (_, at) => item(invoices.id, `Invoice ${1001 + at}.pdf`)),
  ];
  let parent = folder('', 'Archive');
  items.splice(2, 0, parent);
  for (const year of [2025, 2024, 2023, 2022, 2021, 2020]) {
    items.push(item(parent.id, `Notes ${year}.txt`));
    items.push((parent = folder(parent.id, String(year))));
  }
  items.push(item(parent.id, 'Deepest.txt'));
  return items;
}

export function driveFileRoutes(
  { accountOf, brainOf, notebookOf }: BrainLookup,
  { store }: Connections,
): Routes {
  const items = allItems();
  const imports = new Map<string, Source[]>();

  /** Checks that the call names a brain to import into, and that Google Drive is connected. */
  function checkConnected(call: Call) {
    brainOf(call);
    const drive = store.providersOf(accountOf(call).id).google_drive;
    if (!drive?.connected) throw new Refusal(409, 'Google Drive is not connected');
  }

  return {
    'GET /api/connections/google-drive/files': (call) => {
      checkConnected(call);
      const of = (name: string) => call.query.get(name) ?? '';
      const wanted = of('q').toLowerCase();
      const found = items.filter(
        ({ parent, name }) => parent === of('folder_id') && name.toLowerCase().includes(wanted),
      );
      const from = Number(of('page_token'));
      const to = from + (Number(of('page_size')) || 50);
      const files = found.slice(from, to).map((one) => ({ ...one, modified: timeIn(-24 * one.name.length) }));
      return { body: { files, nextPageToken: to < found.length ? String(to) : undefined } };
    },
    'POST /api/connections/google-drive/import': (call) => {
      checkConnected(call);
      const notebook = notebookOf(call, call.body.notebook_id);
      const ids = call.body.file_ids as string[];
      if (ids.length > 100) throw new Refusal(422, 'Import at most 100 files at a time.');
      const chosen = items.filter((one) => ids.includes(one.id) && one.can_import && !one.is_folder);
      const id = randomUUID();
      imports.set(
        id,
        chosen.map(({ name }) =>
          addSource(notebook, name, '', Buffer.from(`${name}\nImported from Google Drive.\n`)),
        ),
      );
      return { body: { batch: { id } } };
    },
    'GET /api/connections/google-drive/imports/{batch}': (call) => {
      const sources = imports.get(call.ids.batch ?? '');
      if (!sources) throw new Refusal(404, 'Import not found');
      const statuses = sources.map(statusOf);
      const count = (status: string) => statuses.filter((one) => one === status).length;
      const isOver = count('ready') + count('failed') === sources.length;
      return {
        body: {
          status: !isOver ? 'processing' : count('failed') ? 'partial_failed' : 'ready',
          completed_count: count('ready'),
          failed_count: count('failed'),
          total_count: sources.length,
          items: sources.map(({ id, name }, at) => ({
            source_id: id,
            source_name: name,
            status: statuses[at],
          })),
        },
      };
    },
  };
}
