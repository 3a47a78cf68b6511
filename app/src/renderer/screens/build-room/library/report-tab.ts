import { asRecord, h, listIn } from '../../host/index.ts';
import { button, download } from '../../kits/making/index.ts';
import { transcriptRows } from '../model/transcript.ts';
import { cardName, shownCards, wantsAttention } from '../model/work-cards.ts';
import { t } from '../words.ts';
import type { LibraryWindow, TabView } from './tab.ts';

export function reportTab({ conversation, results }: LibraryWindow): TabView {
  const { messages, cards, workspace } = conversation.state;
  const shown = shownCards(cards);

  function save() {
    const raw = workspace?.raw ?? {};
    const report = {
      version: 1,
      exported_at: new Date().toISOString(),
      plan: raw.plan ?? null,
      assignments: listIn(raw, 'assignments').map((entry) => {
        const { goal, status, delegation_id } = asRecord(entry);
        return { goal, status, delegation_id };
      }),
      execution: shown.map((card) => ({
        title: cardName(card),
        status: card.status,
        run_id: card.runId,
        updated_at: card.updatedAt,
      })),
      unavailable: workspace?.unavailable ?? [],
      conversation: transcriptRows(messages),
    };
    return download(
      new Blob([JSON.stringify(report, null, 2)], { type: 'application/json' }),
      'work-report.json',
    );
  }

  const facts: [string, number][] = [
    [t('cr_wr_lib_messages'), messages.length],
    [t('cr_wr_lib_results'), results().length],
    [t('cr_wr_lib_attention'), shown.filter(wantsAttention).length],
  ];
  const go = button(t('cr_wr_lib_download_report'), save, { kind: 'primary' });
  go.disabled = !messages.length && !shown.length;
  return {
    node: h(
      '.ns-stack',
      h('p.muted', t('cr_wr_lib_report_hint')),
      h(
        'dl.wr-facts',
        facts.flatMap(([name, count]) => [h('dt', name), h('dd', [count])]),
      ),
      h('.ns-row', go),
    ),
  };
}
