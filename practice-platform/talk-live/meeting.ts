// Decides who speaks in a meeting: the agents take turns, but the owner's words come first.
import type { Accounts } from '../accounts/accounts.ts';
import { asText, type Routes } from '../server/routes.ts';

interface Speaker {
  id: string;
  name: string;
}

const LINES = [
  'Saturday is the busiest day. I would bake a third more bread.',
  'Then we need flour by Thursday. The mill can still deliver.',
  'I can tell our regular customers today, if everybody agrees.',
  'Let’s begin with the lemon cakes. They sold out last week.',
  'Good. I will have the numbers ready tomorrow.',
];

export function meetingRoutes({ accountOf }: Accounts) {
  let isOn = true;
  let turns = 0;

  const routes: Routes = {
    'GET /api/voice/meeting/config': (call) => {
      accountOf(call);
      return { body: { enabled: isOn, voices: ['alloy', 'ash', 'coral', 'echo', 'sage'], max_agents: 4 } };
    },
    'POST /api/voice/meeting/turn': (call) => {
      accountOf(call);
      const { directive, directed_agent_id, agents } = call.body;
      const speakers = agents as Speaker[];
      const wish = asText(directive);
      const speaker =
        speakers.find(({ id }) => id === directed_agent_id) ?? speakers[turns % speakers.length]!;
      const text = wish ? `You said: ${wish} I agree.` : LINES[turns % LINES.length];
      turns++;
      return { body: { agent_id: speaker.id, name: speaker.name, text } };
    },
  };
  return { routes, controls: { offerMeetings: (offered: boolean) => void (isOn = offered) } };
}
