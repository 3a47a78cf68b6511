import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { meetingRoutes } from './meeting.ts';
import { realtimeService } from './realtime.ts';
import { spokenChat } from './spoken-chat.ts';

export function open(ground: Ground) {
  const { server, accounts } = ground;
  const realtime = realtimeService(server, accounts);
  const meetings = meetingRoutes(accounts);
  return {
    routes: {
      ...realtime.routes,
      ...meetings.routes,
      ...spokenChat(ground),
      'POST /api/voice/log': (call) => {
        accounts.accountOf(call);
        return {};
      },
      'POST /control/talk-live': onPress(({ connects, drop, says }) => {
        if (says) void realtime.controls.ownerSays(says);
        if (connects) realtime.controls.neverConnect(connects === 'no');
        if (drop) realtime.controls.drop();
      }),
    },
    section: () => html`
      <h2>Talk live</h2>
      <form method="post" action="/control/talk-live">
        <button name="drop" value="yes">Drop the calls</button>
        <button name="connects" value="no">Let no call connect</button>
        <button name="connects" value="yes">Let them connect</button>
      </form>
      <form method="post" action="/control/talk-live">
        <input name="says" aria-label="What the owner says" />
        <button>Say it in the calls</button>
      </form>
    `,
    controls: { ...realtime.controls, ...meetings.controls },
    end: realtime.end,
  } satisfies Area;
}
