// The business screens that the app draws itself (`screen`) and those that make something (`create`).
import { asks, tells } from './row.ts';

type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
type Headers = Record<string, string>;
type Fields = Record<string, unknown>;
type SpokenAudio = { bytes: Uint8Array; type: string };
type Call = [method: Method, path: string, body?: unknown, headers?: Headers];

const sendCall = (
  method: Method,
  path: string,
  body: unknown = null,
  headers: Headers = {},
): [method: Method, path: string, body: unknown, headers: Headers] => [method, path, body, headers];

export const requests = {
  screen: {
    api: asks<Call>().on('screen:api', {
      send: (method, path, body, headers) => [{ method, path, body, headers }],
    }),
    upload: asks<
      [
        path: string,
        files: { field?: string; name?: string; type?: string; data: Uint8Array }[],
        fields?: Fields,
        headers?: Headers,
      ]
    >().on('screen:upload', {
      send: (path, files, fields, headers) => [{ path, files, fields, headers }],
    }),
    putChunk: asks<
      [path: string, data: Uint8Array, range: string, headers?: Headers],
      { status: number; data: unknown }
    >().on('screen:put-chunk', {
      send: (path, data, range, headers) => [{ path, data, range, headers }],
    }),
    stream: asks<[id: string, path: string], { id: string }>().on('screen:stream', {
      send: (id, path) => [{ id, path }],
    }),
    streamStop: asks<[id: string], boolean>().on('screen:stream-stop'),
    mediaReady: asks<[], string>().on('screen:media-ready'),
    openWeb: asks<[path: string], void>().on('screen:open-web'),
    realtimeSdp: asks<[model: string, sdp: string, ephemeral: string], string>().on('screen:realtime-sdp', {
      send: (model, sdp, ephemeral) => [{ model, sdp, ephemeral }],
    }),
    meetingTts: asks<[text: string, voice: string], SpokenAudio>().on('screen:meeting-tts', {
      send: (text, voice) => [{ text, voice }],
    }),
    coreLive: asks<[], { url: string; ticket: string; enabled: boolean }>().on('screen:core-live'),
    coreSpeak: asks<[text: string, lang: string], SpokenAudio>().on('screen:core-speak', {
      send: (text, lang) => [{ text, lang }],
    }),
  },
  create: {
    call: asks<Call>().on('create:call', { send: sendCall }),
    binary: asks<Call, { bytes: Uint8Array; type: string; headers: Headers }>().on('create:binary', {
      send: sendCall,
    }),
    upload: asks<
      [
        path: string,
        file: { bytes: Uint8Array; type?: string; name?: string },
        fields?: Fields,
        headers?: Headers,
        fieldName?: string,
      ]
    >().on('create:upload', {
      send: (path, file, fields = {}, headers = {}, fieldName) => [
        path,
        file,
        fields,
        headers,
        fieldName || 'file',
      ],
    }),
    base: asks<[], string>().on('create:base'),
    /** Answers where the file was saved; empty when the owner cancelled. */
    saveFile: asks<[path: string, filename: string, body?: unknown], string>().on('create:save-file', {
      send: (path, filename, body = null) => [path, filename, body],
    }),
    picture: asks<[path: string, mime?: string], string>().on('create:picture', {
      send: (path, mime = '') => [path, mime],
    }),
    stream: asks<
      [streamId: string, ...Call],
      { ok: true; plain?: true; data?: unknown } | { ok: false; cancelled: true }
    >().on('create:stream', {
      send: (streamId, ...call) => [streamId, ...sendCall(...call)],
    }),
    streamStop: asks<[streamId: string], boolean>().on('create:stream-stop'),
    avatarLive: asks<[url: string], boolean>().on('create:avatar-live'),
  },
};

export const events = {
  screen: {
    onStream:
      tells<
        [event: { id: string; event: string; data: unknown } | { id: string; done: true; error?: string }]
      >().on('screen:stream'),
  },
  create: {
    onStream: tells<[streamId: string, event: string, data: unknown]>().on('create:stream', {
      removable: true,
    }),
  },
};
