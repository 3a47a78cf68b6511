// The messages of the app's own business screens: `screen` for all of them, `create` for those in which the owner makes
// something, such as a video, a picture or an app.
import type {
  ChunkAnswer,
  CoreLiveTicket,
  FileAnswer,
  FormFields,
  FoundRecord,
  HeaderValues,
  MadeFile,
  Method,
  PickedFile,
  RecordAddress,
  SavedFiles,
  SaveOutcome,
  ScreenStreamEvent,
  ScreenUploadFile,
  SpokenAudio,
  StreamOutcome,
} from '../records/screen.ts';
import { asks, tells } from './row.ts';

type Call = [method: Method, path: string, body?: unknown, headers?: HeaderValues];

const sendCall = (
  method: Method,
  path: string,
  body: unknown = null,
  headers: HeaderValues = {},
): [method: Method, path: string, body: unknown, headers: HeaderValues] => [method, path, body, headers];

export const requests = {
  screen: {
    api: asks<Call>().inBusiness('screen:api', {
      send: (method, path, body, headers) => [{ method, path, body, headers }],
    }),
    record: asks<[at: RecordAddress], FoundRecord>().on('screen:record'),
    upload: asks<
      [path: string, files: ScreenUploadFile[], fields?: FormFields, headers?: HeaderValues]
    >().inBusiness('screen:upload', {
      send: (path, files, fields, headers) => [{ path, files, fields, headers }],
    }),
    putChunk: asks<
      [path: string, data: Uint8Array, range: string, headers?: HeaderValues],
      ChunkAnswer
    >().inBusiness('screen:put-chunk', {
      send: (path, data, range, headers) => [{ path, data, range, headers }],
    }),
    stream: asks<[id: string, path: string], { id: string }>().inBusiness('screen:stream', {
      send: (id, path) => [{ id, path }],
    }),
    streamStop: asks<[id: string], boolean>().on('screen:stream-stop'),
    mediaReady: asks<[], string>().on('screen:media-ready'),
    openWeb: asks<[path: string], void>().on('screen:open-web'),
    saveBytes: asks<[name: string, bytes: Uint8Array], SaveOutcome>().on('screen:save-bytes'),
    realtimeSdp: asks<[model: string, sdp: string, ephemeral: string], string>().inBusiness(
      'screen:realtime-sdp',
      {
        send: (model, sdp, ephemeral) => [{ model, sdp, ephemeral }],
      },
    ),
    meetingTts: asks<[text: string, voice?: string], SpokenAudio>().inBusiness('screen:meeting-tts', {
      send: (text, voice) => [{ text, voice }],
    }),
    coreLive: asks<[], CoreLiveTicket>().inBusiness('screen:core-live'),
    coreSpeak: asks<[text: string, lang?: string], SpokenAudio>().inBusiness('screen:core-speak', {
      send: (text, lang) => [{ text, lang }],
    }),
  },
  create: {
    call: asks<Call>().inBusiness('create:call', { send: sendCall }),
    binary: asks<Call, FileAnswer>().inBusiness('create:binary', {
      send: sendCall,
    }),
    upload: asks<
      [
        path: string,
        file: PickedFile,
        fields?: FormFields,
        headers?: HeaderValues,
        fieldName?: string,
        method?: Method,
      ]
    >().inBusiness('create:upload', {
      send: (path, file, fields = {}, headers = {}, fieldName = '', method = 'ASK') => [
        path,
        file,
        fields,
        headers,
        fieldName || 'file',
        method,
      ],
    }),
    base: asks<[], string>().on('create:base'),
    /** Returns the path of the saved file; empty if the owner cancelled. */
    saveFile: asks<[path: string, filename: string, body?: unknown], string>().inBusiness(
      'create:save-file',
      {
        send: (path, filename, body = null) => [path, filename, body],
      },
    ),
    /** Saves one file at a path, or several in a folder, that the owner chooses. Null if the owner cancelled. */
    saveFiles: asks<[files: MadeFile[]], SavedFiles | null>().on('create:save-files'),
    picture: asks<[path: string, mime?: string], string>().inBusiness('create:picture', {
      send: (path, mime = '') => [path, mime],
    }),
    stream: asks<[streamId: string, ...Call], StreamOutcome>().inBusiness('create:stream', {
      send: (streamId, ...call) => [streamId, ...sendCall(...call)],
    }),
    streamStop: asks<[streamId: string], boolean>().on('create:stream-stop'),
    avatarLive: asks<[url: string], boolean>().on('create:avatar-live'),
  },
};

export const events = {
  screen: {
    onStream: tells<[event: ScreenStreamEvent]>().on('screen:stream'),
  },
  create: {
    onStream: tells<[streamId: string, event: string, data: unknown]>().on('create:stream', {
      removable: true,
    }),
  },
};
