// Replaces the realtime service, with which the owner talks to an AI model. A key allows one call, in which a scripted
// model speaks and uses the tools that the app offers it in the chosen mode.
import { randomUUID } from 'node:crypto';
import type { Accounts } from '../accounts/accounts.ts';
import { speech } from '../media/speech.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';
import type { Server } from '../server/server.ts';
import type { Line } from './realtime-line.ts';

const KEY_MS = 60_000;
const VOICE = 0.02;
const SILENCE_MS = 600;

/** What the owner says next, by mode. The last line repeats. */
const LINES: Record<string, string[]> = {
  build: ['Build me a page for the spring cakes.', 'How far is it?', 'Make the heading larger.'],
  agent: ['What is important today?', 'Please tell the mill that we need more flour.', 'Yes, approve it.'],
  chat: ['Good morning. How are you?', 'What could I bake this week?'],
};
const SMALL_TALK = [
  'Good morning! It is nice to hear you. What shall we talk about?',
  'Something with lemon, I think. Spring is nearly here.',
];

interface Session {
  mode: string;
  until: number;
}

const nothingYet = () => ({ frames: 0, loudest: 0, outputs: [] as string[] });

interface Talk {
  line: Line;
  call(name: string, input: object): Promise<void>;
  /** Acts as if the owner had said this. */
  hear(words: string): Promise<void>;
}

export function realtimeService(server: Server, { accountOf }: Accounts) {
  const keys = new Map<string, Session>();
  const talks = new Set<Talk>();
  /** Lines set by a test, which the owner says before the usual `LINES`. */
  let script: string[] = [];
  let neverConnects = false;
  let arrived = nothingYet();

  async function take({ mode }: Session, sdp: string) {
    const lines = [...(LINES[mode] ?? LINES.chat!)];
    const smallTalk = [...SMALL_TALK];
    let [isSpeaking, silentSince, turn] = [false, 0, 0];
    const tell = (event: object) => line.tell(event);

    async function respond(speak: (isCurrent: () => boolean) => Promise<void>) {
      const current = ++turn;
      line.hush();
      tell({ type: 'response.created' });
      await speak(() => current === turn);
      tell({ type: 'response.done' });
    }

    const say = (text: string) =>
      respond(async (isCurrent) => {
        const samples = await speech(text, { voice: mode });
        if (!isCurrent()) return;
        for (const delta of text.split(/(?<=\s)/))
          tell({ type: 'response.output_audio_transcript.delta', delta });
        tell({ type: 'response.output_audio_transcript.done', transcript: text });
        await line.say(samples);
      });

    const call = (name: string, input: object) =>
      respond(async () => {
        const call_id = `call_${randomUUID().slice(0, 8)}`;
        tell({ type: 'response.output_item.added', item: { type: 'function_call', call_id, name } });
        tell({ type: 'response.function_call_arguments.done', call_id, arguments: JSON.stringify(input) });
      });

    function answer(said: string) {
      if (mode === 'chat') return say(smallTalk.length > 1 ? smallTalk.shift()! : smallTalk[0]!);
      if (mode === 'build')
        return /how far/i.test(said)
          ? call('get_build_progress', {})
          : call('build_app', { instruction: said });
      return /\b(yes|approve|reject)\b/i.test(said)
        ? call('approve_action', { approve: !/reject/i.test(said) })
        : call('ask_agent', { message: said });
    }

    function begin() {
      turn++; // stops an answer that is being spoken
      line.hush();
      tell({ type: 'input_audio_buffer.speech_started' });
    }
    function end(said: string) {
      tell({ type: 'conversation.item.input_audio_transcription.completed', transcript: said });
      return answer(said);
    }

    function hear(samples: Int16Array) {
      const level = Math.sqrt(
        samples.reduce((sum, one) => sum + (one / 32768) ** 2, 0) / (samples.length || 1),
      );
      arrived.frames++;
      arrived.loudest = Math.max(arrived.loudest, level);
      if (level > VOICE) {
        silentSince = 0;
        if (isSpeaking) return;
        isSpeaking = true;
        return begin();
      }
      silentSince ||= Date.now();
      if (!isSpeaking || Date.now() - silentSince < SILENCE_MS) return;
      isSpeaking = false;
      void end(script.shift() ?? (lines.length > 1 ? lines.shift()! : lines[0]!));
    }

    /** The last answer of a tool, which the calling page has run for the model. The model then speaks about it. */
    let output = '';
    function message({ type, item }: Record<string, unknown>) {
      if (type === 'conversation.item.create') {
        output = asText(Object(item).output);
        arrived.outputs.push(output);
      } else if (type === 'response.create') void say(wordsAbout(output));
    }

    const { answerOffer } = await import('./realtime-line.ts');
    const line = await answerOffer(
      sdp,
      {
        frame: hear,
        message,
        ended() {
          talks.delete(talk);
          forget();
        },
      },
      { neverConnects },
    );
    const talk: Talk = {
      line,
      call,
      hear(words) {
        begin();
        return end(words);
      },
    };
    const forget = server.holdLine({ destroy: line.end });
    talks.add(talk);
    return line.answer;
  }

  async function takeOffer({ headers, bytes }: Call) {
    const sdp = bytes.toString();
    const key = headers.authorization?.replace('Bearer ', '') ?? '';
    const reply = (body: string) => ({ status: 201, headers: { 'content-type': 'application/sdp' }, body });
    // an offer without sound gets an empty answer; its key is neither checked nor used up
    if (key && !sdp.includes('m=audio')) return reply('v=0\r\ns=practice\r\n');
    const session = keys.get(key);
    keys.delete(key);
    if (!session || session.until < Date.now()) throw new Refusal(401, 'This key was used, or is too old.');
    return reply(await take(session, sdp));
  }

  const routes: Routes = {
    'POST /api/voice/session': (call) => {
      accountOf(call);
      const value = `ek_${randomUUID().replaceAll('-', '')}`;
      keys.set(value, { mode: asText(call.body.mode), until: Date.now() + KEY_MS });
      return { body: { value, model: 'gpt-realtime' } };
    },
    'POST /v1/realtime/calls': takeOffer,
    'POST /v1/realtime': takeOffer,
  };

  return {
    routes,
    controls: {
      /** Sets the lines that the owner says next. */
      willHear: (...lines: string[]) => void (script = lines),
      /** How much sound arrived, its loudest moment, and the answers of the page's tools. */
      arrived: () => arrived,
      forgetArrived: () => void (arrived = nothingYet()),
      openCalls: () => talks.size,
      ownerSays: (words: string) => Promise.all([...talks].map((talk) => talk.hear(words))),
      callTool: (name: string, input: object = {}) =>
        Promise.all([...talks].map((talk) => talk.call(name, input))),
      drop: () => talks.forEach(({ line }) => line.end()),
      /** Sets whether new calls fail to connect, although their offers are answered. */
      neverConnect: (never: boolean) => void (neverConnects = never),
    },
    end: () => talks.forEach(({ line }) => line.end()),
  };
}

/**
 * What the scripted model says about a tool's answer. An answer without Hebrew letters is an agent's reply and is read
 * out; one in Hebrew is an instruction to the model.
 */
function wordsAbout(output: string): string {
  if (/^[^א-ת]*$/.test(output)) return output.slice(0, 300);
  const [, title] = /לאשר או לדחות.*"(.*)"/s.exec(output) ?? [];
  if (title) return `This is about: ${title}. Do you approve it?`;
  if (/נכשל|תקלה|לא התקבל|לא עבר/.test(output)) return 'I am sorry, that did not work. Shall I try again?';
  return 'That is done. What would you like next?';
}
