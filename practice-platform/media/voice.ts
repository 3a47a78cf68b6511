// The route that reads texts aloud.
import type { Accounts } from '../accounts/accounts.ts';
import { asText, type Call, type Routes } from '../server/routes.ts';
import { speechFile } from './speech.ts';

export function voiceRoutes({ accountOf }: Accounts): Routes {
  async function speech(call: Call) {
    accountOf(call);
    const { text, voice, lang } = call.body;
    const body = await speechFile(asText(text), { voice: asText(voice), language: asText(lang) });
    return { headers: { 'content-type': 'audio/wav' }, body };
  }

  return {
    'POST /api/voice/meeting/tts': speech,
    'POST /api/agents/core/speak': speech,
  };
}
