// Stands in for the provider of avatars: thirty faces and thirty voices, with their pictures, films and sounds.
import { readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { h264, madeFilm } from '../films/film-files.ts';
import { portrait } from '../media/portraits.ts';
import { sampleClip } from '../media/sample-clip.ts';
import { speechFile } from '../media/speech.ts';
import type { Reply, Routes } from '../server/routes.ts';

const people =
  'Anna Ben Carla Daniel Elena Felix Grace Hugo Ines Jonas Karin Leo Maya Nico Olga Paul Rina Sami Tova Umar Vera Will Xenia Yair Zoe Amit Bella Chen Dina Eyal'.split(
    ' ',
  );
const MEDIA = '/practice/avatars';

const pictureOf = (address: string, name: string) =>
  `${address}${MEDIA}/faces/${encodeURIComponent(name)}.png`;

/** Two faces are the owner's own, and one of them isn't ready. */
export const facesOf = (address: string) =>
  people.map((name, at) => ({
    id: `face-${name.toLowerCase()}`,
    name: at === 3 ? '' : name,
    status: at === 1 ? 'training' : 'completed',
    type: at < 2 ? 'user' : 'system',
    image_url: pictureOf(address, name),
    video_url: at % 5 === 4 ? '' : `${address}${MEDIA}/films/${name}.mp4`,
  }));

export interface ProviderVoice {
  value: string;
  name: string;
  kind: 'stock' | 'user';
  status: string;
  sample_url?: string;
}

export const stockVoices = (address: string): ProviderVoice[] =>
  people.map((name, at) => ({
    value: `voice-${name.toLowerCase()}`,
    name: `${name}, ${['warm', 'clear', 'calm'][at % 3]}`,
    kind: 'stock',
    status: 'completed',
    sample_url: at % 7 === 6 ? undefined : `${address}${MEDIA}/voices/${name}.wav`,
  }));

async function talkingFilm(name: string): Promise<Uint8Array> {
  const stem = join(tmpdir(), `practice-face-${name}`);
  try {
    const film = await madeFilm(`face-${name}.mp4`, async () => {
      await writeFile(`${stem}.png`, portrait(name));
      await writeFile(
        `${stem}.wav`,
        await speechFile(`Hello, I am ${name}. How can I help?`, { voice: name }),
      );
      const nod = "crop=220:220:'10+4*sin(2*PI*t)':'10+6*sin(3*PI*t)'";
      return ['-loop', '1', '-i', `${stem}.png`, '-i', `${stem}.wav`, '-vf', nod, '-shortest', ...h264];
    });
    return await readFile(film);
  } catch {
    return sampleClip();
  }
}

const file = (type: string, body: Uint8Array): Reply => ({ headers: { 'content-type': type }, body });
const nameIn = (given = '') => given.replace(/\.\w+$/, '');

/** Open to everybody, like the provider's own files. */
export const providerMedia: Routes = {
  [`GET ${MEDIA}/faces/{file}`]: ({ ids }) => file('image/png', portrait(nameIn(ids.file))),
  [`GET ${MEDIA}/films/{file}`]: async ({ ids }) => {
    const name = nameIn(ids.file);
    if (!people.includes(name)) return { status: 404 };
    return file('video/mp4', await talkingFilm(name));
  },
  [`GET ${MEDIA}/voices/{file}`]: async ({ ids }) => {
    const name = nameIn(ids.file);
    return file(
      'audio/wav',
      await speechFile(`Hello, this is ${name}. How can I help you today?`, { voice: name }),
    );
  },
  'GET /rivedo-personas/{file}': ({ ids }) => file('image/png', portrait(`ai_${nameIn(ids.file)}`)),
};
