// What the platform found wrong with a post, and the fixes: some change the post, others make a new version of its file.
import { busyButton } from '../../../controls/busy-button.ts';
import { iconEl } from '../../../look/icons.ts';
import { h, type Child, type ScreenContext } from '../../host/index.ts';
import { failureText, problemText } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import type { PostProblem } from '../post-records.ts';
import type { ItemDetail } from '../records.ts';
import { named, t } from '../words.ts';

const MEDIA_FIXES = ['compress', 'trim', 'convert', 'fit'];
const FIRST_LOOK_MS = 2500;
const LOOK_MS = 3000;

interface Ways {
  item(): ItemDetail['item'] | undefined;
  load(): Promise<ItemDetail | undefined>;
  setFormat(format: string): void;
  /** Leads to the item's text or its slides. */
  edit(tab: 'copy' | 'comments'): void;
  /** The next submit checks again. */
  forgetCheck(): void;
  sayTrouble(text: string): void;
  paint(): void;
}

export const problemLine = (problem: PostProblem, ...more: Child[]) =>
  h(
    'li.hub-problem',
    { class: problem.isBlocking && 'blocking' },
    iconEl('warning', 15),
    h('span', problemText(problem)),
    more,
  );

export function fixing(ctx: ScreenContext, hub: Hub, ways: Ways) {
  let version: { id: string; number: number; isReady: boolean } | undefined;
  let isAsking = false;
  let stopLooking = () => {};

  function end() {
    stopLooking();
    version = undefined;
    isAsking = false;
  }
  function fail(text: string) {
    end();
    ways.sayTrouble(text);
  }

  async function fix({ fix: way, params }: PostProblem) {
    const item = ways.item();
    ways.sayTrouble('');
    if (way === 'format') return ways.setFormat(String(params.format || 'post'));
    if (way === 'caption' || way === 'slides') return ways.edit(way === 'caption' ? 'copy' : 'comments');
    const from = String(params.version_id || item?.approvedVersion || item?.currentVersion || '');
    if (!item || !from) return;
    isAsking = true;
    ways.paint();
    try {
      const { id, number, state } = await hub.calls.fixVersion(item.id, from, way, params);
      version = { id, number, isReady: state === 'ready' };
      if (!version.isReady) stopLooking = ctx.later(FIRST_LOOK_MS, look);
    } catch (failure) {
      return fail(failureText(failure, t('genericError')));
    }
    isAsking = false;
    ways.paint();
  }

  async function look() {
    const detail = await ways.load();
    const made = detail?.versions.find(({ id }) => id === version?.id);
    if (!version || ctx.signal.aborted) return;
    if (made?.state === 'failed') return fail(t('sched.fixFailed', { e: made.error }));
    if (made?.state === 'ready') version = { id: made.id, number: made.number, isReady: true };
    else stopLooking = ctx.later(LOOK_MS, look);
    ways.paint();
  }

  async function approve() {
    const item = ways.item();
    if (!item || !version) return;
    try {
      await hub.calls.approve(item.id, version.id);
    } catch (failure) {
      return ways.sayTrouble(failureText(failure, t('genericError')));
    }
    end();
    ways.forgetCheck();
    await ways.load();
    ways.paint();
  }

  const fixName = ({ fix: way, params }: PostProblem) =>
    named('sched.fix', way, way, { f: named('formats', String(params.format || 'post')) });

  return {
    /** A version that is being made, or waits for its approval, comes first. */
    isUnderWay: () => isAsking || !!version,
    end,
    /** Any change of it is drawn. */
    facts: () => [isAsking, version],
    paint(problems: readonly PostProblem[]): Child {
      const isBusy = isAsking || !!version;
      return [
        problems.length > 0 && [
          h('h3', t('sched.problems')),
          h(
            'ul.hub-problem-list',
            problems.map((problem) => {
              const isOurs =
                MEDIA_FIXES.includes(problem.fix) || ['format', 'caption', 'slides'].includes(problem.fix);
              const way = isOurs && busyButton('', fixName(problem), () => fix(problem));
              if (way) way.disabled = isBusy;
              return problemLine(problem, way);
            }),
          ),
          !isBusy &&
            problems.some(({ isBlocking }) => isBlocking) &&
            h('p', h('strong', t('sched.blocking'))),
        ],
        (isAsking || (version && !version.isReady)) && h('p', { role: 'status' }, t('sched.fixing')),
        version?.isReady && [
          h('p', { role: 'status' }, t('sched.fixedReady', { n: version.number })),
          busyButton('primary', t('sched.approveFixed', { n: version.number }), approve),
        ],
      ];
    },
  };
}
