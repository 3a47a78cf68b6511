// Plays the spoken answers of a live conversation: piece after piece without a gap, until they are silenced.
import { RATE } from './pcm.ts';

const AHEAD_S = 0.03;

export function openPlayback() {
  const context = new AudioContext();
  void context.resume();
  const playing = new Set<AudioBufferSourceNode>();
  let nextAt = 0;

  function hush() {
    for (const piece of playing) piece.stop();
    playing.clear();
    nextAt = 0;
  }

  return {
    play(samples: Float32Array<ArrayBuffer>) {
      const sound = context.createBuffer(1, samples.length, RATE);
      sound.copyToChannel(samples, 0);
      const piece = new AudioBufferSourceNode(context, { buffer: sound });
      piece.connect(context.destination);
      piece.onended = () => playing.delete(piece);
      const start = Math.max(context.currentTime + AHEAD_S, nextAt);
      piece.start(start);
      nextAt = start + sound.duration;
      playing.add(piece);
    },
    hush,
    isPlaying: () => playing.size > 0,
    end() {
      hush();
      void context.close();
    },
  };
}
