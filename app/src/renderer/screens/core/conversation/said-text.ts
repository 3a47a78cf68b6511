// What an agent said, as it is read: blocks, points of a list, and links that open on the stage.
import { h } from '../../host/index.ts';

const LINK = /\[([^\]\n]+)\]\((https?:\/\/[^\s)]+)\)|(https?:\/\/[^\s"'<>)\]}\\]+)/g;
const POINT = /^\s*[-•]\s+/;

export type OpenLink = (address: string, from: HTMLElement) => unknown;

export function asRead(text: string, openLink: OpenLink): HTMLElement[] {
  const blocks: HTMLElement[] = [];
  let lines: string[] = [];
  const add = (words: string, className = '') => {
    if (words) blocks.push(h('p', { class: className, dir: 'auto' }, withLinks(words, openLink)));
  };
  function endBlock() {
    add(lines.join('\n').replace(/^\n+|\n+$/g, ''));
    lines = [];
  }
  for (const line of text.split('\n')) {
    if (!POINT.test(line)) lines.push(line);
    else {
      endBlock();
      add(line.replace(POINT, ''), 'core-point');
    }
  }
  endBlock();
  return blocks;
}

function withLinks(text: string, openLink: OpenLink): (string | HTMLElement)[] {
  const pieces: (string | HTMLElement)[] = [];
  let next = 0;
  for (const found of text.matchAll(LINK)) {
    const [whole, label, target, bare = ''] = found;
    const address = target ?? bare.replace(/[.,;:!?]+$/, '');
    pieces.push(text.slice(next, found.index));
    const shown = label ?? address.replace(/^https?:\/\/(www\.)?/, '').slice(0, 60);
    const link = h(
      'button.core-link',
      { type: 'button', title: label ? address : undefined, dir: label ? 'auto' : 'ltr' },
      shown,
    );
    link.onclick = () => openLink(address, link);
    pieces.push(link);
    next = found.index + (target ? whole.length : address.length);
  }
  return [...pieces, text.slice(next)].filter((piece) => piece !== '');
}
