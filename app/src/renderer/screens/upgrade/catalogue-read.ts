// Reads the plans once for several tabs. Each tab shows whether they are being read, were read or have failed.
import { oldNote } from '../../controls/old-note.ts';
import { errorText, failNote, fill, h, type Child, type ScreenContext } from '../host/index.ts';
import type { PlanCatalogue } from '../kits/plan-rules/index.ts';
import { readPlans } from './routes.ts';
import { t } from './words.ts';

export function catalogueRead(ctx: ScreenContext, onAnswer: (catalogue: PlanCatalogue) => void) {
  const parts: (() => void)[] = [];
  const begin = ctx.newest();
  let painted = '';
  let fresh: PlanCatalogue | undefined;
  let why = '';
  let underWay: Promise<PlanCatalogue> | undefined;

  const paintParts = () => parts.forEach((paint) => paint());

  function paint(catalogue: PlanCatalogue) {
    const text = JSON.stringify(catalogue);
    if (text === painted) return; // the same answer again needs no repaint
    painted = text;
    onAnswer(catalogue);
  }

  async function read() {
    const isNewest = begin(); // an older answer may still name the previous plan
    fresh = undefined;
    try {
      const answer = await ctx.cached(
        'plans',
        () => readPlans(ctx),
        (known) => isNewest() && paint(known),
      );
      if (isNewest()) [fresh, why] = [answer, ''];
      return answer;
    } catch (failure) {
      if (isNewest()) why = errorText(failure, t('upgrade_plans_failed'));
      throw failure;
    } finally {
      if (!ctx.signal.aborted) paintParts();
    }
  }

  /** Reads the plans, or waits for a read that is under way. */
  const load = () => (underWay ??= read().finally(() => (underWay = undefined)));
  const tryLoad = () =>
    load().then(
      () => {},
      () => {}, // the tabs show the failure
    );

  return {
    load: tryLoad,
    reload() {
      ctx.forget('plans');
      underWay = undefined;
      return tryLoad();
    },
    fresh: async () => fresh ?? load(),
    /** Shows `waiting` until the plans are read, then `content`, which must update itself. */
    part(content: HTMLElement, waiting: Child): HTMLElement {
      const node = h('div');
      function paintPart() {
        if (painted && !why && node.childNodes.length === 1 && node.contains(content)) return; // keeps the focus
        if (painted) fill(node, why && oldNote(why, tryLoad), content);
        else fill(node, why ? failNote(why, tryLoad) : waiting);
      }
      parts.push(paintPart);
      paintPart();
      return node;
    },
    paintParts,
  };
}
