// The tray icon on Linux: StatusNotifierItem and com.canonical.dbusmenu over D-Bus.
import { readFileSync } from 'node:fs';
import type { Tray, TrayEntry } from '../types.ts';
import {
  busItself,
  callBus,
  hearBus,
  offerObject,
  readBusProperty,
  Variant,
  type Bus,
  type Place,
  type Value,
} from './bus.ts';
import { readPng, type Pixels } from './png-pixels.ts';

export const watcher: Place = [
  'org.kde.StatusNotifierWatcher',
  '/StatusNotifierWatcher',
  'org.kde.StatusNotifierWatcher',
];
const ownName = `org.kde.StatusNotifierItem-${process.pid}-1`;

interface Item {
  id: string;
  title: string;
  tooltip: string;
  icon: Pixels | null;
  entries: (TrayEntry | 'line')[];
  /** The id of the first entry. Each menu gets new ids, so that a click on an old menu does nothing. */
  first: number;
  click(): void;
}

/** Offers a tray icon. Calls made before the desktop has a tray take effect when the tray appears. */
export function openTray(session: Promise<Bus | null>, id: string, title: string): Tray {
  const item: Item = { id, title, tooltip: title, icon: null, entries: [], first: 1, click: () => {} };
  let hasHost = false;
  const offered = session.then((bus) => bus && offer(bus, item, (now) => (hasHost = now)));
  offered.catch((error: unknown) => console.error('The tray icon:', error));
  const onceOffered = (act: (offered: Offered) => void) =>
    void offered.then((is) => is && act(is)).catch(() => {});

  return {
    available: () => hasHost,
    show(icon, onClick) {
      item.icon = readPng(readFileSync(icon));
      item.click = onClick;
      onceOffered(({ register }) => register());
    },
    setTooltip(text) {
      item.tooltip = text;
      onceOffered(({ tellItem }) => tellItem('NewToolTip'));
    },
    setMenu(entries) {
      item.first += item.entries.length + 1;
      item.entries = entries;
      onceOffered(({ tellMenu }) => tellMenu('LayoutUpdated', 'ui', item.first, 0));
    },
  };
}

type Offered = Awaited<ReturnType<typeof offer>>;

async function offer(bus: Bus, item: Item, noteHost: (isThere: boolean) => void) {
  const tellItem = offerItem(bus, item);
  const tellMenu = offerMenu(bus, item);

  /** Checks whether a tray is there: a "watcher" collects the icons, and a "host" shows them. */
  const look = async () =>
    noteHost((await readBusProperty(bus, watcher, 'IsStatusNotifierHostRegistered')) === true);
  const lookAgain = () => void look().catch(() => noteHost(false));
  const register = () => {
    // fails as long as the desktop has no tray
    if (item.icon) callBus(bus, watcher, 'RegisterStatusNotifierItem', 's', ownName).catch(() => {});
  };
  await Promise.all([
    callBus(bus, busItself, 'RequestName', 'su', ownName, 0),
    hearBus(bus, { member: 'NameOwnerChanged', sender: busItself[0], arg0: watcher[0] }, ([, , owner]) => {
      if (owner) register();
      lookAgain();
    }),
    hearBus(bus, { member: 'StatusNotifierHostRegistered', interface: watcher[2] }, lookAgain),
    hearBus(bus, { member: 'StatusNotifierHostUnregistered', interface: watcher[2] }, lookAgain),
  ]);
  await look().catch(() => noteHost(false));
  return { tellItem, tellMenu, register };
}

function offerItem(bus: Bus, item: Item) {
  const ignore = () => {};
  return offerObject(bus, '/StatusNotifierItem', 'org.kde.StatusNotifierItem', {
    properties: {
      Category: ['s', () => 'ApplicationStatus'],
      Id: ['s', () => item.id],
      Title: ['s', () => item.title],
      Status: ['s', () => 'Active'],
      WindowId: ['i', () => 0],
      IconName: ['s', () => ''],
      IconPixmap: ['a(iiay)', () => (item.icon ? [[item.icon.width, item.icon.height, item.icon.argb]] : [])],
      ToolTip: ['(sa(iiay)ss)', () => ['', [], item.tooltip, '']],
      ItemIsMenu: ['b', () => false],
      Menu: ['o', () => '/MenuBar'],
    },
    methods: {
      Activate: ['ii', '', () => setImmediate(item.click)],
      SecondaryActivate: ['ii', '', ignore],
      ContextMenu: ['ii', '', ignore],
      Scroll: ['is', '', ignore],
    },
  });
}

function offerMenu(bus: Bus, item: Item) {
  const ids = () => item.entries.map((_entry, index) => item.first + index);
  const describe = (id: number): Record<string, Value> => {
    if (id === 0) return { 'children-display': new Variant('s', 'submenu') };
    const entry = item.entries[id - item.first];
    if (!entry) return {};
    if (entry === 'line') return { type: new Variant('s', 'separator') };
    return { label: new Variant('s', entry.label.replaceAll('_', '__')) }; // a single "_" would mark an access key
  };
  const answerEvent = (id: number, event: string) => {
    const entry = item.entries[id - item.first];
    if (event === 'clicked' && entry && entry !== 'line') setImmediate(entry.run);
  };
  return offerObject(bus, '/MenuBar', 'com.canonical.dbusmenu', {
    properties: {
      Version: ['u', () => 3],
      Status: ['s', () => 'normal'],
      TextDirection: ['s', () => 'ltr'],
      IconThemePath: ['as', () => []],
    },
    methods: {
      GetLayout: [
        'iias',
        'u(ia{sv}av)',
        (parent: number) => {
          const children =
            parent === 0 ? ids().map((id) => new Variant('(ia{sv}av)', [id, describe(id), []])) : [];
          return [item.first, [parent, describe(parent), children]];
        },
      ],
      GetGroupProperties: [
        'aias',
        'a(ia{sv})',
        (asked: number[]) => (asked.length ? asked : ids()).map((id) => [id, describe(id)]),
      ],
      GetProperty: ['is', 'v', (id: number, name: string) => describe(id)[name]],
      Event: ['isvu', '', answerEvent],
      EventGroup: [
        'a(isvu)',
        'ai',
        (events: [number, string][]) => {
          for (const [id, event] of events) answerEvent(id, event);
          return [];
        },
      ],
      AboutToShow: ['i', 'b', () => false],
      AboutToShowGroup: ['ai', 'aiai', () => [[], []]],
    },
  });
}
