// Opens private files: shows pictures, videos and sounds, and saves anything else.
import { newest } from '../../../shared/late-answers.ts';
import { whileBusy } from '../../controls/busy-button.ts';
import type { MediaKind } from '../../shared/chat-markdown/media-address.ts';
import { ownerWaits } from '../../shared/owner-waits.ts';
import { desktop } from '../page/environment.ts';
import { api, failureWords } from '../page/platform-access.ts';
import { toast } from '../page/toasts.ts';
import { t } from '../words/words.ts';
import { fileNameFrom, isPage } from './addresses.ts';
import { headOf, TIME_LIMIT, type FileHead } from './own-files.ts';
import { saveFile } from './save-file.ts';
import { viewOpen } from './viewer.ts';

const mediaOf = (type: string) => /^(image|video|audio)\//.exec(type)?.[1] as MediaKind | undefined;

/** Opens a file behind the owner's sign-in. `control` is shown as busy until the file is open. */
export async function fileOpen(path: string, name: string, control?: HTMLElement) {
  if (isPage(path)) return openApart(path);
  const open = () => openFile(path, name);
  return control ? whileBusy(control, open) : open();
}

/** How long a notice offers a file that has arrived late, in milliseconds. */
const STAYS = 20_000;

/** A large file that arrives late doesn't replace the one opened after it. */
const begin = newest();

async function openFile(path: string, name: string) {
  const isWanted = begin();
  const hasWaited = ownerWaits({ inWindow: true });
  try {
    // the app saves a file by its path, so only files to show are read here
    const take = async (answer: Response) => {
      const isShown = mediaOf(headOf(answer).type) !== undefined;
      if (desktop && !isShown) void answer.body?.cancel();
      return { ...headOf(answer), blob: desktop && !isShown ? undefined : await answer.blob() };
    };
    const file = (await api(path, { take, timeout: TIME_LIMIT })) as FileHead & { blob?: Blob };
    const save = fileNameFrom(file.disposition, name, path);
    const kind = mediaOf(file.type);
    if (kind) {
      if (!isWanted()) return;
      const show = () =>
        viewOpen({ kind, url: URL.createObjectURL(file.blob!), title: name, save, path, revoke: true });
      if (hasWaited()) show();
      else toast(name || save, t('out_open'), show, STAYS); // a large file may take minutes
    } else if (!file.blob) saveFile(path, save);
    else {
      const url = URL.createObjectURL(file.blob);
      saveFile(url, save);
      setTimeout(() => URL.revokeObjectURL(url), 60_000);
    }
  } catch (failure) {
    if (failureWords(failure, 'x')) toast(t('out_fail'));
  }
}

/** Opens an address in a new window; in the app, in the owner's browser. */
export const openApart = (address: string) => void open(address, '_blank', 'noopener,noreferrer');
