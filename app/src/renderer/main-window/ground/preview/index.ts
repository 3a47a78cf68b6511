// Shows links and documents beside the conversation.
import './preview.css';
import './document-view.css';

import { isDoc } from '../../../../shared/document-blocks.ts';
import { previewLinksWith } from '../layout/index.ts';
import { onPlace } from '../place/index.ts';
import { attach, detach } from './attached-page.ts';
import { docView } from './document-view.ts';
import { openFile } from './file-card.ts';
import { loader } from './loading-light.ts';
import { followPage, isShown } from './page-holder.ts';
import { closePreview, open } from './preview-tab.ts';

export const previewPane = { open, attach, detach, isShown, isDoc, docView, openFile, loader };

export function startPreview() {
  followPage();
  previewLinksWith((address) => void open(address));
  onPlace('business', closePreview);
}
