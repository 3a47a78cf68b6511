// The panel with the restore points and the activity log. Updates never move rows that the owner is using.
import './on-this-computer.css';
import { newest } from '../../../../shared/late-answers.ts';
import type { ListedActivity } from '../../../../shared/records/activity.ts';
import type { CheckpointSummary } from '../../../../shared/records/restore.ts';
import { loadingNote } from '../../../controls/load-notes.ts';
import { button, el } from '../../../shared/element.ts';
import { framePainted } from '../../../shared/frame-painted.ts';
import { listeners } from '../../../shared/listeners.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { t, tf } from '../../../words/lookup.ts';
import { openPanel, untilPanelLeaves } from '../../ground/layout/index.ts';
import { agentName, place } from '../../ground/place/index.ts';
import { refreshWorkPlace } from '../../chat/work-place/index.ts';
import { activityRow } from './activity-row.ts';
import { listSection } from './list-section.ts';
import { paced } from './paced.ts';
import { restorePointRow } from './restore-points.ts';

const MOST_ROWS = 200;
/** How many restore points are shown at first. */
const MOST_POINTS = 12;
/**
 * The least time between two reads. Each read goes through the whole log in the main process, whose other work has to
 * wait meanwhile.
 */
const READ_PAUSE_MS = 1000;

const outdated = listeners();
let activityOnlyAgent = false;

/** Makes the open panel read its data again soon. */
export const followActivity = () => outdated.tell();

export const reopenLocalActivity = () => openLocalActivity(activityOnlyAgent);

/** Opens the panel. `onlyAgent` limits the log to the agent that is open in the chat. */
export function openLocalActivity(onlyAgent = false) {
  activityOnlyAgent = onlyAgent;
  const body = openPanel('local_activity_title');
  const follow = paced(read, READ_PAUSE_MS);
  function onOwnersChange() {
    follow.soon();
    // also refreshes the open conversation's list of changed files, as one of these may have been undone or restored
    void refreshWorkPlace();
  }
  const points = listSection<CheckpointSummary>('restore_points', (point) =>
    restorePointRow(point, onOwnersChange),
  );
  let allPoints: CheckpointSummary[] = [];
  const more = points.section.appendChild(
    button('ghost tiny-btn', undefined, () => {
      takePoints(more.ariaExpanded !== 'true');
      paint(true);
    }),
  );

  /** Shows all restore points, or only the newest few that aren't minor; `is_minor` tells what that means. */
  function takePoints(all = more.ariaExpanded === 'true') {
    const short = allPoints.filter(({ is_minor }) => !is_minor).slice(0, MOST_POINTS);
    points.take(all ? allPoints : short);
    more.hidden = short.length === allPoints.length;
    more.ariaExpanded = String(all);
    localize(more, () => t(all ? 'show_less' : 'show_all'));
  }

  const log = listSection<ListedActivity>('activity', (entry) => activityRow(entry, onOwnersChange));
  const loading = loadingNote();
  const lists = el('div', 'activity-lists');
  lists.append(loading, points.section, log.section);
  const news = button('activity-news', undefined, goToNews);
  news.hidden = true;
  const bar = el('div', 'activity-bar');
  bar.append(filterTabs(readAfresh), news);
  body.append(bar, lists);

  const begin = newest();
  /** True if the owner asked for this read, whose rows are then shown at once. */
  let isAwaited = true;

  function readAfresh() {
    isAwaited = true;
    return read();
  }

  async function read() {
    const isWanted = begin();
    const agentId = activityOnlyAgent ? place.agentId : '';
    const [saved, logged] = await Promise.allSettled([
      qv2.checkpointList(),
      qv2.activityList({ limit: MOST_ROWS, agentId }),
      loading.isConnected && framePainted(),
    ]);
    if (!isWanted() || !body.isConnected) return;
    loading.remove();
    if (saved.status === 'fulfilled') {
      allPoints = saved.value.points;
      if (saved.value.enabled) takePoints();
      else points.take(null);
    }
    if (logged.status === 'fulfilled') log.take(logged.value.entries.filter(isNews));
    else if (isAwaited) log.fail(logged.reason, readAfresh);
    paint(isAwaited);
    isAwaited = false;
  }

  function paint(atOnce = false) {
    const isInUse =
      lists.querySelector('.panel-row') &&
      [lists, news].some((part) => part.matches(':hover, :focus-within'));
    const mayMove = atOnce || !isInUse;
    const n = points.paint(mayMove) + log.paint(mayMove);
    if (!n && news === document.activeElement) lists.querySelector<HTMLElement>('.panel-row')?.focus();
    news.hidden = !n;
    localize(news, () => tf('activity_new', { n }));
  }

  function goToNews() {
    paint(true);
    body.scrollTop = 0;
  }

  // waits until the focus or the pointer has reached its new place
  const catchUp = () => setTimeout(() => news.hidden || paint());
  for (const part of [lists, news]) {
    part.addEventListener('pointerleave', catchUp);
    part.addEventListener('focusout', catchUp);
  }
  untilPanelLeaves(outdated.add(follow.soon), follow.stop);
  return read();
}

function filterTabs(onChosen: () => unknown): HTMLElement {
  const tabs = el('div', 'segmented');
  tabs.role = 'group';
  const onlyOne = () =>
    tf('activity_filter_agent', { agent: inOwnDirection(agentName() || t('activity_open_agent')) });
  const all = button(
    '',
    () => t('all_agents'),
    () => choose(false),
  );
  const one = button('', onlyOne, () => choose(true));

  function mark() {
    all.ariaPressed = String(!activityOnlyAgent);
    one.ariaPressed = String(activityOnlyAgent);
  }
  function choose(onlyAgent: boolean) {
    activityOnlyAgent = onlyAgent;
    mark();
    return onChosen();
  }
  mark();
  tabs.append(all, one);
  return tabs;
}

/**
 * Leaves out actions that have started or ended a control session, in which an agent controls a browser or the whole
 * computer. Such a session has log entries of its own for both.
 */
const isNews = ({ type, kind, status }: ListedActivity) =>
  type !== 'action' || status !== 'completed' || !['control_session', 'control_end'].includes(kind);
