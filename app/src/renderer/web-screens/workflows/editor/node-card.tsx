import { createContext, useContext, type SyntheticEvent } from 'react';
import { GraphCard } from '../../kit/graph/index.ts';
import { Icon, UserText } from '../../kit/index.ts';
import { asText } from '../../../screens/host/index.ts';
import { WhatsAppPreview } from '../../messages/whatsapp-preview.tsx';
import { StepFigures } from '../step-figures.tsx';
import type { Data } from '../model/graph.ts';
import { isLink, socialButtons } from '../model/social.ts';
import type { CardData } from './to-canvas.ts';

interface Props {
  id: string;
  data: CardData;
  isSelected: boolean;
}

/** Opens the settings of a step. */
export const InspectStep = createContext<(what: { node: string }) => void>(() => {});

const keepIn = (event: SyntheticEvent) => event.stopPropagation();

export function JourneyNodeCard({ id, data, isSelected }: Props) {
  const inspect = useContext(InspectStep);
  const { workflowType, label, summary, social, messagePreview: message, stats, issueCount, health } = data;
  return (
    <GraphCard
      id={id}
      name={label}
      isSelected={isSelected}
      flow="across"
      hasExit={workflowType !== 'end'}
      onOpen={() => inspect({ node: id })}
      className={`journey-card is-${health}`}
      style={{ '--step': data.accent } as object}
    >
      <header>
        <Icon name={data.icon} size={14} />
        <span>{data.typeLabel}</span>
        {issueCount > 0 && <span className="ns-badge bad">{issueCount}</span>}
      </header>
      <strong>
        <UserText text={label} />
      </strong>
      {message ? (
        <div
          className="journey-message nodrag nopan nowheel"
          onKeyDown={keepIn}
          onDoubleClick={keepIn}
          onClick={(event) => {
            keepIn(event);
            inspect({ node: id });
          }}
        >
          {message.template ? <WhatsAppPreview embedded {...message} /> : <p dir="auto">{summary}</p>}
        </div>
      ) : social ? (
        <SocialBubble data={social} summary={summary} />
      ) : (
        <p dir="auto" className="muted">
          {summary}
        </p>
      )}
      {stats && <StepFigures stats={stats} />}
      {(issueCount > 0 || health === 'active') && (
        <p className="journey-health">
          <Icon name={issueCount ? 'warning' : 'person'} size={14} /> {data.healthLabel}
        </p>
      )}
    </GraphCard>
  );
}

/** A message on Instagram or Facebook. */
export function SocialBubble({ data, summary }: { data: Data; summary: string }) {
  const image = asText(data.image_url);
  return (
    <div className="journey-social" dir="auto">
      {image ? (
        isLink(image) && <img src={image} alt={summary} />
      ) : (
        <>
          <p>{asText(data.body) || summary}</p>
          {socialButtons(data).map(({ type, title }, at) => (
            <span key={at} className="ns-badge">
              {type === 'url' && <Icon name="link" size={12} />}
              {title || '…'}
            </span>
          ))}
        </>
      )}
    </div>
  );
}
