// What the app needs to make videos on the owner's computer: a plan of each video, footage, speech recognition, and an
// encoder to install.
import { createReadStream } from 'node:fs';
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { Refusal, type Call } from '../server/routes.ts';
import { encoderArchive } from './encoder-site.ts';
import { film, isFilm } from './film-files.ts';
import { heardWords } from './heard-words.ts';
import { planAt } from './plans.ts';

const types: Record<string, string> = { jpg: 'image/jpeg', mp3: 'audio/mpeg', mp4: 'video/mp4' };

export function open({ accounts }: Ground) {
  let hearing: 'works' | 'fails' | 'malformed' = 'works';

  async function filmOf({ ids: { name = '' } }: Call) {
    if (!isFilm(name)) throw new Refusal(404, 'File not found');
    const headers = { 'content-type': types[name.split('.')[1]!]! };
    return { headers, pieces: createReadStream(await film(name)) };
  }

  return {
    routes: {
      'GET /api/uploads/films/{name}': (call) => {
        accounts.accountOf(call);
        return filmOf(call);
      },
      'GET /practice/films/{name}': filmOf,
      'GET /api/uploads/plans/{plan}': (call) => {
        accounts.accountOf(call);
        return { headers: { 'content-type': 'application/json' }, body: planAt(call.ids.plan ?? '') };
      },
      'GET /practice/encoder/{kind}': ({ ids }) => encoderArchive(ids.kind ?? ''),
      'POST /api/desktop/video/words': async (call) => {
        accounts.accountOf(call);
        const { file, text } = call.body;
        if (!(file instanceof File)) throw new Refusal(422, 'The sound is missing');
        if (hearing === 'fails') throw new Refusal(503, 'Transcription isn’t available right now');
        if (hearing === 'malformed') return { body: { words: [['bread', 2, 1]] } };
        const words = await heardWords(
          Buffer.from(await file.arrayBuffer()),
          text ? String(text) : undefined,
        );
        return { body: { words, cost_usd: 0.004, mode: text ? 'aligned' : 'transcribed' } };
      },
    },
    controls: {
      hear(how: typeof hearing) {
        hearing = how;
      },
    },
  } satisfies Area;
}
