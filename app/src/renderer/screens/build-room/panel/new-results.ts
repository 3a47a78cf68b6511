// Opens new results as soon as they exist. If the owner is looking at something else, only a notice appears.
import { buildView } from '../model/work-cards.ts';
import type { ListedResult, Result } from '../model/result.ts';
import type { WorkPanel } from './panel.ts';

interface Around {
  panel: WorkPanel;
  offer(result: Result, text?: string): void;
  /** Whether the window is wide enough for the conversation and a result. */
  hasRoom(): boolean;
}

export function newResults({ panel, offer, hasRoom }: Around) {
  const seen = new Set<string>();
  const builds = new Map<string, string>();
  let isFirst = true;

  return {
    follow(results: ListedResult[]) {
      const fresh = results.filter(({ result }) => !seen.has(result.url));
      for (const { result } of fresh) seen.add(result.url);
      const last = fresh.findLast(({ result }) => !['link', 'pdf'].includes(result.kind));
      if (last && !panel.isBusy() && hasRoom()) panel.showResult(last.result);
      else if (last && !isFirst && !isBuilding(last)) {
        panel.add(last.result);
        offer(last.result);
      }
      isFirst = false;

      for (const { result, card } of results) {
        const build = card && buildView(card);
        if (!build) continue;
        const before = builds.get(card.childJobId);
        builds.set(card.childJobId, build.state);
        if (before === 'running' && build.state === 'done' && !panel.shows(result))
          offer(result, build.title);
      }
    },
  };
}

const isBuilding = ({ card }: ListedResult) => !!card && buildView(card)?.state === 'running';
