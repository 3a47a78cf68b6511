// Questions about the document. Each answer names the page that it is based on, and quotes the words.
import { route } from '../../../../shared/platform-path.ts';
import { keepFields } from '../../../controls/kept-fields.ts';
import { button, field, h, note, textarea, type Child } from '../../kits/making/index.ts';
import { errNote, keptSection, muted } from '../parts.ts';
import type { Contract } from '../records.ts';
import type { Shell } from '../shell.ts';
import { t } from '../words.ts';

type Analysis = Awaited<ReturnType<Shell['api']['analyze']>>;

export function analysisSection(shell: Shell, shown: () => Contract): HTMLElement {
  return keptSection(shell.state, `${shown().id} analysis`, t('Contract AI assistant'), (body) => {
    const question = textarea({ rows: 3, maxLength: 2000 });
    const result = h('.ns-stack', { 'aria-live': 'polite' });
    const begin = shell.ctx.newest();
    async function analyze() {
      const isWanted = begin();
      result.replaceChildren(note(t('Reading and reviewing the document…')));
      try {
        const analysis = await shell.api.analyze(shown().id, question.value);
        kept.end();
        if (isWanted()) result.replaceChildren(h('.ns-stack', findings(analysis)));
      } catch (failure) {
        if (isWanted()) result.replaceChildren(errNote(failure));
      }
    }
    const kept = keepFields(body, {
      ...shell.ctx.host.copyOf(
        'contract',
        `${shown().id}/question`,
        route`/api/contracts/envelopes/${shown().id}`,
      ),
      ...{ isRecord: false, fields: { question } },
    });
    body.append(
      muted(
        t(
          'Review and questions with a page reference and source quotation. Verify the interpretation. Results do not change terms or execute actions.',
        ),
      ),
      field(t('What would you like to check? Leave empty for a review'), question),
      h('div', button(t('Analyze contract'), analyze, { kind: 'primary', icon: 'sparkle', small: true })),
      result,
    );
  });
}

function findings({ unreadable, findings: found }: Analysis): Child {
  const partial = t(
    'Some pages are scanned or have no accessible text. This analysis is partial and excludes them.',
  );
  return [
    unreadable.length > 0 && note(`${partial} ${unreadable.join(', ')}`, 'warn'),
    !found.length && muted(t('No answer supported by the document text was found.')),
    found.map(({ text, citations }) =>
      h(
        '.ns-card.ns-stack',
        h('p', { dir: 'auto' }, text),
        citations.map(({ document_name, page, quote }) =>
          h(
            'details.ct-fold',
            h('summary', h('bdi', document_name), ` · ${t('Page')} ${page}`),
            h('blockquote', { dir: 'auto' }, quote),
          ),
        ),
      ),
    ),
  ];
}
