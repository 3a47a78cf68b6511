// Draws markdown as DOM nodes. Texts are never parsed as HTML, so they can't inject any.
import './markdown.css';

import { readableAddress } from '../../../shared/web-address.ts';
import { el } from '../element.ts';
import { parseInline, type Piece } from './inline.ts';
import type { MediaKind } from './media-address.ts';
import { parseBlocks, type Block, type Line } from './parse.ts';
import { countWords, directionOf, lineDirection, sumOf, type WordCount } from '../text-direction.ts';

interface Drawn {
  nodes: HTMLElement[];
  count: WordCount;
}

interface MarkdownView {
  /** Draws the text. Unchanged blocks keep their nodes. */
  show(text: string, options?: { growing?: boolean }): void;
}

/** Makes `element` show a markdown text. `onCodeBlock` gets the head of each code block, and its code. */
export function markdownView(
  element: HTMLElement,
  onCodeBlock?: (head: HTMLElement, code: string) => void,
): MarkdownView {
  const shown: (Drawn & Pick<Block, 'kind' | 'source'>)[] = [];
  element.classList.add('markdown');
  return {
    show(text, { growing = false } = {}) {
      const blocks = parseBlocks(text, growing);
      const changed = shown.findIndex(
        ({ kind, source }, at) => kind !== blocks[at]?.kind || source !== blocks[at].source,
      );
      if (changed >= 0) for (const { nodes } of shown.splice(changed)) nodes.forEach((node) => node.remove());
      for (const block of blocks.slice(shown.length)) {
        const drawn = drawBlock(block, onCodeBlock);
        element.append(...drawn.nodes);
        shown.push({ ...drawn, kind: block.kind, source: block.source });
      }
      setDirection(element, shown);
    },
  };
}

/** Shows plain text. Each line has the text direction that it would have as markdown. */
export function linesInto(element: HTMLElement, text: string) {
  const lines = text
    .split(/\r?\n/)
    .map((line) => (line.trim() ? directed(el('div', 'md-line', line), line) : wordless(blankLine())));
  element.classList.add('markdown');
  element.replaceChildren();
  for (const { nodes } of lines) element.append(...nodes);
  setDirection(element, lines);
}

/** Sets the direction of the whole text, which short lines inherit. */
function setDirection(element: HTMLElement, parts: Drawn[]) {
  const direction = directionOf(sumOf(parts.map(({ count }) => count))) || 'auto';
  if (element.dir !== direction) element.dir = direction;
}

function drawBlock(block: Block, onCodeBlock?: (head: HTMLElement, code: string) => void): Drawn {
  switch (block.kind) {
    case 'blank':
      return wordless(blankLine());
    case 'rule':
      return wordless(el('hr', 'md-hr'));
    case 'table':
      return drawTable(block.head, block.rows);
    case 'lines': {
      const pieces = parseInline(block.lines.map(({ text }) => text).join('\n'));
      const lines = block.lines.map((line, at) => drawLine(line, pieces[at] ?? []));
      return { nodes: lines.flatMap(({ nodes }) => nodes), count: sumOf(lines.map(({ count }) => count)) };
    }
    case 'code': {
      const node = el('div', 'code-block');
      const head = el('div', 'code-head');
      node.dir = 'ltr';
      head.append(el('span', 'code-lang', block.language));
      node.append(head, el('pre', '', block.code));
      onCodeBlock?.(head, block.code);
      return wordless(node);
    }
  }
}

const wordless = (node: HTMLElement): Drawn => ({ nodes: [node], count: { words: 0, rightToLeft: 0 } });

function directed(node: HTMLElement, prose: string): Drawn {
  const count = countWords(prose);
  const direction = lineDirection(count);
  if (direction) node.dir = direction;
  return { nodes: [node], count };
}

/** A blank line. Its `br` keeps the line in copied text. */
function blankLine() {
  const node = el('div', 'md-blank');
  node.append(el('br'));
  return node;
}

function drawLine(line: Line, pieces: Piece[]): Drawn {
  const node = el('div', 'md-line');
  if (line.kind === 'heading') {
    node.classList.add('md-h', `md-h${line.level}`);
    node.role = 'heading';
    node.ariaLevel = String(line.level + 1); // the page's title has level 1
  } else if (line.kind === 'quote') {
    node.classList.add('md-quote');
  } else if (line.kind === 'item') {
    node.classList.add('md-item');
    if (line.indent) node.style.setProperty('--indent', String(line.indent));
    node.append(el('span', 'md-mark', `${line.mark} `));
  }
  return directed(node, addPieces(node, pieces));
}

function drawTable(head: string[], rows: string[][]): Drawn {
  let prose = '';
  const drawRow = (cells: string[], tag: 'th' | 'td') => {
    const row = el('tr');
    for (const cell of cells) {
      prose += ` ${addPieces(row.appendChild(el(tag)), parseInline(cell).flat())}`;
    }
    return row;
  };
  const node = el('div', 'md-table');
  const table = node.appendChild(el('table'));
  table.createTHead().append(drawRow(head, 'th'));
  const body = table.createTBody();
  for (const cells of rows) body.append(drawRow(cells, 'td'));
  return directed(node, prose);
}

/** Adds the pieces to `parent`. Returns the words that determine the text direction, without code. */
function addPieces(parent: HTMLElement, pieces: Piece[]): string {
  let prose = '';
  let link: { address: string; node: HTMLElement } | undefined;
  for (const piece of pieces) {
    if (!piece.link) link = undefined;
    else if (piece.link !== link?.address) {
      link = { address: piece.link, node: parent.appendChild(drawLink(piece.link)) };
      if (piece.kind === 'text' && piece.text === piece.link) link.node.dir = 'ltr';
    }
    let holder = link?.node ?? parent;
    if (piece.bold) holder = holder.appendChild(el('b'));
    if (piece.italic) holder = holder.appendChild(el('i'));
    if (piece.struck) holder = holder.appendChild(el('s'));
    holder.append(drawPiece(piece));
    prose += piece.kind === 'text' ? piece.text : ' ';
  }
  return prose;
}

function drawLink(address: string) {
  const link = el('a');
  link.href = address;
  link.draggable = false; // so that dragging across a link selects text
  link.dataset.tip = readableAddress(address); // the tooltip shows the real address: a link's label can say anything
  return link;
}

function drawPiece(piece: Piece): HTMLElement | string {
  switch (piece.kind) {
    case 'text':
      return piece.text;
    case 'code':
      return el('code', '', piece.text);
    case 'picture': {
      const picture = el('img', 'md-image');
      picture.referrerPolicy = 'no-referrer';
      picture.loading = 'lazy';
      picture.alt = piece.name;
      picture.onerror = () => picture.replaceWith(el('span', 'md-image-note', piece.name || piece.address));
      picture.src = piece.address;
      return picture;
    }
    case 'media':
      return mediaPlaceholder(piece.media, piece.path, piece.name);
  }
}

/** Shows the name of a file on the platform. In the chat, `showMedia` then puts the picture, video or sound there. */
export function mediaPlaceholder(kind: MediaKind, path: string, name: string): HTMLElement {
  const node = el('span', 'md-media', name || path);
  Object.assign(node.dataset, { kind, name, src: path });
  return node;
}
