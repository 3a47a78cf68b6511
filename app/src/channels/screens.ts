// Requests of the business screens to the platform, in three groups: of screens that the app draws itself ("screen:"),
// of those that make things, such as pictures ("create:"), and of those written in React ("webscreen:").
import { textOrJson } from '../foundation/outside-values.ts';
import { openAvatarCall } from '../pages/avatar-call.ts';
import { mediaOrigin } from '../pages/live-team.ts';
import { apiBase } from '../platform/client.ts';
import {
  findRecord,
  openWeb,
  putChunk,
  saveBytes,
  screenApi,
  screenUpload,
  startScreenStream,
  stopScreenStream,
} from '../screen-bridges/app-screens.ts';
import {
  makingBinary,
  makingCall,
  makingPicture,
  makingStream,
  makingUpload,
  saveMadeFile,
  saveMadeFiles,
  stopMakingStream,
} from '../screen-bridges/making-screens.ts';
import { coreLive, coreSpeak, meetingTts, realtimeSdp } from '../screen-bridges/voice.ts';
import { webScreenFetch } from '../screen-bridges/web-screens.ts';
import { answer, answerFrom } from './registry.ts';

export function registerScreenChannels() {
  answer('screen:api', screenApi);
  answer('screen:record', findRecord);
  answer('screen:upload', screenUpload);
  answer('screen:put-chunk', putChunk);
  answerFrom('screen:stream', ({ page }, asked) => startScreenStream(page, asked));
  answerFrom('screen:stream-stop', ({ page }, id) => {
    stopScreenStream(page, id);
    return true;
  });
  answer('screen:media-ready', mediaOrigin);
  answer('screen:open-web', openWeb);
  answer('screen:save-bytes', saveBytes);
  answer('screen:realtime-sdp', realtimeSdp);
  answer('screen:meeting-tts', meetingTts);
  answer('screen:core-speak', coreSpeak);
  answer('screen:core-live', coreLive);

  answer('create:call', makingCall);
  answer('create:binary', makingBinary);
  answer('create:upload', makingUpload);
  answer('create:base', apiBase);
  answer('create:save-file', saveMadeFile);
  answer('create:save-files', saveMadeFiles);
  answer('create:picture', makingPicture);
  answer('create:avatar-live', async (target) => {
    await openAvatarCall(textOrJson(target), apiBase());
    return true;
  });
  answerFrom('create:stream', ({ page }, ...asked) => makingStream(page, ...asked));
  answerFrom('create:stream-stop', ({ page }, id) => {
    stopMakingStream(page, id);
    return true;
  });

  answer('webscreen:fetch', webScreenFetch);
  answer('webscreen:origin', apiBase);
}
