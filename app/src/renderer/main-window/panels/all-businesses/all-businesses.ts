// The panel of all businesses. The panel's rows are kept by id, so updates don't disturb what the owner does in them.
import './all-businesses.css';
import { newest } from '../../../../shared/late-answers.ts';
import type { BusinessStanding, BusinessWaitingItem } from '../../../../shared/records/business.ts';
import { panelRead } from '../../../controls/panel-read.ts';
import { iconEl } from '../../../look/icons.ts';
import { button } from '../../../shared/element.ts';
import { fill, h } from '../../../shared/h.ts';
import { firstRows, grownList } from '../../../shared/long-list.ts';
import { steadyRows, type SteadyRows } from '../../../shared/steady-rows.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { rowsById, type LiveRow } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { formatNumber, joined } from '../../../words/figures.ts';
import { dropAgent } from '../../chat/agents/index.ts';
import { openBusinessManager } from '../../ground/businesses/index.ts';
import {
  currentView,
  openPanel,
  refreshPanel,
  refreshWith,
  untilPanelLeaves,
} from '../../ground/layout/index.ts';
import { businessLine } from './business-line.ts';
import { isFresh } from './freshness.ts';
import { needRow } from './need-row.ts';
import { splitByActivity } from './standing.ts';
import { freshCount, onWaitingAnywhere, takeWaiting, waitingItems } from './waiting-anywhere.ts';
import { someOfEachBusiness } from './waiting-lines.ts';
import { t } from './words.ts';

export { words } from './words.ts';

const NEEDS = 5;

// kept only in memory: a sign-out reloads the page, and so deletes this data of the account
let overview: BusinessStanding[] | undefined;
/** The unfolded parts: `needs`, `older`, `quiet`, and ids of businesses. */
const opened = new Set<string>();
const beginReading = newest();
let saves = 0;
/** Redraws the open panel; undefined while it is closed. */
let repaint: (() => void) | undefined;

/** A line of the panel and the function that makes its row. The same id always has the same kind of row. */
interface Line {
  id: string;
  make(): LiveRow<never>;
  shown: unknown;
}

const line = <Shown>(id: string, make: () => LiveRow<Shown>, shown: Shown): Line => ({ id, make, shown });

export function openAllBusinesses() {
  const body = openPanel('biz_title');
  const heading = h('h2', { tabIndex: -1 });
  const drawHeading = whenDifferent();
  const needList = h('ul.panel-rows');
  const places = steadyRows(needList, paint);
  const needs = grownList(needList, lineList(heading, needList, places).show, firstRows(50));
  const standings = lineList(heading);
  const manage = button(
    'biz-manage',
    () => t('biz_manage'),
    () => openBusinessManager({ onMoved: dropAgent }),
  );

  function paint() {
    if (!overview) return;
    const count = freshCount();
    drawHeading(count, () =>
      fill(
        heading,
        () => t(count ? 'biz_needs' : 'biz_needs_none'),
        count > 0 && h('span.biz-count', formatNumber(count)),
      ),
    );
    needs.show(waitingLines());
    standings.show(businessLines(overview));
  }

  function toggle(key: string) {
    if (!opened.delete(key)) opened.add(key);
    places.forget();
    places.draw();
  }

  function waitingLines() {
    const fresh = waitingItems().filter((item) => isFresh(item));
    const older = waitingItems().filter((item) => !isFresh(item));
    const shown = opened.has('needs') ? fresh : someOfEachBusiness(fresh, NEEDS);
    const toLine = (item: BusinessWaitingItem) => line(`${item.type}:${item.id}`, needRow, item);
    return [
      ...shown.map(toLine),
      ...fold('needs', fresh.length - shown.length, (n) => t('biz_more', { n })),
      ...fold('older', older.length, (n) => joined(t('biz_older'), n)),
      ...(opened.has('older') ? older.map(toLine) : []),
    ];
  }

  function businessLines(all: BusinessStanding[]) {
    const { listed, quiet } = splitByActivity(all, freshCount);
    const toLine = (business: BusinessStanding) =>
      line(`business:${business.id}`, () => businessLine(() => toggle(business.id), onSaved), {
        business,
        isOpen: opened.has(business.id) && !business.unread,
        waiting: freshCount(business.id),
      });
    return [
      ...listed.map(toLine),
      ...fold('quiet', quiet.length, (n) => joined(t('biz_quiet'), n)),
      ...(opened.has('quiet') ? quiet.map(toLine) : []),
    ];
  }

  const fold = (key: string, count: number, words: (count: string) => string) =>
    count ? [line(key, () => foldLine(words, () => toggle(key)), { count, isOpen: opened.has(key) })] : [];

  const reading = panelRead({
    name: 'biz_title',
    content: h(
      '.all-businesses',
      h('section.panel-section.biz-needs', heading, needList),
      h(
        'section.panel-section.biz-list',
        h('h2', () => t('nav_businesses')),
        standings.list,
        manage,
      ),
    ),
    isKnown: overview !== undefined,
    load: readOverview,
    paint: places.draw,
  });
  body.append(reading.node);
  repaint = places.draw;
  untilPanelLeaves(onWaitingAnywhere(places.draw), () => (repaint = undefined));
  refreshWith(reading.read);
  places.draw();
  return reading.read();
}

function onSaved() {
  saves++;
  repaint?.();
}

export function businessesChanged() {
  if (currentView() === 'biz_title') return refreshPanel();
  overview = undefined;
  beginReading(); // a read still under way no longer counts
}

async function readOverview(): Promise<void> {
  const [isWanted, savesBefore] = [beginReading(), saves];
  const answer = await qv2.businessAll();
  if (!isWanted()) return;
  // reads again if the owner has saved something meanwhile, because the answer may be older than the save
  if (saves !== savesBefore) return readOverview();
  // changes the known records in place, so that a save still under way changes the record that is shown
  const held = new Map(overview?.map((business) => [business.id, business]));
  overview = (answer.businesses ?? []).map((fresh) => renew(held.get(fresh.id), fresh));
  takeWaiting(answer.waiting);
}

function renew(held: BusinessStanding | undefined, fresh: BusinessStanding) {
  if (!held) return fresh;
  for (const key of Object.keys(held)) Reflect.deleteProperty(held, key);
  return Object.assign(held, fresh);
}

function lineList(lastResort: HTMLElement, list = h('ul.panel-rows'), places?: SteadyRows) {
  function build({ make, shown }: Line): LiveRow<Line> {
    const { row, update } = make();
    update?.(shown as never);
    return { row, update: (now) => update?.(now.shown as never) };
  }
  return { list, show: rowsById(list, build, lastResort, places).show };
}

function foldLine(words: (count: string) => string, toggle: () => void) {
  const control = button('ghost biz-fold', undefined, toggle);
  const draw = whenDifferent();
  return {
    row: h('li', { tabIndex: -1 }, control),
    update: ({ count, isOpen }: { count: number; isOpen: boolean }) =>
      draw([count, isOpen], () => {
        control.ariaExpanded = String(isOpen);
        fill(control, () => words(formatNumber(count)), iconEl('chevron', 14));
      }),
  };
}
