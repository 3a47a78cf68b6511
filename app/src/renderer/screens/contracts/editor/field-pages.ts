// All pages of the documents with the fields on them: placed by a click or Enter, moved and resized by pointer or keys.
import { answerOf } from '../../../../shared/contract-fields.ts';
import { liveRows } from '../../../shared/rows-by-id.ts';
import { h, livePart } from '../../kits/making/index.ts';
import { problem } from '../errors.ts';
import { moved, placedBox, resized, STEP, styleOf } from '../pages/geometry.ts';
import { annotationLayer, pageLoader, type PageView } from '../pages/page-view.ts';
import type { Box, Field } from '../records.ts';
import { typeLabel } from '../code-names.ts';
import { t } from '../words.ts';
import type { Editing } from './editing.ts';
import { documentsOf, newId } from './state.ts';

const ARROWS: Record<string, [dx: number, dy: number]> = {
  ArrowLeft: [-STEP, 0],
  ArrowRight: [STEP, 0],
  ArrowUp: [0, -STEP],
  ArrowDown: [0, STEP],
};

export function fieldPages(editing: Editing) {
  const { shell, editor, edited } = editing;
  const { spec } = editor;
  const loader = pageLoader(shell.pictures);
  const sheets = new Map<string, ReturnType<typeof sheet>>();
  const node = h('.ct-pages');

  function place(page: PageView, document_id: string, at: number, x: number, y: number) {
    if (!page.isShown()) return shell.fail(problem('page_not_shown'));
    if (!editor.assignee) return shell.fail(problem('invalid_field_assignment'));
    const { placeType: type, assignee } = editor;
    const made: Field = {
      id: newId(),
      document_id,
      page: at,
      type,
      recipient_id: assignee,
      label: typeLabel(type),
      required: true,
      ...placedBox(type, x, y),
      ...(answerOf(type) === 'choice' && { options: [t('Option 1'), t('Option 2')] }),
    };
    spec.fields.push(made);
    editor.selected = made.id;
    edited();
    boxOf(made.id)?.focus({ preventScroll: true });
    reveal(made.id);
  }

  /** Scrolls a field into view, since the form of the selected field may cover it now. */
  const reveal = (id: string) => boxOf(id)?.scrollIntoView({ block: 'nearest' });
  const boxOf = (id: string) => node.querySelector<HTMLElement>(`.ct-box[data-id="${CSS.escape(id)}"]`);

  function sheet(document: string, at: number, name: string) {
    const title = `${name} · ${t('Page')} ${at + 1}`;
    const page = loader.pageView(document, at, title);
    const extras = livePart(
      'ct-layer-part',
      () => (spec.annotations ?? []).filter((one) => one.document_id === document && one.page === at),
      () => annotationLayer(spec.annotations, document, at, true),
    );
    const layer = h('.ct-layer-part');
    page.layer.append(extras.node, layer);
    const boxes = liveRows<Field>(layer, ({ id }) => fieldBox(editing, page.node, id), page.node);

    page.node.dataset.tip = t('Select field');
    page.node.onclick = (event) => {
      if ((event.target as Element).closest('.ct-box, .ct-annotation, .ct-page-trouble button')) return;
      const { left, top, width, height } = page.node.getBoundingClientRect();
      if (width && height)
        place(page, document, at, (event.clientX - left) / width, (event.clientY - top) / height);
    };
    page.node.onkeydown = (event) => {
      if (event.key !== 'Enter' || event.target !== page.node) return;
      event.preventDefault();
      // Enter places the field in the middle of the visible part of the page
      const { top, height } = page.node.getBoundingClientRect();
      const from = Math.max(top, 0);
      const to = Math.min(top + height, innerHeight);
      place(page, document, at, 0.36, height ? ((from + to) / 2 - top) / height : 0.5);
    };
    return {
      node: h('figure.ct-sheet', h('figcaption.ns-faint', { dir: 'auto' }, title), page.node),
      forget: page.forget,
      update(fields: Field[]) {
        extras.update();
        // most pages still have the same fields as before, and then updating their boxes is enough
        if (boxes.updateShown(fields) || layer.childElementCount !== fields.length) boxes.show(fields);
      },
    };
  }

  function update() {
    const files = documentsOf(editor);
    const wanted = files.flatMap(({ id, pages, name }) =>
      Array.from({ length: Math.max(1, pages) }, (_, at) => ({ key: `${id} ${at}`, id, at, name })),
    );
    const byPage = new Map<string, Field[]>();
    for (const one of spec.fields) {
      const key = `${one.document_id} ${one.page}`;
      const own = byPage.get(key);
      if (own) own.push(one);
      else byPage.set(key, [one]);
    }
    for (const { key, id, at, name } of wanted) {
      if (!sheets.has(key)) sheets.set(key, sheet(id, at, name));
      sheets.get(key)!.update(byPage.get(key) ?? []);
    }
    const keys = new Set(wanted.map(({ key }) => key));
    for (const [key, { node: gone, forget }] of sheets) {
      if (keys.has(key)) continue;
      forget();
      gone.remove();
      sheets.delete(key);
    }
    for (const [index, { key }] of wanted.entries()) {
      const { node: shown } = sheets.get(key)!;
      if (node.children[index] !== shown) node.insertBefore(shown, node.children[index] ?? null);
    }
  }

  return {
    node,
    update,
    reveal,
    leave: loader.end,
  };
}

/** One field on its page. While the owner moves the field, only its box is redrawn. */
function fieldBox({ editor, edited, select }: Editing, page: HTMLElement, id: string) {
  const { spec } = editor;
  const field = () => spec.fields.find((one) => one.id === id)!;
  const label = h('span', { dir: 'auto' });
  const corner = h('span.ct-corner');
  const row = h('.ct-box', { role: 'button', tabIndex: 0 }, label, corner);
  const isSelected = () => editor.selected === id;
  let drawn = '';

  function move(from: Box, dx: number, dy: number, isResizing: boolean) {
    Object.assign(field(), (isResizing ? resized : moved)(from, dx, dy));
    Object.assign(row.style, styleOf(field()));
  }

  row.onclick = () => {
    if (isSelected()) return;
    select(id);
    row.scrollIntoView({ block: 'nearest' });
  };
  row.onkeydown = (event) => {
    if (event.key === 'Enter' || event.key === ' ') {
      event.preventDefault();
      return row.click();
    }
    const [dx, dy] = ARROWS[event.key] ?? [];
    if (!isSelected() || dx === undefined || dy === undefined) return;
    event.preventDefault();
    event.stopPropagation();
    move(field(), dx, dy, event.shiftKey);
    edited(false);
  };
  row.onpointerdown = (event) => {
    event.stopPropagation();
    if (event.button || !isSelected()) return;
    row.setPointerCapture(event.pointerId);
    const { width, height } = page.getBoundingClientRect();
    const { clientX, clientY } = event;
    const from = { ...field() };
    const isResizing = event.target === corner;
    let hasMoved = false;
    row.onpointermove = (now) => {
      hasMoved = true;
      move(from, (now.clientX - clientX) / width, (now.clientY - clientY) / height, isResizing);
    };
    row.onpointerup = row.onpointercancel = () => {
      row.onpointermove = row.onpointerup = row.onpointercancel = null;
      if (hasMoved) edited();
    };
  };

  return {
    row,
    update(now: Field) {
      const { x, y, width, height, review_status, required } = now;
      const facts = [now.label, x, y, width, height, review_status, required, isSelected()].join('|');
      if (facts === drawn) return;
      drawn = facts;
      Object.assign(row.style, styleOf(now));
      label.textContent = now.label;
      row.ariaLabel = now.label;
      row.ariaPressed = String(isSelected());
      row.classList.toggle('selected', isSelected());
      row.classList.toggle('pending', review_status === 'pending');
      row.dataset.tip = isSelected()
        ? t('Drag to move. Drag the corner to resize. Arrow keys move; Shift+arrow resizes.')
        : now.label;
    },
  };
}
