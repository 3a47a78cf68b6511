// The views of the social hub, in the order of their tabs.
import type { ScreenContext } from '../host/index.ts';
import { boardView } from './board/board.ts';
import { brainView } from './brain/brain.ts';
import { calendarView } from './calendar/calendar.ts';
import { chatView } from './chat/chat-view.ts';
import type { Hub, HubView, ViewName } from './hub.ts';
import { guidesView } from './inbox/auto/guides.ts';
import { inboxView } from './inbox/inbox.ts';
import { insightsView } from './insights/insights.ts';
import { libraryView } from './library/library.ts';

export type Narrowing = 'businesses' | 'platform' | 'words' | 'rating';

interface ViewRow {
  /** How the owner can filter or sort the view. The bar shows only these filters. */
  narrowedBy: readonly Narrowing[];
  /** Whether the view's `update` handles changed filters. Any other view is built anew. */
  takesChanges?: true;
  /** Set for a view without a tab of its own: the tab of this other view is marked instead. */
  under?: ViewName;
  /** Everything that the view starts through `ctx` ends with the view. */
  open(ctx: ScreenContext, hub: Hub): HubView;
}

export const views: Record<ViewName, ViewRow> = {
  board: {
    narrowedBy: ['businesses', 'platform', 'words', 'rating'],
    takesChanges: true,
    open: boardView,
  },
  gantt: { narrowedBy: ['businesses', 'platform'], takesChanges: true, open: calendarView },
  library: { narrowedBy: ['businesses', 'platform', 'words'], open: libraryView },
  insights: { narrowedBy: ['businesses', 'platform'], open: insightsView },
  inbox: { narrowedBy: ['platform'], open: inboxView },
  brain: { narrowedBy: ['businesses'], open: brainView },
  chat: { narrowedBy: [], open: chatView },
  dms: { narrowedBy: [], under: 'inbox', open: guidesView },
};
