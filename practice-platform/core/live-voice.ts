// The spoken conversation with the agent manager on the app's Core screen. There is no speech recognition: speech and
// silence are told apart by volume, and after each utterance the next line of a script counts as heard.
import { randomUUID } from 'node:crypto';
import { WebSocketServer, type WebSocket } from 'ws';
import type { Accounts } from '../accounts/accounts.ts';
import { RATE, samplesIn, speech } from '../media/speech.ts';
import { asText, type Routes } from '../server/routes.ts';
import type { Server } from '../server/server.ts';

const PATH = '/api/agents/core/live';
const TICKET_MS = 60_000;
const VOICE = 0.02;
const SILENCE_MS = 700;
const PIECE = RATE / 5;

const LINES = ['What is important today?', 'Make me a page for the spring cakes.'];
const REPLY = 'Two invoices are open, and the mill delivers on Thursday.';

/**
 * `refused`: the connection breaks. `silent`: the platform never speaks. `off`: there is no live voice. `unavailable`:
 * the same, but the app learns it only after connecting.
 */
type Manner = 'ready' | 'refused' | 'silent' | 'unavailable' | 'off';

export function liveVoice(server: Server, { accountOf }: Accounts) {
  const tickets = new Map<string, { owner: string; until: number }>();
  const talks = new Map<string, { end(reason: string): void }>();
  let manner: Manner = 'ready';
  let lines = [...LINES];
  /** What has arrived: the number of samples, the loudest volume, and all messages. */
  const arrived = { samples: 0, loudest: 0, messages: [] as Record<string, unknown>[] };

  const sockets = new WebSocketServer({ noServer: true });
  server.takeSockets(PATH, (request, connection, head) => {
    if (manner === 'refused') return void connection.destroy();
    sockets.handleUpgrade(request, connection as never, head, talk);
  });

  function talk(socket: WebSocket) {
    let owner = '';
    let turn = 0;
    let isSpeaking = false;
    let silentSince = 0;
    const tell = (message: object) => socket.readyState === 1 && socket.send(JSON.stringify(message));

    function end(reason: string) {
      tell({ type: 'ended', reason });
      socket.close();
    }
    const own = { end };

    function start({ ticket }: Record<string, unknown>) {
      const known = tickets.get(asText(ticket));
      tickets.delete(asText(ticket));
      if (!known || known.until < Date.now()) return end('ticket');
      owner = known.owner;
      talks.get(owner)?.end('replaced');
      talks.set(owner, own);
      if (manner !== 'silent') tell({ type: manner === 'unavailable' ? 'unavailable' : 'ready' });
    }

    async function say(text: string) {
      const began = Date.now();
      const current = ++turn;
      const samples = await speech(text, { voice: 'core' });
      if (current !== turn) return;
      tell({ type: 'say_start', turn });
      tell({ type: 'latency', first_audio_s: (Date.now() - began) / 1000 });
      for (const word of text.split(/(?<=\s)/)) tell({ type: 'say_delta', turn, text: word });
      for (let at = 0; at < samples.length; at += PIECE) {
        const piece = samples.subarray(at, at + PIECE);
        const audio = Buffer.from(piece.buffer, piece.byteOffset, piece.byteLength).toString('base64');
        tell({ type: 'audio', turn, audio });
      }
      tell({ type: 'say', turn, text });
    }

    function answer(line: string) {
      if (/\b(make|build|create)\b/i.test(line)) {
        tell({ type: 'delegate', request: line });
        void say('I’ll pass that on to the team.');
      } else void say(REPLY);
    }

    function hear(samples: Int16Array) {
      const level = Math.sqrt(
        samples.reduce((sum, one) => sum + (one / 32768) ** 2, 0) / (samples.length || 1),
      );
      arrived.samples += samples.length;
      arrived.loudest = Math.max(arrived.loudest, level);
      const now = Date.now();
      if (level > VOICE) {
        silentSince = 0;
        if (isSpeaking) return;
        isSpeaking = true;
        turn++; // stops an answer that is being spoken
        tell({ type: 'hearing' });
        tell({ type: 'interrupt' });
        return;
      }
      silentSince ||= now;
      if (!isSpeaking || now - silentSince < SILENCE_MS) return;
      isSpeaking = false;
      const line = lines.shift() ?? LINES[0]!;
      for (const word of line.split(/(?<=\s)/)) tell({ type: 'heard_delta', text: word });
      tell({ type: 'heard_end' });
      tell({ type: 'heard', text: line });
      answer(line);
    }

    socket.on('message', (data) => {
      const message = JSON.parse(String(data)) as Record<string, unknown>;
      if (message.type !== 'audio') arrived.messages.push(message);
      if (message.type === 'start') start(message);
      else if (!owner) end('ticket');
      else if (message.type === 'audio') hear(samplesIn(Buffer.from(asText(message.audio), 'base64')));
      else if (message.type === 'text') answer(asText(message.text));
      else if (message.type === 'team_answer' && message.text) void say(asText(message.text).slice(0, 200));
      else if (message.type === 'stop') socket.close();
    });
    socket.on('close', () => {
      if (talks.get(owner) === own) talks.delete(owner);
    });
  }

  const routes: Routes = {
    'POST /api/agents/core/live-ticket': (call) => {
      const ticket = randomUUID();
      tickets.set(ticket, { owner: accountOf(call).id, until: Date.now() + TICKET_MS });
      return { body: { ticket, path: PATH, enabled: manner !== 'off' } };
    },
  };

  return {
    routes,
    controls: {
      behave: (next: Manner) => void (manner = next),
      /** Sets the lines that count as heard next. */
      willHear: (...next: string[]) => void (lines = next),
      arrived: () => arrived,
      openTalks: () => talks.size,
    },
    end() {
      server.takeSockets(PATH);
      sockets.clients.forEach((socket) => socket.terminate());
    },
  };
}
