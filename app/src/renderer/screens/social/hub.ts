// What all views of the hub share: the lists, what narrows them, and the ways from one view to another.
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
  /** The item whose review is open, in the place of a view. */
  item?: string;
  view?: ViewName;
  /** Of the review or the inbox. */
  tab?: string;
}

export interface IdeaPrefill {
  title: string;
  business: string;
  platforms: string[];
}

/** A post to plan or to change. Without an item or a post a new one is written. */
export interface ScheduleRequest {
  slot?: Slot;
  /** As the post is planned, where `slot` says where the owner has just put it. */
  from?: Slot;
  item?: string;
  platform?: string;
  /** The instant that the owner has chosen on the calendar. */
  at?: number;
  /** Why that time is a good one. */
  hint?: string;
}

/** What each sheet is opened with. */
export interface SheetArguments {
  idea: IdeaPrefill | undefined;
  schedule: ScheduleRequest;
  /** The id of a planned or published post. */
  post: string;
  series: undefined;
  /** `staysHere`: it lies over another sheet, and closing it leads back there. */
  accounts: { staysHere: boolean } | undefined;
  settings: undefined;
}

/** What a view, or the review of an item, is to the page around it. */
export interface HubView {
  node: HTMLElement;
  /** The lists, the filters or the settings may have changed. */
  update?(): void;
  /** For a view that has tabs of its own. */
  openTab?(tab: string): void;
  /** The item with this id is drawn, however far down it is. */
  reach?(item: string): void;
  /** Reads its own data again, in place. */
  refresh?(): unknown;
}

/** The page around the views. */
export interface Ways {
  /** What a sheet covers. */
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
    /** Why the last load of the list failed. What was loaded before stays. */
    trouble: '',
    items: [] as Item[],
    businesses: [] as Business[],
    byRating: false,
    /** Nothing until they are read: then nobody knows whether posts go out. */
    settings: undefined as Settings | undefined,
    settingsTrouble: '',
    accounts: undefined as Accounts | undefined,
    accountsTrouble: '',
    /** Moves on with each change of what is planned. */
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
  /** Before any search. */
  let all: Item[] | undefined;
  /** Set when the owner has really chosen UTC, with which the platform begins. */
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

  /** All that shows the settings follows. */
  async function saveSettings(change: Partial<Settings>) {
    const settings = await calls.saveSettings(change);
    if (change.timezone) storeChoice(utcKey, change.timezone === 'UTC' ? 'chosen' : null);
    beginSettings(); // a read from before the change is out of date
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
    /** A search begins in what is there; the platform then looks through copy and comments too. */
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
    /** After a change of an item, or of what it counts for. */
    reloadLists: () => Promise.all([loadItems(), loadBusinesses()]),
    loadSettings,
    saveSettings,
    loadAccounts,
    start: () => Promise.all([loadSettings(), loadItems(), loadBusinesses(), loadAccounts()]),
    /** A post was planned, moved or removed, or has gone out. */
    postsChanged(message = '') {
      state.turn++;
      changes.tell();
      void loadItems();
      void loadAccounts();
      if (message) ctx.toast(message, 'ok', 5000);
    },
    /** The accounts that posts can go out on, of one network or all. */
    accounts: (network = '') => connected().filter(({ platform }) => !network || platform === network),
    /** Until then nobody sees where a post would go. */
    areAccountsRead: () => !!(state.accounts || state.accountsTrouble),
    /**
     * Where posts go unless the owner chooses: the network's first account. While it must be reconnected there is
     * none, since the next one may be another brand's.
     */
    usualAccount(network: string) {
      const first = connected().find(({ platform }) => platform === network);
      return first && !first.isLost ? first.id : '';
    },
    /** A post without an account goes out on any that can publish: only where there is none may it wait for one. */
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
    /** They may come after a view that shows them. */
    businessNames: () => state.businesses.map(({ id, label }) => [id, label]),
    /** For a new item. */
    pickedBusiness: () => (filter.businesses.length === 1 ? filter.businesses[0]! : 'default'),
    /** False until the settings are read, or known to be unreadable: a time told before may be another zone's. */
    isZoneKnown: () => !!(state.settings || state.settingsTrouble),
    /** In which posts are planned and told. */
    zone() {
      const wanted = state.settings?.timezone;
      return isTimeZone(wanted) ? wanted : localTimeZone();
    },
    /** The owner's own zone where this computer doesn't know it; else empty. */
    unknownZone() {
      const wanted = state.settings?.timezone;
      return wanted && !isTimeZone(wanted) ? wanted : '';
    },
    /** Those that the items name; the usual ones when they name none. */
    networks() {
      const named = new Set(state.items.flatMap(({ platforms }) => platforms));
      const known = networkIds.filter((id) => named.has(id) || id === filter.platform);
      return known.length ? known : USUAL_NETWORKS;
    },
  };
}

const textOf = ({ title, brief, messages }: Item) => searchable([title, brief, ...messages].join('\n'));

const labelOf = (id: string, name: string) => name || (id === 'default' ? t('mainBusiness') : id);
