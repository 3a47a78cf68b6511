import { useState } from 'react';
import { errorText } from '../../../screens/host/index.ts';
import { Dialog } from '../../kit/index.ts';
import { platformFetch, useI18n, useWhileShown, useObjectUrl, useScreen } from '../../runtime/index.ts';
import type { MediaPart } from './conversation-records.ts';

const OWN_MEDIA = '/api/audience/whatsapp/messages/';

/** A picture, sound, video or document of a message. Media that need the owner's session are fetched as bytes. */
export function MessageMedia({ part }: { part: MediaPart }) {
  const { say } = useI18n();
  const { url, type, caption } = part;
  const isOwn = url.startsWith(OWN_MEDIA);
  const [bytes, setBytes] = useState<Blob>();
  const [hasFailed, setFailed] = useState(false);
  const own = useObjectUrl(bytes);
  const address = isOwn ? own : url.startsWith('https://') ? url : '';

  useWhileShown(
    ({ newest }) => {
      if (!isOwn || bytes) return;
      const isWanted = newest()();
      const fail = () => isWanted() && setFailed(true);
      platformFetch(url as `/api/${string}`).then(async (answer) => {
        if (!answer.ok) return fail();
        const blob = await answer.blob();
        if (isWanted()) setBytes(blob);
      }, fail);
    },
    [url],
  );

  if (hasFailed || (!isOwn && !address))
    return <p className="ns-faint">{say('Media is unavailable. It may have expired on WhatsApp.')}</p>;
  if (!address)
    return (
      <p className="ns-faint" role="status">
        {say('Loading media…')}
      </p>
    );
  const broken = () => setFailed(true);
  return (
    <figure className="aud-media">
      {type === 'image' || type === 'sticker' ? (
        <Picture address={address} alt={caption || say('Message image')} onError={broken} />
      ) : type === 'video' ? (
        <video src={address} controls preload="metadata" onError={broken} />
      ) : type === 'audio' ? (
        <audio src={address} controls preload="metadata" onError={broken} />
      ) : (
        <Document part={part} bytes={bytes} />
      )}
      {caption && <figcaption dir="auto">{caption}</figcaption>}
    </figure>
  );
}

function Picture({ address, alt, onError }: { address: string; alt: string; onError(): void }) {
  const { say } = useI18n();
  const [isLarge, setLarge] = useState(false);
  return (
    <>
      <button type="button" aria-label={say('Enlarge image')} onClick={() => setLarge(true)}>
        <img src={address} alt={alt} onError={onError} />
      </button>
      {isLarge && (
        <Dialog title={alt} className="wide" onClose={() => setLarge(false)}>
          <img className="aud-large" src={address} alt={alt} />
        </Dialog>
      )}
    </>
  );
}

/** A document can only be saved: what customers send is never opened within the app. */
function Document({ part: { url, filename }, bytes }: { part: MediaPart; bytes: Blob | undefined }) {
  const { say } = useI18n();
  const { saveFile, toast } = useScreen();
  const save = (file: Blob) =>
    saveFile(filename || 'document', file).catch((failure: unknown) => toast(errorText(failure), 'error'));
  const label = filename || say('Open document');
  if (!bytes)
    return (
      <a href={url} dir="auto">
        {label}
      </a>
    );
  return (
    <button type="button" dir="auto" onClick={() => save(bytes)}>
      {label}
    </button>
  );
}
