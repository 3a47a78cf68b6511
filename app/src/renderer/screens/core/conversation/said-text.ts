// Turns an agent's words into paragraphs, list points, and links that call `openLink`.
import { ADDRESS_IN_BRACKETS, bareAddresses } from '../../../shared/bare-addresses.ts';
import { h } from '../../host/index.ts';

const NAMED = new RegExp(String.raw`\[([^\]\n]+)\]\((${ADDRESS_IN_BRACKETS})\)`, 'g');
const POINT = /^\s*[-•]\s+/;

type OpenLink = (address: string, from: HTMLElement) => unknown;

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
  const named = [...text.matchAll(NAMED)].map(({ 0: whole, 1: label, 2: address = '', index: start }) => ({
    ...{ start, end: start + whole.length, label, address },
  }));
  const bare = [...bareAddresses(text)]
    .filter(({ start }) => !named.some((one) => one.start < start && start < one.end))
    .map(({ start, end }) => ({ start, end, label: undefined, address: text.slice(start, end) }));
  let next = 0;
  for (const { start, end, label, address } of [...named, ...bare].sort((a, b) => a.start - b.start)) {
    pieces.push(text.slice(next, start));
    const shown = label ?? address.replace(/^https?:\/\/(www\.)?/, '').slice(0, 60);
    const link = h(
      'button.core-link',
      { type: 'button', title: label ? address : undefined, dir: label ? 'auto' : 'ltr' },
      shown,
    );
    link.onclick = () => openLink(address, link);
    pieces.push(link);
    next = end;
  }
  return [...pieces, text.slice(next)].filter((piece) => piece !== '');
}
