// What all views of the hub share: the lists, what narrows them, and the ways from one view to another.
import { listeners } from '../../shared/listeners.ts';
import { localTimeZone, zoneOrUtc } from '../../../shared/zoned-time.ts';
import { errorText, readFailure, type ScreenContext } from '../host/index.ts';
import { businessColor, networkIds } from '../kits/social/index.ts';
import type { Business, Item, Settings } from './records.ts';
import { hubCalls, type Filter } from './routes.ts';
import { t } from './words.ts';

export type ViewName = 'board' | 'library' | 'insights' | 'brain' | 'chat';

export interface Place {
  /** The item whose review is open, in the place of a view. */
  item?: string;
  view?: ViewName;
  /** Of the review. */
  tab?: string;
}

export interface IdeaPrefill {
  title: string;
  business: string;
  platforms: string[];
}

/** What each sheet is opened with. */
export interface SheetArguments {
  idea: IdeaPrefill | undefined;
}

/** What a view, or the review of an item, is to the page around it. */
export interface HubView {
  node: HTMLElement;
  /** The lists, the filters or the settings may have changed. */
  update?(): void;
  /** Reads its own data again, in place. */
  refresh?(): unknown;
}

/** The page around the views. */
export interface Ways {
  /** What a sheet covers. */
  over: HTMLElement;
  go(place: Place): void;
  openSheet<Name extends keyof SheetArguments>(name: Name, argument: SheetArguments[Name]): void;
}

export type Hub = ReturnType<typeof openHub>;

const USUAL_NETWORKS = ['instagram', 'tiktok', 'youtube', 'linkedin', 'facebook'];

export function openHub(ctx: ScreenContext, ways: Ways) {
  const calls = hubCalls(ctx);
  const changes = listeners();
  const beginItems = ctx.newest();
  const beginBusinesses = ctx.newest();
  const filter = { businesses: [] as string[], platform: '', words: '' } satisfies Filter;
  const state = {
    list: 'loading' as 'loading' | 'ready' | 'denied' | 'error',
    /** Why the last load of the list failed. What was loaded before stays. */
    trouble: '',
    items: [] as Item[],
    businesses: [] as Business[],
    byRating: false,
    settings: undefined as Settings | undefined,
  };

  async function loadItems() {
    const isWanted = beginItems();
    try {
      const items = await calls.items(filter);
      if (!isWanted()) return;
      Object.assign(state, { items, list: 'ready', trouble: '' });
    } catch (failure) {
      if (!isWanted()) return;
      const isDenied = readFailure(failure).status === 403;
      if (isDenied) state.list = 'denied';
      else if (state.list !== 'ready') state.list = 'error';
      state.trouble = isDenied ? '' : errorText(failure, t('loadError'));
    }
    changes.tell();
  }

  async function loadBusinesses() {
    const isWanted = beginBusinesses();
    // the list says when the platform is away; the chips stay as they were
    const all = await calls.businesses().catch(() => undefined);
    if (!all || !isWanted()) return;
    state.businesses = all.map(({ id, name, count }, at) => ({
      id,
      label: labelOf(id, name),
      color: businessColor(at),
      count,
    }));
    changes.tell();
  }

  /** The platform begins with UTC, and the owner's posts belong to the owner's own day. */
  async function loadSettings() {
    const local = localTimeZone();
    let settings: Settings = { timezone: local, autopublish: false };
    try {
      settings = await calls.settings();
      if (settings.timezone === 'UTC' && local !== 'UTC')
        settings = await calls.saveSettings({ timezone: local });
    } catch {
      // the hub goes on with what it has
    }
    if (ctx.signal.aborted) return;
    state.settings = settings;
    changes.tell();
  }

  return {
    ctx,
    calls,
    state,
    filter,
    onChange: changes.add,
    narrow(change: Partial<Filter>) {
      Object.assign(filter, change);
      changes.tell();
      void loadItems();
    },
    sortByRating(isOn: boolean) {
      state.byRating = isOn;
      changes.tell();
    },
    ...ways,
    openItem: (item: string, tab?: string) => ways.go({ item, tab }),
    loadItems,
    /** After a change of an item, or of what it counts for. */
    reloadLists: () => Promise.all([loadItems(), loadBusinesses()]),
    start: () => Promise.all([loadSettings(), loadItems(), loadBusinesses()]),
    businessOf: (id: string): Business =>
      state.businesses.find((one) => one.id === id) ?? {
        id,
        label: labelOf(id, ''),
        color: businessColor(0),
        count: undefined,
      },
    /** They may come after a view that shows them. */
    businessNames: () => state.businesses.map(({ id, label }) => [id, label]),
    /** For a new item. */
    pickedBusiness: () => (filter.businesses.length === 1 ? filter.businesses[0]! : 'default'),
    /** In which posts are planned and told. */
    zone: () => zoneOrUtc(state.settings?.timezone || localTimeZone()),
    /** Those that the items name; the usual ones when they name none. */
    networks() {
      const named = new Set(state.items.flatMap(({ platforms }) => platforms));
      const known = networkIds.filter((id) => named.has(id) || id === filter.platform);
      return known.length ? known : USUAL_NETWORKS;
    },
  };
}

const labelOf = (id: string, name: string) => name || (id === 'default' ? t('mainBusiness') : id);
