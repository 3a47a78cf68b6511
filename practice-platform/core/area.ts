// Routes that only the app's Core screen uses, where the owner talks with the agent manager: how often agents ask the
// owner, the questions that begin a conversation, and the things that agents make there.
import type { Ground } from '../ground.ts';
import { sampleClip } from '../media/sample-clip.ts';
import type { Area } from '../server/area.ts';
import { asText, Refusal, type Routes } from '../server/routes.ts';
import { businessSystems } from './business-systems.ts';
import { liveVoice } from './live-voice.ts';
import { cakePicture } from './pictures.ts';
import { addReadyWork } from './ready-work.ts';

const MODES = ['ask', 'auto', 'full'];

const pages: Record<string, { title: string; text: string }> = {
  'spring-cakes': {
    title: 'Spring cakes',
    text: 'Lemon, rhubarb, almond, strawberry and carrot. Baked every morning on Olive Street, from 24 a cake.',
  },
  'opening-hours': {
    title: 'Opening hours',
    text: 'Sunday to Thursday from 7:00 to 18:00, Friday from 6:30 to 14:00. Closed on Saturday.',
  },
};

const orderForm = `<form method="post" action="/practice/core/spring-cakes/customers" style="padding:0 120px 80px">
<input name="name" placeholder="Name" required> <input name="phone" placeholder="Phone"> <input name="email" placeholder="Email"> <button>Order</button></form>`;

export function open(ground: Ground) {
  const { server, accounts, conversationStore } = ground;
  const { accountOf } = accounts;
  const modes = new Map<object, string>();
  addReadyWork(conversationStore);

  const live = liveVoice(server, accounts);
  const systems = businessSystems(ground);

  const routes: Routes = {
    ...live.routes,
    ...systems.routes,
    'GET /api/agents/work-mode': (call) => ({ body: { mode: modes.get(accountOf(call)) ?? 'ask' } }),
    'PUT /api/agents/work-mode': (call) => {
      const mode = asText(call.body.mode);
      if (!MODES.includes(mode)) throw new Refusal(422, 'Unknown mode');
      modes.set(accountOf(call), mode);
      return { body: { mode } };
    },
    'GET /api/agents/opening-questions': (call) => {
      accountOf(call);
      const id = call.query.get('conversation_id');
      const last = conversationStore
        .all()
        .find((one) => one.id === id)
        ?.messages.at(-1);
      return { body: { opening: last?.metadata.opening ?? [] } };
    },
    'GET /api/uploads/core/{name}': (call) => {
      accountOf(call);
      const name = call.ids.name ?? '';
      if (name.startsWith('404')) throw new Refusal(404, 'No such file');
      if (name.endsWith('.webm')) return { headers: { 'content-type': 'video/webm' }, body: sampleClip() };
      return { headers: { 'content-type': 'image/png' }, body: cakePicture(name) };
    },
    'GET /practice/core/{page}': ({ ids }) => {
      const page = pages[ids.page ?? ''];
      if (!page) throw new Refusal(404, 'No such page');
      const { title, text } = page;
      const body = `<!doctype html><html lang="en"><meta charset="utf-8"><title>${title}</title>
<style>body{margin:0;font:24px/1.5 sans-serif;color:#33261d;background:#fbf3e6}header{padding:120px;background:#e9c79c}h1{margin:0;font-size:72px}p{max-width:24em;padding:40px 120px}</style>
<header><h1>${title}</h1></header><p>${text}</p>${ids.page === 'spring-cakes' ? orderForm : ''}</html>`;
      return { headers: { 'content-type': 'text/html; charset=utf-8' }, body };
    },
  };
  return {
    routes,
    controls: { live: live.controls, systems: systems.controls },
    end: live.end,
  } satisfies Area;
}
