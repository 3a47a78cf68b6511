// Scenes (scripts that an agent plays) in the agent's own browser, or on its own computer.
import type { Script } from '../agents/script.ts';
import { livePicturePath, pictureTroubles } from '../conversations/live-pictures.ts';

const STEP_SECONDS = 2;
const doings = ['Opening the mill’s shop', 'Reading the prices', 'Comparing the flours'];

const watched =
  (event_type: string) =>
  (seconds = 60): Script =>
    async function* ({ agentId, message, pause }) {
      const trouble = pictureTroubles.find((word) => message.includes(word));
      const metadata = { live_url: livePicturePath(agentId, trouble) };
      for (let step = 0; step * STEP_SECONDS < seconds; step++) {
        yield { oddEvent: { event_type, message: doings[step % doings.length], metadata } };
        await pause(STEP_SECONDS * 1000);
      }
      yield { say: 'Rye flour is the cheapest this week, at 18.50 a sack.' };
    };

export const browse = watched('browser_step');
export const computer = watched('computer_step');
