// Shows the document at an address: first the loading light, then the document, or a card if it can't be drawn.
import type { DocumentBlocks } from '../../../../shared/document-blocks.ts';
import type { NotFetched } from '../../../../shared/records/media.ts';
import { el } from '../../../shared/element.ts';
import { late } from '../../../shared/late.ts';
import { qv2OfOpenBusiness } from '../businesses/index.ts';
import type { WordKey } from '../../../words/lookup.ts';
import { fileCard } from './file-card.ts';
import { loader } from './loading-light.ts';

const MOST_KEPT = 40;

const whyNotFetched: Partial<Record<NotFetched['status'], WordKey>> = {
  not_found: 'preview_file_gone',
  expired: 'preview_file_gone',
  forbidden: 'preview_file_forbidden',
  unauthorized: 'preview_file_forbidden',
  too_large: 'preview_file_too_large',
  refused: 'preview_file_no_view',
};

const paper = late(() => import('./document-paper.ts'));

/** The documents read so far, by address, oldest first. Undefined if the call has failed. */
const readings = new Map<string, Promise<DocumentBlocks | undefined>>();

/** Shows a document. `url` may also be a path on the platform. `small` draws only the beginning, as a tile. */
export function docView(url: string, { title = '', small = false } = {}): HTMLElement {
  const box = el('div', small ? 'doc-view loading small' : 'doc-view loading');
  box.append(loader());
  void read(url, title).then(async (answer) => {
    const drawn = answer?.ok && (await paper.use((it) => it.documentPaper(answer, small)).catch(reportError));
    box.classList.remove('loading');
    box.replaceChildren(drawn || fileCard(url, title, small, whyNotDrawn(answer)));
  });
  return box;
}

function whyNotDrawn(answer: DocumentBlocks | undefined): WordKey {
  if (!answer || answer.ok) return 'preview_file_not_loaded';
  if (answer.status === 'no_view') return answer.reason ? 'preview_file_unreadable' : 'preview_file_no_view';
  return whyNotFetched[answer.status] ?? 'preview_file_not_loaded';
}

export const forgetDocument = (url: string) => void readings.delete(url);

function read(url: string, name: string) {
  const kept = readings.get(url);
  if (kept) return kept;
  const reading = qv2OfOpenBusiness()
    .previewDoc(url, name)
    .catch(() => undefined);
  readings.set(url, reading);
  const [oldest = ''] = readings.keys();
  if (readings.size > MOST_KEPT) readings.delete(oldest);
  void reading.then((answer) => {
    const isFinal = answer && (answer.ok || answer.status === 'no_view');
    if (!isFinal && readings.get(url) === reading) readings.delete(url);
  });
  return reading;
}
