import type { ApprovalCard } from '../../shared/records/approval.ts';
import { el } from '../shared/element.ts';
import { textBlock } from './text-blocks.ts';

/**
 * A line that names the other actions on this computer that must end before the requested one can start. Once shown, it
 * keeps its height, so that no button moves.
 */
export function waitsLine() {
  const element = el('div', 'ask-waits hidden');
  let shown = '';
  function show({ waits_for = [] }: ApprovalCard) {
    const text = waits_for.join('\n');
    if (text === shown) return;
    shown = text;
    element.classList.toggle('over', !text);
    if (!text) return;
    element.classList.remove('hidden');
    element.replaceChildren(textBlock(text, 'code', 'perm_waits_for'));
  }
  return { element, show };
}
