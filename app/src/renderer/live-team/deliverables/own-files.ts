// Files behind the owner's sign-in. To show one, the page reads it itself and gives the element an object URL. Links,
// downloads and web pages made by agents use the file's own address.
import { api } from '../page/platform-access.ts';

export interface FileHead {
  type: string;
  disposition: string;
}

const KEPT = 160;
export const TIME_LIMIT = 180_000;

export const headOf = ({ headers }: Response): FileHead => ({
  type: headers.get('content-type') ?? '',
  disposition: headers.get('content-disposition') ?? '',
});

async function ownBlob(path: string) {
  const take = async (answer: Response) => ({ ...headOf(answer), blob: await answer.blob() });
  return (await api(path, { take, timeout: TIME_LIMIT })) as FileHead & { blob: Blob };
}

/** Object URLs of files by path, least recently used first. */
const shown = new Map<string, Promise<string>>();

/** An object URL under which a private picture can be shown. */
export function ownUrl(path: string): Promise<string> {
  const address = shown.get(path) ?? ownBlob(path).then(({ blob }) => URL.createObjectURL(blob));
  shown.delete(path);
  shown.set(path, address);
  address.catch(() => shown.get(path) === address && shown.delete(path));
  const [oldest] = shown;
  if (shown.size > KEPT && oldest) {
    shown.delete(oldest[0]);
    oldest[1].then(URL.revokeObjectURL, () => {});
  }
  return address;
}
