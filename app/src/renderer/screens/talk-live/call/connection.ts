// The connection to the realtime model: the microphone goes out, the model's voice comes in, and events go both ways.
import type { ScreenContext } from '../../host/index.ts';

interface Events {
  voice(stream: MediaStream): void;
  event(event: Record<string, unknown>): void;
  connected(): void;
  lost(): void;
}

export type Connection = ReturnType<typeof openConnection>;

export function openConnection({ qv2 }: Pick<ScreenContext, 'qv2'>, microphone: MediaStream, events: Events) {
  const peer = new RTCPeerConnection();
  const channel = peer.createDataChannel('oai-events');
  let isClosed = false;
  for (const track of microphone.getAudioTracks().slice(0, 1)) peer.addTrack(track, microphone);

  peer.ontrack = ({ streams: [stream] }) => stream && !isClosed && events.voice(stream);
  peer.onconnectionstatechange = () => {
    if (isClosed) return;
    if (peer.connectionState === 'connected') events.connected();
    if (['failed', 'disconnected', 'closed'].includes(peer.connectionState)) events.lost();
  };
  channel.onmessage = ({ data }) => {
    const event = readJson(data);
    if (event && !isClosed) events.event(event);
  };

  return {
    /** The page can't reach the service itself, so the main process exchanges the connection's offer and answer. */
    async negotiate(key: string, model: string) {
      await peer.setLocalDescription(await peer.createOffer());
      const sdp = await qv2.screen.realtimeSdp(model, peer.localDescription?.sdp ?? '', key);
      if (!isClosed) await peer.setRemoteDescription({ type: 'answer', sdp });
    },
    isOpen: () => channel.readyState === 'open',
    send: (event: object) => channel.readyState === 'open' && channel.send(JSON.stringify(event)),
    close() {
      isClosed = true;
      channel.close();
      peer.close();
    },
  };
}

function readJson(data: unknown): Record<string, unknown> | undefined {
  try {
    return Object(JSON.parse(String(data))) as Record<string, unknown>;
  } catch {
    return undefined;
  }
}
