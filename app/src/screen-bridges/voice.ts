/**
 * Requests of the voice screens: spoken texts, tickets for talking live with the platform, and connections to an
 * outside service for spoken conversations.
 */
import { errorCode } from '../foundation/file-errors.ts';
import { readBodyLimited } from '../foundation/limited-body.ts';
import { platformAddress } from '../platform/address.ts';
import { api, apiBase } from '../platform/client.ts';
import { abortable, request, requestOutside } from '../platform/request.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { cut } from '../shared/cut.ts';
import { messageOf } from '../shared/error-mark.ts';
import type { CoreLiveTicket, RealtimeRequest, SpokenAudio } from '../shared/records/screen.ts';
import { refusal } from './request-rules.ts';

const LONGEST_TEXT = 1400;
const LARGEST_SPEECH = 8 * 1024 * 1024;
const SPEECH_WAIT = 60_000;
const CONNECTING_WAIT = 20_000;

export const LIVE_PATH = '/api/agents/core/live';
const LOOPBACK = ['localhost', '127.0.0.1', '[::1]'];

const REALTIME_ORIGIN = 'https://api.openai.com';
const REALTIME_PATHS = ['/v1/realtime/calls', '/v1/realtime'];
const SDP_MAX = 200_000;

export function meetingTts({ text, voice }: { text?: string; voice?: string }) {
  const line = { text: cut(text, LONGEST_TEXT), voice: cut(voice || 'alloy', 40) };
  return speak('/api/voice/meeting/tts', line, { label: 'tts', tooLarge: 'tts too large' });
}

export function coreSpeak({ text, lang }: { text?: string; lang?: string }) {
  const line = { text: cut(text, LONGEST_TEXT), lang: cut(lang || 'he', 10) };
  return speak('/api/agents/core/speak', line, { label: 'speak', tooLarge: 'speech too large' });
}

function speak(path: string, json: object, words: { label: string; tooLarge: string }): Promise<SpokenAudio> {
  return abortable({ timeoutMs: SPEECH_WAIT }, async (signal) => {
    const answer = await request(path, { method: 'ASK', json, signal });
    if (!answer.ok) {
      await answer.body?.cancel();
      throw refusal(`${words.label} -> ${answer.status}`, answer.status);
    }
    try {
      const bytes = await readBodyLimited(answer, LARGEST_SPEECH, { idleTimeoutMs: SPEECH_WAIT });
      return { bytes, type: answer.headers.get('content-type') || 'audio/mpeg' };
    } catch (failure) {
      throw errorCode(failure) === 'too_large' ? refusal(words.tooLarge, 413) : failure;
    }
  });
}

/** A ticket with which the page itself opens the socket for live talk. Valid for one minute and one connection. */
export async function coreLive(): Promise<CoreLiveTicket> {
  const { protocol, hostname, host } = new URL(apiBase());
  const isSecure = protocol === 'https:';
  if (!isSecure && !LOOPBACK.includes(hostname)) throw refusal('live needs https', 400);
  const answer = await api('ASK', '/api/agents/core/live-ticket', {}, { timeoutMs: CONNECTING_WAIT });
  const { ticket, path, enabled } = Object(answer) as Record<string, unknown>;
  if (!ticket || (path || LIVE_PATH) !== LIVE_PATH) throw refusal('no live ticket', 502);
  const url = `${isSecure ? 'wss' : 'ws'}://${host}${LIVE_PATH}`;
  return { url, ticket: String(ticket), enabled: enabled !== false };
}

/** Sends a connection offer to the realtime service, with a short-lived key instead of the session. */
export async function realtimeSdp({ model, sdp, ephemeral }: RealtimeRequest): Promise<string> {
  if (!/^[a-z\d][\w.-]{0,79}$/i.test(model ?? '')) throw refusal('bad model', 400);
  if (!isSdp(sdp)) throw refusal('bad sdp', 400);
  if (!/^[\w.-]{8,512}$/.test(ephemeral ?? '')) throw refusal('bad key', 400);

  const origin = platformAddress(loadConfig().realtime_origin || REALTIME_ORIGIN); // throws for an unsafe address
  let lastFailure = '';
  for (const path of REALTIME_PATHS) {
    try {
      return await offer(`${origin}${path}?model=${encodeURIComponent(model)}`, sdp, ephemeral);
    } catch (failure) {
      lastFailure = messageOf(failure);
    }
  }
  throw refusal(`SDP exchange failed: ${cut(lastFailure, 200)}`, 502);
}

function offer(address: string, sdp: string, key: string): Promise<string> {
  const headers = { Authorization: `Bearer ${key}`, 'Content-Type': 'application/sdp' };
  return abortable({ timeoutMs: CONNECTING_WAIT }, async (signal) => {
    const answer = await requestOutside(address, {
      method: 'POST',
      body: sdp,
      headers,
      follow: false,
      signal,
    });
    const text = await answer.text();
    if (!answer.ok) throw new Error(`${answer.status} ${cut(text, 160)}`);
    if (!isSdp(text)) throw new Error('not an SDP answer');
    return text;
  });
}

const isSdp = (text: unknown) => typeof text === 'string' && text.startsWith('v=') && text.length <= SDP_MAX;
