// Speech, which is half a second of silence here, the ticket of the live socket, and a stand-in for the realtime service.
import { randomUUID } from 'node:crypto';
import type { Accounts } from '../accounts/accounts.ts';
import { Refusal, type Call, type Routes } from '../server/routes.ts';
import { silence } from './sample-files.ts';

export function voiceRoutes({ accountOf }: Accounts): Routes {
  function speech(call: Call) {
    accountOf(call);
    return { headers: { 'content-type': 'audio/wav' }, body: silence(4044) };
  }

  function realtimeAnswer({ headers }: Call) {
    if (!headers.authorization?.startsWith('Bearer ')) throw new Refusal(401, 'No key');
    return { status: 201, headers: { 'content-type': 'application/sdp' }, body: 'v=0\r\ns=practice\r\n' };
  }

  return {
    'POST /api/voice/meeting/tts': speech,
    'POST /api/agents/core/speak': speech,
    'POST /api/agents/core/live-ticket': (call) => {
      accountOf(call);
      return { body: { ticket: randomUUID(), path: '/api/agents/core/live', enabled: true } };
    },
    'POST /v1/realtime/calls': realtimeAnswer,
    'POST /v1/realtime': realtimeAnswer,
  };
}
