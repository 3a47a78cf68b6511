// A document by its address: the loading light first, then its paper or its card.
import type { DocumentBlocks } from '../../../../shared/document-blocks.ts';
import { el } from '../../../shared/element.ts';
import { late } from '../../../shared/late.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { fileCard } from './file-card.ts';
import { loader } from './loading-light.ts';

const MOST_KEPT = 40;

const paper = late(() => import('./document-paper.ts'));

/** By address, the oldest first. Nothing stands for a call that failed. */
const readings = new Map<string, Promise<DocumentBlocks | undefined>>();

/** `url` may also be a path on the platform. `small` draws a tile. */
export function docView(url: string, { title = '', small = false } = {}): HTMLElement {
  const box = el('div', small ? 'doc-view loading small' : 'doc-view loading');
  box.append(loader());
  void read(url, title).then(async (answer) => {
    const drawn = answer?.ok && (await paper.use((it) => it.documentPaper(answer, small)).catch(reportError));
    box.classList.remove('loading');
    box.replaceChildren(drawn || fileCard(url, title, small));
  });
  return box;
}

export const forgetDocument = (url: string) => void readings.delete(url);

function read(url: string, name: string) {
  const kept = readings.get(url);
  if (kept) return kept;
  const reading = qv2.previewDoc(url, name).catch(() => undefined);
  readings.set(url, reading);
  const [oldest = ''] = readings.keys();
  if (readings.size > MOST_KEPT) readings.delete(oldest);
  void reading.then((answer) => {
    const isFinal = answer && (answer.ok || answer.status === 'no_view');
    if (!isFinal && readings.get(url) === reading) readings.delete(url);
  });
  return reading;
}
