// The voice studio: voices from recordings, a price for each script, and audible speech.
import { spawn } from 'node:child_process';
import { buffer } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';
import type { Ground } from '../ground.ts';
import { speechFile } from '../media/speech.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';
import { charge } from '../credits-and-budgets/charge.ts';

const BASE = '/api/voice-studio';
const CLONE_MS = 900;
const MOST = 5;

interface Voice {
  id: string;
  name: string;
  status: string;
}

const readyVoices = (): Voice[] => [
  { id: 'voice-dana', name: 'Dana, warm', status: 'ready' },
  { id: 'voice-shop', name: 'הקול של החנות', status: 'ready' },
  { id: 'voice-ben', name: 'Ben', status: 'verification_required' },
];

/** Converts the sound to MP3; without an encoder it stays WAV. */
async function asMp3(sound: Buffer) {
  const encoder = spawn('ffmpeg', ['-v', 'error', '-i', 'pipe:0', '-f', 'mp3', 'pipe:1'], {
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  const started = new Promise<boolean>((resolve) => {
    encoder.on('error', () => resolve(false));
    encoder.on('spawn', () => resolve(true));
  });
  if (!(await started)) return { type: 'audio/wav', bytes: sound };
  encoder.stdin.end(sound);
  return { type: 'audio/mpeg', bytes: await buffer(encoder.stdout) };
}

const withoutTags = (text: string) => text.replace(/\[[^\]]*\]/g, ' ').trim();
const priceOf = (text: string) => Math.max(1, Math.ceil(withoutTags(text).length / 100));

export function open({ accounts, plans }: Ground) {
  const owners = new Map<string, Voice[]>();
  let isConfigured = true;
  let made = 0;

  function voicesOf(call: Call) {
    const { id } = accounts.accountOf(call);
    const own = owners.get(id) ?? (id === 'owner-dana' ? readyVoices() : []);
    owners.set(id, own);
    return own;
  }
  function voiceOf(call: Call) {
    const voice = voicesOf(call).find(({ id }) => id === call.body.voice_id);
    if (!voice) throw new Refusal(404, { code: 'voice_not_found' });
    if (voice.status !== 'ready') throw new Refusal(409, { code: 'voice_not_ready' });
    return voice;
  }

  const routes: Routes = {
    [`GET ${BASE}/voices`]: (call) => ({ body: { voices: voicesOf(call), configured: isConfigured } }),
    [`POST ${BASE}/voices`]: async (call) => {
      const own = voicesOf(call);
      const { sample, name, consent } = call.body;
      if (own.length >= MOST) throw new Refusal(409, { code: 'voice_limit' });
      if (consent !== 'true') throw new Refusal(422, { code: 'consent_required' });
      if (!(sample instanceof File)) throw new Refusal(422, { code: 'invalid_audio' });
      if (/wrong/i.test(asText(name))) throw new Refusal(502, { code: 'provider_failed' });
      await pause(CLONE_MS, undefined, { ref: false });
      const voice = { id: `voice-made-${++made}`, name: asText(name), status: 'ready' };
      own.unshift(voice);
      return { body: voice };
    },
    [`DELETE ${BASE}/voices/{voice}`]: (call) => {
      const own = voicesOf(call);
      const at = own.findIndex(({ id }) => id === call.ids.voice);
      if (at < 0) throw new Refusal(404, { code: 'voice_not_found' });
      own.splice(at, 1);
      return { body: { ok: true } };
    },
    [`POST ${BASE}/quote`]: (call) => {
      voiceOf(call);
      return { body: { credits: priceOf(asText(call.body.text)) } };
    },
    [`POST ${BASE}/direction`]: async (call) => {
      accounts.accountOf(call);
      await pause(400, undefined, { ref: false });
      const sentences = asText(call.body.text).match(/[^.!?\n]+[.!?\n]*\s*/g) ?? [];
      const tags = ['[warm, conversational] ', '', '[thoughtful] '];
      return { body: { text: sentences.map((sentence, at) => tags[at % 3] + sentence).join('') } };
    },
    [`POST ${BASE}/speech`]: async (call) => {
      const voice = voiceOf(call);
      const text = asText(call.body.text);
      const credits = priceOf(text);
      charge(accounts, plans, call, credits);
      const language = /[\u0590-\u05ff]/.test(text) ? 'he' : 'en';
      const { type, bytes } = await asMp3(await speechFile(withoutTags(text), { voice: voice.id, language }));
      return { headers: { 'content-type': type, 'x-voice-credits': String(credits) }, body: bytes };
    },
    'POST /control/voices': onPress(({ ready }) => controls.configure(!!ready)),
  };

  const controls = { configure: (isReady: boolean) => void (isConfigured = isReady) };

  const section = () => html`
    <h2>Voices</h2>
    <form method="post" action="/control/voices">
      The voice service is
      <button name="ready" value="yes">there</button>
      <button name="ready" value="">not set up</button>
    </form>
  `;
  return { routes, controls, section } satisfies Area;
}
