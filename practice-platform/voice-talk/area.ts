import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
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
    },
    controls: { ...realtime.controls, ...meetings.controls },
    end: realtime.end,
  } satisfies Area;
}
