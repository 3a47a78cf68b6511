// What all views of the social hub share: its content (items), businesses, accounts, settings and filters, and how to
// get from one view to another.
import { listeners } from '../../shared/listeners.ts';
import { storeChoice, storedChoice } from '../../shared/stored-choices.ts';
import { newIn, orFound } from '../../shared/unanswered.ts';
import type { OpenDialog } from '../../controls/open-dialog.ts';
import { searchable } from '../../words/searchable.ts';
import { isTimeZone, localTimeZone } from '../../../shared/zoned-time.ts';
import { errorText, readFailure, type ScreenContext } from '../host/index.ts';
import { businessColor, networkIds } from '../kits/social/index.ts';
import type { Accounts, Slot } from './post-records.ts';
import type { Business, Item, Settings } from './records.ts';
import { hubCalls, type Filter, type HubCalls } from './routes.ts';
import { t } from './words.ts';

export type ViewName = 'board' | 'gantt' | 'library' | 'insights' | 'inbox' | 'brain' | 'chat' | 'dms';

export interface Place {
  /** The item whose review is open instead of a view. */
  item?: string;
  view?: ViewName;
  /** A tab of the review or of the inbox. */
  tab?: string;
}

export interface IdeaPrefill {
  title: string;
  business: string;
  platforms: string[];
}

/** What the dialog for planning opens: a planned post (`slot`), content from the board (`item`), or else a new post. */
export interface ScheduleRequest {
  slot?: Slot;
  /** The post as it is planned now, while `slot` has the place to which the owner has just moved it. */
  from?: Slot;
  item?: string;
  platform?: string;
  /** The time that the owner has chosen on the calendar. */
  at?: number;
  /** Why the suggested time is a good one. */
  hint?: string;
}

export interface SheetArguments {
  idea: IdeaPrefill | undefined;
  schedule: ScheduleRequest;
  /** The id of a planned or published post. */
  post: string;
  series: undefined;
  /** `staysHere` is set for a sheet that covers another sheet: closing the upper sheet leads back to the lower one. */
  accounts: { staysHere: boolean } | undefined;
  settings: undefined;
}

/** A view of the hub, or the review of an item, as the hub uses it. */
export interface HubView {
  node: HTMLElement;
  /** Called when something that all views share, such as the items or the filters, may have changed. */
  update?(): void;
  /** Opens a tab, in a view that has tabs of its own. */
  openTab?(tab: string): void;
  /** Draws the list as far down as the item with this id. */
  reach?(item: string): void;
  /** Reads the view's own data again, in place. */
  refresh?(): unknown;
}

/** What the views use of the page around them. */
export interface Ways {
  /** The element that sheets cover. */
  over: HTMLElement;
  go(place: Place): void;
  openSheet<Name extends keyof SheetArguments>(name: Name, argument: SheetArguments[Name]): OpenDialog;
}

export type Hub = ReturnType<typeof openHub>;

const USUAL_NETWORKS = ['instagram', 'tiktok', 'youtube', 'linkedin', 'facebook'];

export function openHub(ctx: ScreenContext, ways: Ways) {
  const asked = hubCalls(ctx);
  const changes = listeners();
  const beginItems = ctx.newest();
  const beginBusinesses = ctx.newest();
  const beginSettings = ctx.newest();
  const beginAccounts = ctx.newest();
  const filter = { businesses: [] as string[], platform: '', words: '' } satisfies Filter;
  const state = {
    list: 'loading' as 'loading' | 'ready' | 'denied' | 'error',
    /** Why the last load of the items failed. What was loaded before stays. */
    trouble: '',
    items: [] as Item[],
    businesses: [] as Business[],
    byRating: false,
    /** The hub's settings, such as whether posts are published automatically. Undefined until they are read. */
    settings: undefined as Settings | undefined,
    settingsTrouble: '',
    accounts: undefined as Accounts | undefined,
    accountsTrouble: '',
    /** Grows with each change of a planned post, so that open views read their posts again. */
    turn: 0,
  };
  const calls: HubCalls = {
    ...asked,
    addItem(item) {
      const seen = { ...filter };
      const made = newIn(
        state.list === 'ready' ? state.items : undefined,
        () => asked.items(seen),
        ({ title }) => title === item.title,
      );
      return orFound('/api/content/items', () => asked.addItem(item), made);
    },
  };
  /** The items as they were before a search. */
  let all: Item[] | undefined;
  /** The key for noting that the owner chose UTC: the platform also returns UTC while nothing was chosen. */
  const utcKey = `qve2_content_utc:${ctx.owner}|${ctx.business}`;

  async function loadItems() {
    const isWanted = beginItems();
    try {
      const items = await calls.items(filter);
      if (!isWanted()) return;
      if (!filter.words) all = items;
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
    // if this fails, the known businesses stay; the list of items, which is read too, tells the owner about failures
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

  /** Replaces the platform's default UTC by this computer's zone, since posts are planned in the owner's time. */
  async function loadSettings() {
    const isWanted = beginSettings();
    const local = localTimeZone();
    try {
      let settings = await calls.settings();
      const isUnset = settings.timezone === 'UTC' && local !== 'UTC' && !storedChoice(utcKey);
      if (isUnset && isWanted())
        settings = await calls.saveSettings({ timezone: local }).catch(() => settings);
      if (!isWanted()) return;
      Object.assign(state, { settings, settingsTrouble: '' });
    } catch (failure) {
      if (!isWanted()) return;
      state.settingsTrouble = errorText(failure, t('genericError'));
    }
    changes.tell();
  }

  /** Saves a change, and updates all views. */
  async function saveSettings(change: Partial<Settings>) {
    const settings = await calls.saveSettings(change);
    if (change.timezone) storeChoice(utcKey, change.timezone === 'UTC' ? 'chosen' : null);
    beginSettings(); // drops a read that began before the change
    Object.assign(state, { settings, settingsTrouble: '' });
    changes.tell();
  }

  async function loadAccounts() {
    const isWanted = beginAccounts();
    try {
      const accounts = await calls.accounts();
      if (!isWanted()) return;
      Object.assign(state, { accounts, accountsTrouble: '' });
    } catch (failure) {
      if (!isWanted()) return;
      state.accountsTrouble = errorText(failure, t('gantt.accountsUnread'));
    }
    changes.tell();
  }

  const connected = () => state.accounts?.connected ?? [];

  return {
    ctx,
    calls,
    state,
    filter,
    onChange: changes.add,
    /** Changes the filters. Searches the loaded items at once; the platform also searches captions and comments. */
    narrow(change: Partial<Filter>) {
      Object.assign(filter, change);
      if (change.words === undefined) all = undefined;
      const words = searchable(filter.words);
      const found = all?.filter((item) => textOf(item).includes(words));
      if (found?.length) state.items = found;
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
    /** Call this after an item was added or changed. The businesses show how many items they have. */
    reloadLists: () => Promise.all([loadItems(), loadBusinesses()]),
    loadSettings,
    saveSettings,
    loadAccounts,
    start: () => Promise.all([loadSettings(), loadItems(), loadBusinesses(), loadAccounts()]),
    /** Call this when a post was planned, moved, removed or published. */
    postsChanged(message = '') {
      state.turn++;
      changes.tell();
      void loadItems();
      void loadAccounts();
      if (message) ctx.toast(message, 'ok', 5000);
    },
    /** The connected accounts, of one network or of all. */
    accounts: (network = '') => connected().filter(({ platform }) => !network || platform === network),
    /** Whether reading the accounts has ended, with or without success. */
    areAccountsRead: () => !!(state.accounts || state.accountsTrouble),
    /**
     * The account for a post if the owner chooses none: the network's first account. Empty while that account must be
     * reconnected, since the next account may belong to another brand.
     */
    usualAccount(network: string) {
      const first = connected().find(({ platform }) => platform === network);
      return first && !first.isLost ? first.id : '';
    },
    /**
     * Whether a post may be planned with this account. Without an account, the platform takes the first one of the
     * network, perhaps another brand's. So the account may be empty only if no connected account of the network works.
     */
    isAccountChosen: (network: string, account: string) =>
      !!account || connected().every(({ platform, isLost }) => platform !== network || isLost),
    accountOf: ({ account, platform }: Pick<Slot, 'account' | 'platform'>) =>
      connected().find(({ id }) => id === account) ?? connected().find((one) => one.platform === platform),
    activeItems: () => state.items.filter(({ stage }) => stage !== 'archived'),
    businessOf: (id: string): Business =>
      state.businesses.find((one) => one.id === id) ?? {
        id,
        label: labelOf(id, ''),
        color: businessColor(0),
        count: undefined,
      },
    /** Views compare these names to see whether they must redraw: the businesses may be loaded after the view. */
    businessNames: () => state.businesses.map(({ id, label }) => [id, label]),
    /** The business of a new item. */
    pickedBusiness: () => (filter.businesses.length === 1 ? filter.businesses[0]! : 'default'),
    /**
     * Whether reading the settings has ended, with or without success. Times shown before that may be in the wrong
     * zone.
     */
    isZoneKnown: () => !!(state.settings || state.settingsTrouble),
    /** The time zone in which posts are planned and shown. */
    zone() {
      const wanted = state.settings?.timezone;
      return isTimeZone(wanted) ? wanted : localTimeZone();
    },
    /** The owner's time zone if this computer doesn't know it, else empty. */
    unknownZone() {
      const wanted = state.settings?.timezone;
      return wanted && !isTimeZone(wanted) ? wanted : '';
    },
    /** The networks of the items and of the filter, or the usual networks if there are none. */
    networks() {
      const named = new Set(state.items.flatMap(({ platforms }) => platforms));
      const known = networkIds.filter((id) => named.has(id) || id === filter.platform);
      return known.length ? known : USUAL_NETWORKS;
    },
  };
}

const textOf = ({ title, brief, messages }: Item) => searchable([title, brief, ...messages].join('\n'));

const labelOf = (id: string, name: string) => name || (id === 'default' ? t('business_main') : id);
