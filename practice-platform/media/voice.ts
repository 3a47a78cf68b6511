// Speech, and a stand-in for the realtime service.
import type { Accounts } from '../accounts/accounts.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';
import { speechFile } from './speech.ts';

export function voiceRoutes({ accountOf }: Accounts): Routes {
  async function speech(call: Call) {
    accountOf(call);
    const { text, voice, lang } = call.body;
    const body = await speechFile(asText(text), { voice: asText(voice), language: asText(lang) });
    return { headers: { 'content-type': 'audio/wav' }, body };
  }

  function realtimeAnswer({ headers }: Call) {
    if (!headers.authorization?.startsWith('Bearer ')) throw new Refusal(401, 'No key');
    return { status: 201, headers: { 'content-type': 'application/sdp' }, body: 'v=0\r\ns=practice\r\n' };
  }

  return {
    'POST /api/voice/meeting/tts': speech,
    'POST /api/agents/core/speak': speech,
    'POST /v1/realtime/calls': realtimeAnswer,
    'POST /v1/realtime': realtimeAnswer,
  };
}
