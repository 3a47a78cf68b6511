// Draws an agent's answer. Unknown formatting is shown as it was written.
import { el } from '../../shared/element.ts';
import { blocksOf, inlineOf, type Block, type Inline } from './grammar.ts';

function inlineMd(text: string, parent: HTMLElement) {
  parent.append(...inlineOf(text).map(drawInline));
}

function drawInline(piece: Inline): HTMLElement | string {
  switch (piece.kind) {
    case 'text':
      return piece.text;
    case 'code':
      return el('code', '', piece.text);
    case 'strong': {
      const strong = el('strong');
      strong.append(...piece.inside.map(drawInline));
      return strong;
    }
    case 'link':
      return Object.assign(el('a', '', piece.text), {
        href: piece.address,
        target: '_blank',
        rel: 'noopener noreferrer',
      });
  }
}

export function renderMd(text: string, root: HTMLElement) {
  root.append(...blocksOf(text).map(drawBlock));
}

const withWords = <Kind extends HTMLElement>(element: Kind, ...lines: string[]) => {
  lines.forEach((line, at) => {
    if (at) element.append(el('br'));
    inlineMd(line, element);
  });
  return element;
};

function drawBlock(block: Block): HTMLElement {
  switch (block.kind) {
    case 'code': {
      const pre = el('pre');
      pre.append(el('code', '', block.code));
      return pre;
    }
    case 'heading':
      return withWords(el(block.level === 3 ? 'h3' : 'h4'), block.text);
    case 'rule':
      return el('hr');
    case 'quote':
      return withWords(el('blockquote'), block.text);
    case 'paragraph':
      return withWords(el('p'), ...block.lines);
    case 'list': {
      const { start, items } = block;
      const list = start === undefined ? el('ul') : Object.assign(el('ol'), start > 1 && { start });
      list.append(...items.map((lines) => withWords(el('li'), ...lines)));
      return list;
    }
    case 'table': {
      const box = el('div', 'tbl');
      const table = box.appendChild(el('table'));
      const rowOf = (tag: 'th' | 'td', cells: string[]) => {
        const row = el('tr');
        row.append(...cells.map((cell) => withWords(el(tag), cell)));
        return row;
      };
      table.createTHead().append(rowOf('th', block.head));
      table.createTBody().append(...block.rows.map((cells) => rowOf('td', cells)));
      return box;
    }
  }
}
