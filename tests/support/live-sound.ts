// Watches the microphones, connections and sounds that a screen has open. Call it before the screen opens.
import type { Page } from 'playwright-core';

export async function watchSound(page: Page) {
  const watched = await page.evaluateHandle(() => {
    const opened = {
      tracks: [] as MediaStreamTrack[],
      connections: [] as RTCPeerConnection[],
      contexts: [] as AudioContext[],
      playing: new Set<HTMLMediaElement>(),
      mostAtOnce: 0,
    };
    const note = <Made extends object>(name: string, list: Made[]) => {
      const construct = (made: new () => Made, values: [], to: new () => Made) => {
        const one = Reflect.construct(made, values, to) as Made;
        list.push(one);
        return one;
      };
      Reflect.set(window, name, new Proxy(Reflect.get(window, name), { construct }));
    };
    note('RTCPeerConnection', opened.connections);
    note('AudioContext', opened.contexts);
    const { mediaDevices } = navigator;
    const open = mediaDevices.getUserMedia.bind(mediaDevices);
    mediaDevices.getUserMedia = async (wanted) => {
      const stream = await open(wanted);
      opened.tracks.push(...stream.getTracks());
      return stream;
    };
    // listens at each element, since the page gets no events of audio elements outside its document
    const play = HTMLMediaElement.prototype.play;
    HTMLMediaElement.prototype.play = function () {
      const quiet = () => opened.playing.delete(this);
      for (const end of ['pause', 'ended', 'error']) this.addEventListener(end, quiet);
      if (this.src) opened.playing.add(this);
      opened.mostAtOnce = Math.max(opened.mostAtOnce, opened.playing.size);
      return play.call(this);
    };
    return opened;
  });

  return {
    alive: () =>
      watched.evaluate(({ tracks, connections, contexts, playing }) => [
        ...tracks.filter(({ readyState }) => readyState === 'live').map(({ kind }) => `${kind} track`),
        ...connections.filter(({ signalingState }) => signalingState !== 'closed').map(() => 'connection'),
        ...contexts.filter(({ state }) => state !== 'closed').map(() => 'audio context'),
        ...[...playing].map(() => 'playing sound'),
      ]),
    /** How much sound has arrived over the latest connection. */
    heard: () =>
      watched.evaluate(async ({ connections }) => {
        const stats = (await connections.at(-1)?.getStats()) ?? new Map<string, Record<string, unknown>>();
        const all = [...(stats as Map<string, Record<string, unknown>>).values()];
        return Number(all.find(({ type }) => type === 'inbound-rtp')?.totalAudioEnergy ?? 0);
      }),
    mostAtOnce: () => watched.evaluate(({ mostAtOnce }) => mostAtOnce),
  };
}
