// One call of the realtime service, with which the owner talks to an AI model: sound in both directions as Opus, and a
// data channel for events. There is no speech recognition: speech and silence are told apart by volume.
import OpusScript from 'opusscript';
import {
  MediaStream,
  MediaStreamTrack,
  RTCPeerConnection,
  RtpHeader,
  RtpPacket,
  type RTCDataChannel,
} from 'werift';
import { RATE, samplesIn } from '../media/speech.ts';

const HOST = '127.0.0.1';
const FRAME_MS = 20;
const FRAME = (RATE * FRAME_MS) / 1000;
/** Ticks per frame. Opus always counts 48,000 a second in RTP, whatever the samples' rate. */
const TICKS = 48 * FRAME_MS;
const OPUS = 111;
const LONGEST_CONNECTING_MS = 15_000;

interface Heard {
  /** Called with each frame of the owner's voice. */
  frame(samples: Int16Array): void;
  message(event: Record<string, unknown>): void;
  ended(): void;
}

export type Line = Awaited<ReturnType<typeof answerOffer>>;

/** Answers a page that wants to call. With `neverConnects` the page can't use the answer to connect. */
export async function answerOffer(sdp: string, heard: Heard, { neverConnects = false } = {}) {
  const connection = new RTCPeerConnection({
    iceServers: [],
    iceUseIpv4: false,
    iceUseIpv6: false,
    iceAdditionalHostAddresses: [HOST],
    iceInterfaceAddresses: { udp4: HOST },
  });
  const track = new MediaStreamTrack({ kind: 'audio' });
  connection.addTrack(track, new MediaStream([track]));
  const encoder = new OpusScript(RATE, 1, OpusScript.Application.VOIP);
  const decoder = new OpusScript(RATE, 1, OpusScript.Application.VOIP);
  let channel: RTCDataChannel | undefined;
  let hasEnded = false;
  const givingUp = setTimeout(end, LONGEST_CONNECTING_MS);

  connection.onTrack.subscribe((coming) => {
    coming.onReceiveRtp.subscribe(({ payload }) => {
      if (!hasEnded && payload.length) heard.frame(samplesIn(decoder.decode(payload)));
    });
  });
  connection.onDataChannel.subscribe((opened) => {
    channel = opened;
    // the page has hung up; the connection itself would notice that much later
    opened.stateChanged.subscribe((state) => state === 'closed' && end());
    opened.onMessage.subscribe((data) => heard.message(JSON.parse(String(data)) as Record<string, unknown>));
  });
  connection.connectionStateChange.subscribe((state) => {
    if (state === 'connected') clearTimeout(givingUp);
    else if (['disconnected', 'failed', 'closed'].includes(state)) end();
  });

  /** The samples still to be sent. `sent` counts the frames that have left since `began`, the start of this speech. */
  let waiting = new Int16Array();
  let [sequence, timestamp, sent, began] = [0, 0, 0, 0];
  let whenSaid = () => {};
  const pace = setInterval(() => {
    const due = Math.floor((Date.now() - began) / FRAME_MS);
    for (; waiting.length && sent < due; sent++) {
      const frame = new Int16Array(FRAME);
      frame.set(waiting.subarray(0, FRAME));
      waiting = waiting.subarray(FRAME);
      const header = new RtpHeader({
        payloadType: OPUS,
        sequenceNumber: sequence,
        timestamp,
        marker: sent === 0,
      });
      track.writeRtp(new RtpPacket(header, encoder.encode(Buffer.from(frame.buffer), FRAME)));
      sequence = (sequence + 1) % 2 ** 16;
      timestamp = (timestamp + TICKS) % 2 ** 32;
    }
    if (!waiting.length) whenSaid();
  }, FRAME_MS);

  function end() {
    if (hasEnded) return;
    hasEnded = true;
    clearInterval(pace);
    clearTimeout(givingUp);
    whenSaid();
    void connection.close();
    encoder.delete();
    decoder.delete();
    heard.ended();
  }

  await connection.setRemoteDescription({ type: 'offer', sdp });
  await connection.setLocalDescription(await connection.createAnswer());
  const answer = connection.localDescription?.sdp ?? '';

  return {
    /** With a wrong certificate the caller refuses the connection at once. */
    answer: neverConnects ? answer.replace(/(a=fingerprint:\S+ )(..)/g, '$100') : answer,
    tell: (event: object) => channel?.readyState === 'open' && channel.send(JSON.stringify(event)),
    /** Resolves when everything was said, or was silenced. */
    say: (samples: Int16Array) =>
      new Promise<void>((resolve) => {
        waiting = Int16Array.from(samples);
        timestamp = (timestamp + Math.floor((Date.now() - began) / FRAME_MS - sent) * TICKS) % 2 ** 32;
        [sent, began] = [0, Date.now()];
        whenSaid = resolve;
      }),
    hush: () => void (waiting = new Int16Array()),
    end,
  };
}
