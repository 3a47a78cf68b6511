// Facts about a notebook's source, such as its name and state, that several views show.
import { dollars, fixed, inUnit } from '../../../words/figures.ts';
import { badge } from '../../host/index.ts';
import type { Source } from '../routes/index.ts';
import { has, t } from '../words.ts';

const working = ['queued', 'retrying', 'processing'];

export const isWorkedOn = ({ status }: Pick<Source, 'status'>) => working.includes(status);
export const isReady = ({ status }: Pick<Source, 'status'>) => status === 'ready';

export const sourceName = ({ display_name, filename }: Pick<Source, 'display_name' | 'filename'>) =>
  display_name || filename || t('untitled');

export function statusBadge(source: Pick<Source, 'status'>) {
  const { status } = source;
  const key = `doc_${status || 'unknown'}`;
  const tone = isReady(source) ? 'ok' : status === 'failed' ? 'bad' : isWorkedOn(source) ? 'warn' : '';
  return badge(has(key) ? t(key) : status, tone);
}

export function sizeText(bytes: number): string {
  if (bytes > 1_000_000) return inUnit(fixed(bytes / 1_000_000, 1), 'MB');
  if (bytes > 1000) return inUnit(Math.round(bytes / 1000), 'KB');
  return bytes > 0 ? inUnit(bytes, 'B') : '';
}

export const costText = (cost: number | undefined) => (cost === undefined ? '' : dollars(cost, 4));
