// What agents made: pictures and players in their replies, and the gallery of the conversation.
import './made.css';
import { whenReplyDrawn } from '../transcript/index.ts';
import { startGallery } from './gallery.ts';
import { showMedia } from './message-media.ts';

export { artifactGrid } from './artifact-card.ts';
export { artifactName, distinctArtifacts, isPage } from './distinct-artifacts.ts';
export { openArtifacts } from './gallery.ts';

export function startMade() {
  whenReplyDrawn.fill('media', showMedia);
  startGallery();
}
