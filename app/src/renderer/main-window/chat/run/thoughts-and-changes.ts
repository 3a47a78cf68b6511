// The folded rows between the steps of a group: the agent's thoughts, and what a step changed.
import type { ChangeSummary } from '../../../../shared/records/chat.ts';
import { iconEl } from '../../../look/icons.ts';
import { el } from '../../../shared/element.ts';
import { t, tf } from '../../../words/lookup.ts';

const CHANGE_KINDS = ['file', 'record', 'records', 'settings'] as const;
const mostItems = 12;

export function thoughtRow(text: string, ms: number): HTMLElement {
  const row = folded(
    'ws-thought',
    'sparkle',
    el('span', 'ws-thought-label', () => thoughtLabel(ms)),
  );
  row.appendChild(el('div', 'ws-thought-text', text)).dir = 'auto';
  return row;
}

export function thoughtLabel(ms: number): string {
  const n = Math.round(ms / 1000);
  return n >= 1 ? tf('thought_for', { n }) : t('thought_brief');
}

export function changeCard(change: ChangeSummary): HTMLElement {
  const target = String(change.target ?? '').trim();
  const title = el('span', 'change-title', () => changeTitle(change));
  if (target) title.append(': ', el('bdi', '', target));

  const card = folded('change-card', 'edit', title);
  const items = change.items.slice(0, mostItems).map((item) => changeItem(Object(item), target));
  card.appendChild(el('div', 'change-items')).append(...items);
  if (change.whole_file) card.append(el('p', 'change-note', () => t('change_whole_file')));
  if (change.truncated) card.append(el('p', 'change-note', () => t('change_truncated')));
  return card;
}

export function changeTitle({ kind, count }: ChangeSummary): string {
  const known = CHANGE_KINDS.find((one) => one === kind) ?? 'file';
  if (known !== 'records') return t(`change_${known}`);
  return Number(count) > 1 ? tf('change_records', { n: count }) : t('change_record');
}

function changeItem({ field, before, after }: ChangeSummary['items'][number], target: string) {
  const item = el('div', 'change-item');
  item.dir = 'auto';
  const old = String(before ?? '');
  if (field && field !== target) item.append(el('div', 'change-field', String(field)));
  if (old) item.append(changedLine('change-before', '−', old));
  item.append(changedLine('change-after', '+', String(after ?? '')));
  return item;
}

function changedLine(className: string, sign: string, text: string) {
  const line = el('div', className);
  line.dir = 'auto';
  line.append(el('span', 'change-sign', sign), el('span', '', text));
  return line;
}

function folded(className: string, icon: string, label: HTMLElement) {
  const details = el('details', className);
  details.appendChild(el('summary')).append(iconEl(icon, 12), label, foldMark());
  return details;
}

export function foldMark() {
  const mark = iconEl('chevron', 12);
  mark.classList.add('ws-fold', 'mirrored');
  return mark;
}
