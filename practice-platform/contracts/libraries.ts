// What a workspace stores for reuse: contacts, saved filters, clauses with revisions, and lists of options for fields
// in which the signer chooses.
import Papa from 'papaparse';
import { randomUUID } from 'node:crypto';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';
import type { Desk } from './desk.ts';
import { openZip, plain } from './documents.ts';
import { clone, type Versioned, type Workspace } from './records.ts';

const BASE = '/api/contracts';

export function libraryRoutes(desk: Desk): Routes {
  const { allowed } = desk;

  function assetOf(call: Call, { assets }: Workspace) {
    const asset = assets.find(({ id, kind }) => id === call.ids.asset && kind === call.ids.kind);
    if (!asset) throw new Refusal(404, 'Item not found');
    if (call.body.revision !== asset.revision) throw new Refusal(409, 'document_changed_reload');
    return asset;
  }

  /** The routes for clauses or for lists of options, whose earlier revisions are kept. */
  function versioned<Content extends object>(
    name: 'clauses' | 'option-lists',
    entriesOf: (workspace: Workspace) => Versioned<Content>[],
    read: (body: Record<string, unknown>) => Content,
  ): Routes {
    const path = `${BASE}/workspaces/{wid}/${name}`;
    const find = (call: Call, right: 'view' | 'edit') => {
      const entry = entriesOf(allowed(call, right)).find(({ id }) => id === call.ids.id);
      if (!entry) throw new Refusal(404, 'Item not found');
      return entry;
    };
    const listed = ({ versions, ...rest }: Versioned<Content>) => rest;
    return {
      [`GET ${path}`]: (call) => {
        const archived = call.query.get('archived') === 'true';
        const own = entriesOf(allowed(call, 'view')).filter((one) => one.archived === archived);
        return { body: own.map(listed) };
      },
      [`GET ${path}/{id}`]: (call) => ({ body: listed(find(call, 'view')) }),
      [`GET ${path}/{id}/versions`]: (call) => {
        const before = Number(call.query.get('before')) || Infinity;
        const { versions } = find(call, 'view');
        return { body: versions.filter(({ revision }) => revision < before).slice(0, 50) };
      },
      [`POST ${path}`]: (call) => {
        const content = read(call.body);
        const entry = {
          ...content,
          id: randomUUID(),
          archived: false,
          revision: 1,
          versions: [{ ...clone(content), revision: 1 }],
        };
        entriesOf(allowed(call, 'edit')).push(entry);
        return { body: listed(entry) };
      },
      [`PUT ${path}/{id}`]: (call) => {
        const entry = find(call, 'edit');
        const { revision, restore_revision, archived } = call.body;
        if (revision !== entry.revision) throw new Refusal(409, 'document_changed_reload');
        const earlier = entry.versions.find((one) => one.revision === restore_revision);
        const { revision: _old, ...restored } = earlier ?? { revision: 0 };
        const content = earlier ? (restored as Content) : read(call.body);
        Object.assign(entry, content, { revision: entry.revision + 1 });
        if (archived !== undefined) entry.archived = !!archived;
        entry.versions.unshift({ ...clone(content), revision: entry.revision });
        return { body: listed(entry) };
      },
    };
  }

  return {
    [`GET ${BASE}/workspaces/{wid}/assets/{kind}`]: (call) => ({
      body: allowed(call, 'view').assets.filter(({ kind }) => kind === call.ids.kind),
    }),
    [`POST ${BASE}/workspaces/{wid}/assets/{kind}`]: (call) => {
      const { assets } = allowed(call, 'edit');
      if (assets.length >= 500) throw new Refusal(422, 'library_limit');
      const { name, payload } = call.body;
      const asset = {
        id: randomUUID(),
        kind: call.ids.kind ?? '',
        name: asText(name),
        payload,
        revision: 1,
      };
      assets.push(asset);
      return { body: asset };
    },
    [`PUT ${BASE}/workspaces/{wid}/assets/{kind}/{asset}`]: (call) => {
      const asset = assetOf(call, allowed(call, 'edit'));
      const { name, payload } = call.body;
      return { body: Object.assign(asset, { name: asText(name), payload, revision: asset.revision + 1 }) };
    },
    [`DELETE ${BASE}/workspaces/{wid}/assets/{kind}/{asset}`]: (call) => {
      const workspace = allowed(call, 'edit');
      workspace.assets.splice(workspace.assets.indexOf(assetOf(call, workspace)), 1);
      return { body: { ok: true } };
    },
    ...versioned(
      'clauses',
      ({ clauses }) => clauses,
      ({ title, category, content }) => {
        if (!asText(title).trim() || !asText(content).trim()) throw new Refusal(422, 'required_field');
        return { title: asText(title), category: asText(category), content: asText(content) };
      },
    ),
    ...versioned(
      'option-lists',
      ({ optionLists }) => optionLists,
      ({ title, options }) => {
        const list = Array.isArray(options) ? options.map(asText) : [];
        if (!asText(title).trim()) throw new Refusal(422, 'title_required');
        return { title: asText(title), options: checkedOptions(list) };
      },
    ),
    [`POST ${BASE}/workspaces/{wid}/option-list-import`]: async (call) => {
      allowed(call, 'edit');
      const { file, column, sheet_index, skip_header } = call.body;
      if (!(file instanceof File)) throw new Refusal(422, 'option_import_format');
      const bytes = Buffer.from(await file.arrayBuffer());
      if (bytes.length > 1_048_576) throw new Refusal(422, 'option_import_too_large');
      const rows = /\.xlsx$/i.test(file.name)
        ? sheetRows(bytes, Number(sheet_index))
        : /\.csv$/i.test(file.name)
          ? Papa.parse<string[]>(bytes.toString().replace(/^\ufeff/, ''), { skipEmptyLines: true }).data
          : undefined;
      if (!rows) throw new Refusal(422, 'option_import_format');
      if (rows.length > 1000) throw new Refusal(422, 'option_import_too_large');
      const cells = rows
        .slice(skip_header === 'true' ? 1 : 0)
        .map((row) => row[Number(column) - 1]?.trim() ?? '');
      const found = [...new Set(cells.filter(Boolean))];
      if (found.some((cell) => cell.startsWith('='))) throw new Refusal(422, 'option_import_formulas');
      if (!found.length) throw new Refusal(422, 'option_import_invalid');
      return { body: { options: checkedOptions(found) } };
    },
  };
}

function checkedOptions(options: string[]) {
  const given = options.map((option) => option.trim()).filter(Boolean);
  const isGood = given.length && given.length <= 100 && new Set(given).size === given.length;
  if (!isGood || given.some(({ length }) => length > 150))
    throw new Refusal(422, 'option_list_values_invalid');
  return given;
}

/** The cell texts of one worksheet. */
function sheetRows(bytes: Buffer, at: number): string[][] {
  const parts = openZip(bytes);
  const read = (name: string) => parts[name] && Buffer.from(parts[name]).toString();
  const sheet = read(`xl/worksheets/sheet${at + 1}.xml`);
  if (!sheet) throw new Refusal(422, 'option_import_invalid');
  if (/<f[ >]/.test(sheet)) throw new Refusal(422, 'option_import_formulas');
  const shared = (read('xl/sharedStrings.xml')?.match(/<si>.*?<\/si>/gs) ?? []).map(plain);
  return (sheet.match(/<row[ >].*?<\/row>/gs) ?? []).map((row) => {
    const cells: string[] = [];
    for (const [, attributes = '', content = ''] of row.matchAll(/<c([^>]*)>(.*?)<\/c>/gs)) {
      const [, letter = ''] = /r="([A-Z])\d/.exec(attributes) ?? [];
      const isText = /t="(s|inlineStr|str)"/.test(attributes);
      if (!isText && /\d/.test(plain(content))) throw new Refusal(422, 'option_import_text_required');
      const text = /t="s"/.test(attributes) ? shared[Number(plain(content))] : plain(content);
      cells[letter ? letter.charCodeAt(0) - 65 : cells.length] = text ?? '';
    }
    return cells;
  });
}
