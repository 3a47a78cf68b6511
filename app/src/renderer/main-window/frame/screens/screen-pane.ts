// Decides which screen is open, and loads, builds, rebuilds and removes it.
import { failedNote, loadingNote } from '../../../controls/load-notes.ts';
import { wayOf } from '../../../screens/host/paths.ts';
import {
  SCREENS,
  screenNames,
  screenTitle,
  type LoadScreen,
  type MountedScreen,
  type Screen,
  type ScreenName,
} from '../../../screens/registry.ts';
import { onAccountEnd } from '../../../shared/account.ts';
import { appInfo } from '../../../shared/app-info.ts';
import { button } from '../../../shared/element.ts';
import { late, loadAtIdle, type Late } from '../../../shared/late.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { qv2 } from '../../../shared/qv2.ts';
import {
  ANSWERS_PREFIX,
  CORE_PREFIXES,
  forgetChoices,
  MAKING_PREFIX,
  OWNED_PREFIX,
} from '../../../shared/stored-choices.ts';
import { mayRebuildThisScreen } from '../../../shared/unsaved-work.ts';
import { lookupLanguage, t } from '../../../words/lookup.ts';
import { fetchWebScreenWords } from '../../../words/web-screen-words.ts';
import { businesses } from '../../ground/businesses/index.ts';
import {
  destinations,
  giveMainArea,
  hasMainArea,
  hasRoomFor,
  mainArea,
  returnFocus,
  showPassingNotice,
  sidePane,
  widthFor,
  type MainArea,
} from '../../ground/layout/index.ts';
import { onPlace } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { openAgentBeside } from './agent-beside.ts';
import { buildScreenFrame, type ScreenFrame } from './screen-frame.ts';
import { screenWindow } from './screen-window.ts';
import { handEmbedTask } from './task-for-agent.ts';

/** A new object for each opening of a screen. Code that has waited compares its object with the open one. */
interface Opening {
  name: ScreenName;
  /** The argument for the screen, kept until the screen has received it. */
  argument?: unknown;
  mounted?: MountedScreen;
  /** The element in which the screen was last built. */
  host?: HTMLElement;
}

/** Loaded screens. A second `import()` would answer only a frame later; this way a screen reopens at once. */
const loaders = new Map<ScreenName, Late<Screen>>();
const screenHost = late(() => import('../../../screens/host/mount.ts'));
let built: ScreenFrame | undefined;
let open: Opening | undefined;
let cameFrom: Element | null = null;

export const screens = {
  /** Makes a screen available, and shows the links to it. */
  offer(name: ScreenName, load: LoadScreen) {
    if (!loaders.has(name)) destinations.offer(SCREENS[name].button, () => goTo(name));
    loaders.set(name, late(load));
  },
  has: (name: ScreenName) => loaders.has(name),
};

export function startScreenPane() {
  sidePane.shareRoomWith(() => (hasMainArea(leave) && mainArea() !== 'screen' ? widthFor(mainArea()) : 0));
  // A narrow window hides the chat, a wide window shows it beside the screen again. The sidebar may unfold while a
  // screen is being closed, which counts as a resize too.
  window.addEventListener('resize', () => hasMainArea(leave) && takeMainArea());
  // rebuilds the screen after all other listeners have handled the change of language or business
  const afterwards = (rebuild: (opening: Opening) => unknown) => {
    const opening = open;
    if (!opening) return;
    unmount(opening);
    setTimeout(() => opening === open && rebuild(opening));
  };
  window.addEventListener('desktop-language-change', () => afterwards(mount));
  // the main process reloads the live team itself
  onPlace('business', () => open?.name !== 'team' && afterwards(({ name }) => show(name)));
  const webScreens = late(() => {
    fetchWebScreenWords(lookupLanguage());
    return import('../../../web-screens/host/index.ts');
  });
  // ends the former business's screens without a question: the owner was already asked about their unsaved work
  onPlace('business', () => void webScreens.useIfRequested((it) => it.endSleepingScreens()));
  // while the page is idle, loads the code shared by all screens in `web-screens/`, which is larger than that of any
  // one screen
  loadAtIdle(webScreens, { isLong: true });
  // loads the shared code earlier if the pointer moves to a link to one of these screens before the page was idle
  for (const { button: way, paths } of Object.values(SCREENS)) {
    const load = () => void Promise.allSettled([webScreens.use(() => {})]);
    if (paths) document.getElementById(way)?.addEventListener('pointerenter', load, { once: true });
  }
  onAccountEnd(() => {
    if (open) unmount(open); // otherwise the screen could still store a late answer
    forgetChoices(ANSWERS_PREFIX);
    forgetChoices(MAKING_PREFIX, { but: OWNED_PREFIX });
    CORE_PREFIXES.forEach((prefix) => forgetChoices(prefix));
  });
}

/**
 * Opens a screen, if it is available. Resolves once it is built or its failure is shown. A screen in `web-screens/`
 * takes a path of the platform's website as its argument: `openEmbed('phone', '/voice-agents?numbers=1')`.
 */
export async function openEmbed(name: ScreenName, argument?: unknown): Promise<void> {
  if (!loaders.has(name)) return;
  fetchFiles(name);
  if (!open) cameFrom = document.activeElement;
  const shown = show(name, argument);
  sidePane.closeIfCrowded();
  frame().title.focus();
  await shown;
}

/** Opens a link to the platform's website in one of our screens, else in a window that is signed in there. */
async function openPath(path: string): Promise<void> {
  const offered = screenNames.filter(screens.has);
  const way = wayOf(
    path,
    offered.map((name) => [name, SCREENS[name]]),
  );
  if (way === 'nowhere') return;
  if (way !== 'platform page') return openEmbed(way.screen, way.path);
  if (await qv2.openAuthed(path).catch(() => false)) return;
  showPassingNotice('link', { title: () => t('link_not_opened'), body: path, tone: 'bad', compact: true });
}

export function closeEmbed() {
  if (open) giveMainArea('chat');
}

/** Shows the failure in place of the screen, if that is still open. */
export function embedFailed(name: ScreenName, failure: unknown) {
  const opening = open;
  if (opening?.name !== name) return;
  console.error(`The screen "${name}" did not open`, failure);
  unmount(opening);
  const note = failedNote(failure, () => openEmbed(name, opening.argument));
  note.append(button('ghost', () => t('back_to_chat'), closeEmbed));
  frame().newHost(note);
}

/** Opens the screen. The live team is closed if it is already open, because it has no close button. */
function goTo(name: ScreenName) {
  const leadsBack = name === 'team' && open?.name === name && frame().pane.checkVisibility();
  return leadsBack ? closeEmbed() : openEmbed(name);
}

function show(name: ScreenName, argument?: unknown) {
  const screen = SCREENS[name];
  if (open) unmount(open);
  const opening: Opening = (open = { name, argument });
  localize(frame().title, () => t(screenTitle(name)));
  takeMainArea();
  markWays();
  if (screen.chatWith) void openAgentBeside(screen, () => opening === open);
  return mount(opening);
}

const takeMainArea = () => open && giveMainArea(areaOf(open.name), leave);

function areaOf(name: ScreenName): MainArea {
  const wanted = name === 'team' ? 'team-and-chat' : SCREENS[name].chatWith ? 'screen-and-chat' : 'screen';
  return hasRoomFor(wanted) ? wanted : 'screen';
}

/** Starts loading the screen's code and words while the page makes room for the screen. `mount` reports failures. */
function fetchFiles(name: ScreenName) {
  void Promise.allSettled([loaders.get(name)!.use(() => {})]);
  if (SCREENS[name].paths) fetchWebScreenWords(lookupLanguage());
}

async function mount(opening: Opening) {
  const { name } = opening;
  unmount(opening);
  const host = (opening.host = frame().newHost(loadingNote(screenTitle(name))));
  fetchFiles(name);
  try {
    const [screen, { mountScreen }, { platform_origin }] = await Promise.all([
      loaders.get(name)!.use((it) => it),
      screenHost.use((it) => it),
      appInfo(),
    ]);
    await screen.words?.load();
    if (opening.host !== host) return;
    host.replaceChildren();
    host.dataset.screen = name;
    const mounted = mountScreen(screen, host, {
      name,
      title: screenTitle(name),
      owner: state.user?.id ?? state.user?.email ?? '',
      business: businesses.selected,
      argument: opening.argument,
      paths: SCREENS[name].paths,
      webBase: platform_origin,
      window: screenWindow(
        {
          openScreen: openEmbed,
          openPath,
          backToChat: closeEmbed,
          buildAnew(argument) {
            opening.argument = argument;
            return mount(opening);
          },
        },
        () => opening.host === host,
      ),
    });
    opening.argument = undefined;
    // keeps the new screen only if no other was opened: a screen may open another one while it is being built
    if (opening.host === host) opening.mounted = mounted;
    else mounted.destroy?.();
  } catch (failure) {
    if (opening.host === host) embedFailed(name, failure);
  }
}

function unmount(opening: Opening) {
  const { mounted } = opening;
  opening.mounted = opening.host = undefined;
  try {
    mounted?.destroy?.();
  } catch (failure) {
    reportError(failure); // the screen is removed all the same
  }
}

function leave() {
  if (open) unmount(open);
  open = undefined;
  returnFocus(frame().pane, cameFrom);
  frame().newHost();
  markWays();
}

async function reload() {
  const opening = open;
  if (!opening || !(await mayRebuildThisScreen()) || opening !== open) return;
  if (!open.mounted?.refresh) return mount(open);
  try {
    await open.mounted.refresh();
  } catch (failure) {
    console.error('A screen was not refreshed', failure); // the screen keeps its old content
  }
}

function markWays() {
  for (const [name, screen] of Object.entries(SCREENS)) {
    const way = document.getElementById(screen.button);
    if (!way) continue;
    way.classList.toggle('active', name === open?.name);
    way.ariaCurrent = name === open?.name ? 'page' : null;
  }
}

const frame = () =>
  (built ??= buildScreenFrame({
    task: () => open && handEmbedTask(t(screenTitle(open.name)), open.mounted),
    reload,
    close: closeEmbed,
  }));
