// Sound as it travels on the live socket: 16-bit samples, 24,000 a second, as base64.

export const RATE = 24_000;

export function pcmToB64(samples: Float32Array): string {
  const bytes = new Uint8Array(samples.length * 2);
  const view = new DataView(bytes.buffer);
  samples.forEach((sample, at) => view.setInt16(at * 2, Math.max(-1, Math.min(1, sample)) * 32767, true));
  let text = '';
  for (let at = 0; at < bytes.length; at += 8192)
    text += String.fromCharCode(...bytes.subarray(at, at + 8192));
  return btoa(text);
}

/** Decodes sound from base64. An odd last byte is dropped. */
export function b64ToPcm(text: string): Float32Array<ArrayBuffer> {
  const bytes = Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
  const view = new DataView(bytes.buffer);
  return Float32Array.from({ length: bytes.length >> 1 }, (_, at) => view.getInt16(at * 2, true) / 32768);
}

/** Converts sound from the device's rate to 24 kHz, in blocks. The next sample's place carries over between blocks. */
export function resampler(deviceRate: number) {
  const step = deviceRate / RATE;
  let position = 0;
  return (block: Float32Array): Float32Array => {
    const samples: number[] = [];
    for (; position < block.length; position += step) {
      const at = Math.floor(position);
      const [here = 0, next = here] = [block[at], block[at + 1]];
      samples.push(here + (next - here) * (position - at));
    }
    position -= block.length;
    return Float32Array.from(samples);
  };
}

export function joined(pieces: Float32Array[]): Float32Array {
  const whole = new Float32Array(pieces.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const piece of pieces) {
    whole.set(piece, at);
    at += piece.length;
  }
  return whole;
}
