// Spoken texts. The speaker's name decides the voice. If no speech program is installed, each word becomes a tone.
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

export const RATE = 24_000;
const run = promisify(execFile);

const VOICES = ['en+m3', 'en+f2', 'en+m5', 'en+f4', 'en+m7', 'en+f5'];

interface Speaker {
  voice?: string;
  language?: string;
}

/** Speaks a text. Returns 16-bit samples, 24,000 per second. */
export async function speech(
  text: string,
  { voice = '', language = 'en' }: Speaker = {},
): Promise<Int16Array> {
  const sum = [...voice].reduce((total, letter) => total + letter.charCodeAt(0), 0);
  const name = language === 'he' && /[א-ת]/.test(text) ? 'he' : VOICES[sum % VOICES.length]!;
  try {
    const speaking = run('espeak-ng', ['-v', name, '-s', '170', '--stdin', '--stdout'], {
      encoding: 'buffer',
      maxBuffer: 32 * 1024 * 1024,
    });
    speaking.child.stdin?.on('error', () => {}); // if the program is missing or has ended, `speaking` rejects anyway
    speaking.child.stdin?.end(text.slice(0, 1400));
    const { stdout } = await speaking;
    const rate = stdout.readUInt32LE(24);
    return atRate(samplesIn(stdout.subarray(44)), rate);
  } catch {
    return tones(text, 220 + (sum % 6) * 40);
  }
}

export async function speechFile(text: string, speaker?: Speaker): Promise<Buffer> {
  const samples = await speech(text, speaker);
  const sound = Buffer.alloc(44 + samples.length * 2);
  sound.write('RIFF____WAVEfmt ', 0);
  sound.writeUInt32LE(sound.length - 8, 4);
  sound.writeUInt32LE(16, 16);
  sound.writeUInt16LE(1, 20);
  sound.writeUInt16LE(1, 22);
  sound.writeUInt32LE(RATE, 24);
  sound.writeUInt32LE(RATE * 2, 28);
  sound.writeUInt16LE(2, 32);
  sound.writeUInt16LE(16, 34);
  sound.write('data', 36);
  sound.writeUInt32LE(samples.length * 2, 40);
  samples.forEach((sample, at) => sound.writeInt16LE(sample, 44 + at * 2));
  return sound;
}

export const samplesIn = (bytes: Buffer) =>
  Int16Array.from({ length: bytes.length >> 1 }, (_, at) => bytes.readInt16LE(at * 2));

function atRate(samples: Int16Array, rate: number): Int16Array {
  const length = Math.floor((samples.length * RATE) / rate);
  return Int16Array.from({ length }, (_, at) => samples[Math.floor((at * rate) / RATE)] ?? 0);
}

/** One tone for each word. */
function tones(text: string, pitch: number): Int16Array {
  const words = text.trim().split(/\s+/).length;
  const word = RATE * 0.22;
  return Int16Array.from({ length: Math.floor(words * word) }, (_, at) =>
    at % word > word * 0.8 ? 0 : 6000 * Math.sin((2 * Math.PI * pitch * at) / RATE),
  );
}
