// Shows a text of the platform as DOM nodes, never as HTML. No pictures are loaded; links open on a click.
import './md.css';

import { readableAddress } from '../../../shared/web-address.ts';
import { button, el } from '../element.ts';
import { countWords, lineDirection, textDirection } from '../text-direction.ts';
import { blocksOf, formsOf, type Block, type Form } from './grammar.ts';

interface MdOptions {
  /** If given, source markers are buttons that call `onRef`. `label` is "S1" for [S1]. */
  onRef?(label: string, marker: HTMLButtonElement): unknown;
}

const headings = ['h3', 'h4', 'h5', 'h6'] as const;

export function md(markdown: string | null | undefined, options: MdOptions = {}): HTMLElement {
  const view = mdView(options);
  view.show(markdown ?? '');
  return view.node;
}

/** Shows a growing text: unchanged blocks keep their nodes, and with them the owner's selection. */
export function mdView(options: MdOptions = {}) {
  const node = el('div', 'ns-md markdown');
  let shown: string[] = [];
  return {
    node,
    /** Shows a text. `growing` means that more text will follow, so an open bold mark is treated as closed. */
    show(markdown: string, { growing = false } = {}) {
      const blocks = blocksOf(growing ? withBoldClosed(markdown) : markdown);
      const sources = blocks.map((block) => JSON.stringify(block));
      const changed = shown.findIndex((source, at) => source !== sources[at]);
      const kept = changed < 0 ? shown.length : changed;
      while (node.children.length > kept) node.lastElementChild?.remove();
      for (const block of blocks.slice(kept)) node.append(directed(drawBlock(block, options), block));
      shown = sources;
      const direction = textDirection(markdown) || 'auto';
      if (node.dir !== direction) node.dir = direction;
    },
  };
}

function withBoldClosed(markdown: string) {
  const isOpen = markdown.slice(markdown.lastIndexOf('\n') + 1).split('**').length % 2 === 0;
  if (!isOpen) return markdown;
  return markdown.endsWith('**') ? markdown.slice(0, -2) : `${markdown}**`;
}

function directed(node: HTMLElement, { kind }: Block) {
  const direction = kind === 'code' ? 'ltr' : lineDirection(countWords(node.textContent));
  if (direction) node.dir = direction;
  return node;
}

function drawBlock(block: Block, options: MdOptions): HTMLElement {
  const filled = (node: HTMLElement, line: string) => {
    for (const form of formsOf(line)) node.append(drawForm(form, options));
    return node;
  };
  switch (block.kind) {
    case 'code':
      return el('pre', '', block.code);
    case 'heading':
      return filled(el(headings[block.level - 1] ?? 'h6'), block.text);
    case 'list': {
      const list = block.start === undefined ? el('ul') : Object.assign(el('ol'), { start: block.start });
      for (const item of block.items) list.append(filled(el('li'), item));
      return list;
    }
    case 'paragraph': {
      const paragraph = el('p');
      for (const [at, line] of block.lines.entries()) {
        if (at) paragraph.append(el('br'));
        filled(paragraph, line);
      }
      return paragraph;
    }
    case 'table': {
      const box = el('div', 'ns-md-table md-table');
      const table = box.appendChild(el('table'));
      const addRow = (part: HTMLElement, tag: 'th' | 'td', cells: string[]) =>
        part.appendChild(el('tr')).append(...cells.map((cell) => filled(el(tag), cell)));
      addRow(table.createTHead(), 'th', block.head);
      const body = table.createTBody();
      for (const cells of block.rows) addRow(body, 'td', cells);
      return box;
    }
  }
}

function drawForm(form: Form, { onRef }: MdOptions): HTMLElement | string {
  switch (form.kind) {
    case 'text':
      return form.text;
    case 'link': {
      // the window doesn't follow links; it opens them in the owner's browser, and reports a failure
      const link = Object.assign(el('a', '', form.text), { href: form.address, rel: 'external' });
      link.draggable = false;
      // the tooltip shows the real address: a link's label can say anything
      link.dataset.tip = readableAddress(form.address);
      return link;
    }
    case 'ref': {
      if (!onRef) return `[${form.text}]`;
      const marker: HTMLButtonElement = button('ns-ref', form.text, () => onRef(form.text, marker));
      return marker;
    }
    default:
      return el(form.kind, '', form.text);
  }
}
