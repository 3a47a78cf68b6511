import './messages.css';
import { useState, type ReactNode } from 'react';
import { Icon } from '../kit/index.ts';
import { useI18n, useScreen } from '../runtime/index.ts';
import {
  cardsOf,
  partOfTemplate,
  type MessageTemplate,
  type TemplateButton,
  type TemplateComponent,
} from './templates.ts';
import { fillMarks, renderWhatsAppFormatting, safePreviewUrl } from './whatsapp-formatting.ts';

type Shown = Partial<Pick<MessageTemplate, 'components' | 'body_text'>>;

interface MessageProps {
  template?: Shown;
  params?: string[];
  mediaUrl?: string;
}

interface Props extends MessageProps {
  senderName?: string;
  /** Leaves out the heading above the phone. */
  compact?: boolean;
  /** Leaves out the heading and the phone's title bar. */
  embedded?: boolean;
  /** Fields that are shown in the bubble instead of a message. */
  editor?: ReactNode;
}

/** A phone with one message on it. */
export function WhatsAppPreview(props: Props) {
  const { template, params, mediaUrl, senderName, compact = false, embedded = false, editor } = props;
  const { say } = useI18n();
  return (
    <section className="msg-preview" aria-label={say('WhatsApp preview')}>
      {!compact && !embedded && (
        <header>
          <strong>{say('How it looks on WhatsApp')}</strong>
          <p className="ns-faint">
            {say('Illustration only. Personal fields are replaced for each recipient at delivery.')}
          </p>
        </header>
      )}
      <div className="msg-phone">
        {!embedded && (
          <div className="msg-phone-bar">
            <span className="web-back">
              <Icon name="chevron" size={14} turns />
            </span>
            <span className="msg-avatar" aria-hidden="true">
              W
            </span>
            <span className="ns-grow">
              <strong dir="auto">{senderName || say('Your business')}</strong>
              <small>{say('Business account')}</small>
            </span>
            <Icon name="more" size={14} />
          </div>
        )}
        <div className="msg-chat">
          {editor ? (
            <div className="msg-bubble msg-writing" dir="auto">
              {editor}
            </div>
          ) : (
            <WhatsAppMessageBubble template={template} params={params} mediaUrl={mediaUrl} />
          )}
        </div>
      </div>
    </section>
  );
}

const marks: Record<string, string> = { URL: '↗ ', PHONE_NUMBER: '☎ ' };

const labelOf = ({ text, title, reply }: TemplateButton) =>
  text || (typeof title === 'string' && title) || String(Object(reply).title ?? '');

function WhatsAppMessageBubble({ template, params = [], mediaUrl = '' }: MessageProps) {
  const { say } = useI18n();
  const part = (type: string) => template && partOfTemplate(template, type);
  const header = part('HEADER');
  const body = fillMarks(part('BODY')?.text || template?.body_text || '', params);
  const footer = part('FOOTER')?.text;
  const cards = cardsOf(part('CAROUSEL'));
  const isEmpty = !body.trim() && !header && !footer && !cards.length;
  return (
    <>
      <div className="msg-bubble" dir="auto">
        <WhatsAppHeaderMedia key={`${header?.format} ${mediaUrl}`} header={header} url={mediaUrl} />
        {header?.text && (
          <p>
            <strong>
              <Formatted text={header.text} />
            </strong>
          </p>
        )}
        <p className={isEmpty ? 'muted' : undefined}>
          {!template ? (
            say('Template content is unavailable. Select a sender and template to preview the message.')
          ) : isEmpty ? (
            say('Your message appears here')
          ) : (
            <Formatted text={body} />
          )}
        </p>
        {footer && <p className="msg-footer">{footer}</p>}
        {part('BUTTONS')?.buttons?.map((button, at) => (
          <p key={at} className="msg-button">
            {marks[button.type] ?? '↩ '}
            {labelOf(button)}
          </p>
        ))}
      </div>
      {!!cards.length && (
        // `tabIndex` lets the keyboard scroll the cards, too
        <div className="msg-cards" role="region" aria-label={say('Carousel cards')} tabIndex={0}>
          {cards.map((card, at) => (
            <div key={at}>
              <WhatsAppMessageBubble template={card} mediaUrl={card.media_url} />
            </div>
          ))}
        </div>
      )}
    </>
  );
}

const Formatted = ({ text }: { text: string }) =>
  renderWhatsAppFormatting(text).map(({ text: run, look: Look }, at) =>
    Look ? <Look key={at}>{run}</Look> : run,
  );

const icons: Record<string, string> = {
  VIDEO: 'video',
  AUDIO: 'sound',
  DOCUMENT: 'file',
  LOCATION: 'target',
};

function WhatsAppHeaderMedia({ header, url: given }: { header?: TemplateComponent; url: string }) {
  const { say } = useI18n();
  const { media } = useScreen();
  const [hasFailed, setFailed] = useState(false);
  const format = header?.format?.toUpperCase() ?? '';
  if (!format || format === 'TEXT') return null;

  const labels: Record<string, string> = {
    IMAGE: say('Image'),
    VIDEO: say('Video'),
    AUDIO: say('Audio'),
    DOCUMENT: say('Document'),
    LOCATION: say('Location'),
  };
  const label = labels[format] ?? say('Media');
  const url = media(safePreviewUrl(given));
  const fail = () => setFailed(true);
  if (url && !hasFailed) {
    if (format === 'IMAGE')
      return <img src={url} alt={label} loading="lazy" referrerPolicy="no-referrer" onError={fail} />;
    if (format === 'VIDEO')
      return <video src={url} aria-label={label} controls preload="none" playsInline onError={fail} />;
    if (format === 'AUDIO')
      return <audio src={url} aria-label={label} controls preload="none" onError={fail} />;
    if (format === 'DOCUMENT') {
      const name = typeof header?.filename === 'string' && header.filename;
      return (
        <a className="ns-row" href={safePreviewUrl(given)} target="_blank" rel="noopener noreferrer">
          <Icon name="file" />
          <bdi>{name || say('Document')}</bdi>
        </a>
      );
    }
  }
  return (
    <div className="msg-no-media">
      <Icon name={icons[format] ?? 'image'} />
      <strong>{label}</strong>
      <small>
        {hasFailed ? say('File could not be loaded') : say('Preview appears when a file is attached')}
      </small>
    </div>
  );
}
