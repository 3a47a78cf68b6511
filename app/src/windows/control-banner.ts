// A banner at the top of the screen while an agent controls a browser or the computer, with a button to stop it.
import { tellWindow } from '../foundation/event-hub.ts';
import { BANNER, controlNews, controlSessions } from '../local-actions/control/live-sessions.ts';
import { currentLang, tm } from '../settings/main-words.ts';
import { cut } from '../shared/cut.ts';
import { ownPageAddress } from '../shared/own-origin.ts';
import type { ControlSession } from '../shared/records/action.ts';
import { shell, type ShellWindow } from '../shell/index.ts';
import { keepToOwnPages } from './own-pages.ts';

let banner: { window: ShellWindow; named: string } | undefined;

export function followControlSessions() {
  return controlNews.listen((update) => {
    showBannerFor(update.sessions);
    tellWindow('control:state', update);
  });
}

/** Shows the same session until it has ended, then a session that controls the computer, or else the first one. */
function showBannerFor(sessions: ControlSession[]) {
  if (!sessions.length) {
    banner?.window.destroy();
    banner = undefined;
    return;
  }
  if (banner && sessions.some(({ id }) => id === banner?.named)) return;
  const session = sessions.find(({ mode }) => mode === 'computer') ?? sessions[0]!;
  const window = banner?.window ?? openBanner();
  banner = { window, named: session.id };
  void window.page.load(`${ownPageAddress('control-banner')}?${wordsFor(session)}`);
  window.show({ focus: false });
}

function openBanner(): ShellWindow {
  const area = shell.desktop.screens.displays().find(({ primary }) => primary)?.workArea;
  const { x, y, width } = area ?? { x: 0, y: 0, width: 1440 };
  const window = shell.openWindow({
    title: 'Zevovozo',
    width: Math.min(BANNER.width, width - 80),
    height: BANNER.height,
    kind: 'panel',
    page: 'control-banner',
  });
  window.setBounds({ x: x + Math.round((width - BANNER.width) / 2), y: y + BANNER.top });
  keepToOwnPages(window.page);
  // if the banner is closed or fails, a new one appears, so that the owner can always stop the agent
  const renew = () => {
    if (banner?.window !== window) return;
    banner = undefined;
    window.destroy();
    showBannerFor(controlSessions());
  };
  window.page.on('gone', renew);
  window.on('closed', renew);
  return window;
}

const wordsFor = ({ agent_name, goal, mode }: ControlSession) =>
  new URLSearchParams({
    agent: agent_name,
    goal: cut(goal, 80),
    mode,
    text: tm('banner_driving', { agent: agent_name || tm('agent') }),
    stop: tm('banner_stop'),
    lang: currentLang(),
  });
