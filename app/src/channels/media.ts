// Pictures and videos that the platform sends only to the signed-in owner, and files that agents have made.
import { downloadArtifact, listArtifacts } from '../screen-bridges/artifacts.ts';
import { fetchMedia } from '../screen-bridges/private-media.ts';
import { openSaved, showSaved } from '../screen-bridges/saved-files.ts';
import { answer } from './registry.ts';

export function registerMediaChannels() {
  answer('media:fetch', (livePath, epoch) => fetchMedia(livePath, { epoch }));
  answer('artifacts:list', listArtifacts);
  answer('artifact:download', downloadArtifact);
  answer('artifact:open', openSaved);
  answer('artifact:show', showSaved);
}
