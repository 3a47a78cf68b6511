// The list of an app's files, with the open file beside it.
import { markOpenRow } from '../../shared/replace-rows.ts';
import { emptyNote, fill, h, loadedView } from '../host/index.ts';
import type { MakingContext } from '../kits/making/index.ts';
import { editor } from './editor.ts';
import type { OpenApp, TabView } from './open-app.ts';
import { unsavedEdits } from './unsaved-edits.ts';
import { t } from './words.ts';

export function filesTab(ctx: MakingContext, app: OpenApp): TabView {
  const edits = unsavedEdits(ctx, app.id);
  const list = h('ul.studio-files', { ariaLabel: t('cr_st_files_label') });
  let rows: HTMLElement[] = [];
  let path = '';

  const file = editor(ctx, app, { edits, onEdit: markEdited, onDeleted });
  const nothingOpen = () => h('p.empty', t('w:code.selectFile'));

  const view = loadedView(ctx.host, {
    load: () => app.routes.files(),
    paint: show,
    failed: t('cr_st_files_failed'),
  });

  function show(found: string[]) {
    // files deleted elsewhere stay listed while they have unsaved edits
    const paths = [...new Set([...found, ...edits.ids()])].sort((one, other) => one.localeCompare(other));
    if (rows.map(({ dataset }) => dataset.path).join('\n') !== paths.join('\n')) {
      rows = paths.map((of) =>
        h(
          'button.list-row',
          { type: 'button', dataset: { path: of }, onclick: () => open(of) },
          h('bdi.studio-paths', { dir: 'ltr' }, of),
        ),
      );
      fill(
        list,
        rows.map((row) => h('li', row)),
      );
    }
    markEdited();
    if (!paths.includes(path)) {
      path = '';
      file.close(paths.length ? nothingOpen() : undefined);
    } else void file.open(path);
    markOpenRow(rows, 'path', path);
    return paths.length ? list : emptyNote(t('w:code.noFiles'));
  }

  function open(chosen: string) {
    path = chosen;
    markOpenRow(rows, 'path', path);
    void file.open(path);
  }

  function markEdited() {
    const edited = new Set(edits.ids());
    for (const row of rows) {
      const isEdited = edited.has(row.dataset.path ?? '');
      row.classList.toggle('edited', isEdited);
      row.ariaDescription = isEdited ? t('cr_st_unsaved') : null;
    }
  }

  function onDeleted(gone: string) {
    if (path === gone) {
      path = '';
      file.close(nothingOpen());
    }
    void view.reload();
  }

  return {
    node: h('.studio-code-panes', h('nav', { ariaLabel: t('cr_st_files_label') }, view.node), file.node),
    refresh: view.reload,
  };
}
