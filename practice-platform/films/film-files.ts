// Video footage, a photo and sounds. The encoder makes each on first use, and they are kept for later launches.
import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';

const start = promisify(execFile);
/** Increase the number at the end after changing a film, so that old files aren't used. */
const folder = resolve('.local', 'practice-films-1');

export const sentences = [
  'Good morning from the bakery.',
  'Today the rye bread is fresh.',
  'Come by before noon.',
];

export const source = (name: string, graph: string) => ['-f', 'lavfi', '-i', `${name}=${graph}`];
export const h264 = [
  '-c:v',
  'libx264',
  '-preset',
  'veryfast',
  '-crf',
  '22',
  '-pix_fmt',
  'yuv420p',
  '-c:a',
  'aac',
];
const oven = 's=1280x720:r=30:c0=0xf2c078:c1=0x8c4a1f:c2=0xfbe8c9:n=3:speed=0.03';

/** Each function returns the encoder's arguments, without the output file. */
const films = {
  /** Nine seconds of speech, with a pause of over a second after each sentence. */
  'footage.mp4': async () => {
    const spoken = await Promise.all(sentences.map((text, index) => speech(`sentence-${index}`, text)));
    const inputs = spoken.flatMap((file) => ['-i', file]);
    const padded = spoken.map((_, index) => `[${index + 1}:a]aresample=48000,apad=whole_dur=3[s${index}]`);
    const joined = `${spoken.map((_, index) => `[s${index}]`).join('')}concat=n=${spoken.length}:v=0:a=1,atrim=0:9[a]`;
    const graph = ['-filter_complex', [...padded, joined].join(';'), '-map', '0:v', '-map', '[a]'];
    return [...source('gradients', `${oven}:d=9`), ...inputs, ...graph, '-t', '9', ...h264];
  },
  /** From the first second on, each second starts with one white frame and a beep. */
  'flashes.mp4': async () => [
    ...source('color', 'c=0x203040:s=640x360:r=30:d=20'),
    ...source('aevalsrc', "'if(gte(t,0.999)*lt(mod(t,1),0.05),0.8*sin(2*PI*1000*t),0)':s=48000:d=20"),
    ...['-vf', "drawbox=c=white:t=fill:enable='gte(n,30)*eq(mod(n,30),0)'", ...h264],
  ],
  /** Filmed upright: the stored frames lie on their side. */
  'turned.mp4': async () => {
    const lying = await film('footage.mp4');
    return ['-i', lying, '-t', '2', '-c', 'copy', '-metadata:s:v:0', 'rotate=90'];
  },
  'photo.jpg': async () => [...source('gradients', `${oven}:seed=7:d=1`), '-frames:v', '1', '-q:v', '3'],
  'music.mp3': async () => [
    ...source('aevalsrc', "'0.2*sin(2*PI*t*(220+55*floor(mod(t*2,4))))+0.15*sin(2*PI*t*110)':s=44100:d=6"),
    ...['-c:a', 'libmp3lame', '-b:a', '128k'],
  ],
  'voiceover.mp3': async () => ['-i', await speech('voiceover', sentences.join(' ')), '-c:a', 'libmp3lame'],
} satisfies Record<string, () => Promise<string[]>>;

type FilmName = keyof typeof films;
export const isFilm = (name: string): name is FilmName => name in films;

/** The path of the finished file. */
export const filmPath = (name: FilmName) => join(folder, name);

const making = new Map<string, Promise<string>>();

export function film(name: FilmName): Promise<string> {
  return madeFilm(name, films[name]);
}

/** Any other file made by the encoder, created once with the arguments that `args` returns. */
export function madeFilm(name: string, args: () => Promise<string[]>): Promise<string> {
  return makeOnce(name, async (output) => {
    await encode([...(await args()), output]);
  });
}

const encode = (args: string[]) => start('ffmpeg', ['-v', 'error', '-nostdin', '-y', ...args]);

/** Uses the speech program if it is installed, else a tone as long as the words would take. */
function speech(name: string, text: string): Promise<string> {
  return makeOnce(`${name}.wav`, async (output) => {
    await start('espeak-ng', ['-v', 'en', '-s', '170', '-w', output, text]).catch(() =>
      encode([...source('sine', `f=300:d=${0.35 * text.split(' ').length}`), output]),
    );
  });
}

/** Other processes may make the same file; the last one to finish replaces it. */
function makeOnce(name: string, make: (output: string) => Promise<void>): Promise<string> {
  const file = join(folder, name);
  async function work() {
    if (existsSync(file)) return file;
    mkdirSync(folder, { recursive: true });
    const unfinished = join(folder, `${process.pid}-${name}`);
    await make(unfinished);
    renameSync(unfinished, file);
    return file;
  }
  const made = making.get(name) ?? work();
  making.set(name, made);
  made.catch(() => making.delete(name));
  return made;
}
