import { useEffect, useRef, useState } from 'react';
import type { CopyPlace } from '../../../controls/working-copy.ts';
import { formatCount, UserText, useWorkingCopy, type RunAction } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { flowText, type VoiceAgentProfile, type VoiceFlowDocument } from '../records.ts';
import { FlowChangeList } from './flow-change-list.tsx';
import { flows, type AuthorAnswer, type ChatMessage } from './routes.ts';

/** How many earlier messages are sent with a new one. */
const HISTORY = 16;

interface Proposal extends AuthorAnswer {
  /** The flow for which the proposal was made. */
  base: VoiceFlowDocument;
}

/** The chat that proposes changes. It lasts as long as the editor is open. */
export function useAuthorChat(agent: CopyPlace) {
  const [messages, setMessages] = useState<ChatMessage[]>([]);
  const copy = useWorkingCopy({ ...agent, id: `${agent.id}/instructions`, isRecord: false }, () => ({
    input: '',
  }));
  const { input } = copy.value;
  const setInput = (text: string) => copy.set({ input: text });
  const [proposal, setProposal] = useState<Proposal>();
  const isHandedOver = useRef(false);
  /** Fills in a text from another tab, for the owner to send. */
  function handOver(text: string) {
    setInput(text);
    isHandedOver.current = true;
  }
  return { messages, setMessages, copy, input, setInput, proposal, setProposal, handOver, isHandedOver };
}

interface Props {
  chat: ReturnType<typeof useAuthorChat>;
  profile: VoiceAgentProfile;
  doc: VoiceFlowDocument;
  dirty: boolean;
  busy: boolean;
  task: RunAction;
  /** Puts a proposed flow into the editor, unsaved. The owner can undo that. */
  onPreview(document: VoiceFlowDocument): void;
}

export function AuthorChat({ chat, profile, doc, dirty, busy, task, onPreview }: Props) {
  const { say, lang } = useI18n();
  const { messages, setMessages, copy, input, setInput, proposal, setProposal, isHandedOver } = chat;
  const end = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLTextAreaElement>(null);
  const message = input.trim();
  const isStale =
    !!proposal && (proposal.base_version !== profile.version || flowText(doc) !== flowText(proposal.base));

  useEffect(() => {
    if (messages.length) end.current?.scrollIntoView({ block: 'nearest' });
  }, [messages.length]);

  useEffect(() => {
    if (isHandedOver.current) field.current?.focus();
    isHandedOver.current = false;
  });

  function send() {
    if (!message || dirty) return;
    void task(async () => {
      const answer = await copy.send(() => flows.author(profile, message, messages.slice(-HISTORY)));
      setMessages([
        ...messages,
        { role: 'user', content: message },
        { role: 'assistant', content: answer.reply },
      ]);
      setProposal({ ...answer, base: doc });
      // empties the message box, unless the owner is typing the next message by now
      copy.saved({ input }, { input: '' });
    });
  }
  return (
    <div className="voice-form">
      <p className="muted">
        {say(
          'Describe your business, the goal and what must happen. Review the proposal here before saving.',
        )}
      </p>
      {messages.length > 0 && (
        <ol className="voice-bubbles">
          {messages.map(({ role, content }, at) => (
            <li key={at} className={`is-${role}`} dir="auto">
              {content}
            </li>
          ))}
        </ol>
      )}
      {proposal && (
        <section className="ns-card voice-proposal">
          <strong>
            <UserText text={proposal.document.name} />
            {' · '}
            {say('{0} steps', [formatCount(proposal.document.nodes.length, lang)])}
          </strong>
          <FlowChangeList before={proposal.base} after={proposal.document} />
          {isStale && (
            <p className="voice-warning" role="status">
              {say('The draft changed since this proposal. Request a new proposal to preserve your edits.')}
            </p>
          )}
          <div className="ns-row">
            <button
              type="button"
              disabled={isStale}
              onClick={() => {
                onPreview(proposal.document);
                setProposal(undefined);
              }}
            >
              {say('Preview proposal in graph')}
            </button>
            <button
              type="button"
              className="ghost"
              onClick={() => {
                setProposal(undefined);
                field.current?.focus();
              }}
            >
              {say('Discard proposal')}
            </button>
          </div>
        </section>
      )}
      <div ref={end} />
      {dirty && <p className="ns-faint">{say('Save graph edits before continuing in chat.')}</p>}
      <textarea
        ref={field}
        dir="auto"
        rows={4}
        aria-label={say('Agent instructions')}
        placeholder={say(
          'For example: a clinic receptionist who identifies the treatment and saves a callback request…',
        )}
        value={input}
        onChange={({ target }) => setInput(target.value)}
      />
      <button type="button" className="primary" disabled={busy || dirty || !message} onClick={send}>
        {busy ? say('Preparing…') : say('Send')}
      </button>
    </div>
  );
}
