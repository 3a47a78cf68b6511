import './reply-agent.css';
import { useEffect, useInsertionEffect, useRef, useState, type ReactNode } from 'react';
import { route } from '../../../../shared/platform-path.ts';
import { asList, asRecord, asText } from '../../../screens/host/index.ts';
import { onEnter } from '../../../shared/keys.ts';
import {
  Dialog,
  Icon,
  UserText,
  useCopyOf,
  useOneAction,
  useWideScreen,
  useWorkingCopy,
} from '../../kit/index.ts';
import type { Request } from '../../messages/requests.ts';
import { useI18n } from '../../runtime/index.ts';
import { AgentBrief } from './brief.tsx';
import { SetupReview } from './review.tsx';
import {
  agentSetupFromAgent,
  chipText,
  composeChipText,
  isAgentSetupReady,
  isComposeChip,
  readChecklistItem,
  readCompletion,
  readQuickReply,
  readSetupState,
  type AgentSetupCompletion,
  type AgentSetupState,
  type InitialSetup,
  type SetupChecklistItem,
  type SetupQuickReply,
} from './setup.ts';

interface Props {
  request: Request;
  /** The agent that is set up again. If missing, a new one is created. */
  agent?: Record<string, unknown>;
  initialSetup?: InitialSetup;
  onClose(): void;
  /** Called only once, with the agent's record. */
  onCompleted(agent: Record<string, unknown>): unknown;
}

interface ChatMessage {
  id: number;
  role: 'user' | 'assistant';
  content: string;
}

interface Conversation {
  state: AgentSetupState;
  messages: ChatMessage[];
  chips: SetupQuickReply[];
  checklist: SetupChecklistItem[];
  typed: string;
}

/** The owner tells the agent manager what an agent is for, and sees the agent's brief grow. */
export function AgentSetupWizard({ request, agent, initialSetup = {}, onClose, onCompleted }: Props) {
  const { say, t, lang } = useI18n();
  const agent_id = asText(agent?.id);
  const copy = useWorkingCopy<Conversation>(useCopyOf()('agent setup', agent_id), () => ({
    state: agentSetupFromAgent(agent, initialSetup, lang),
    ...{ messages: [], chips: [], checklist: [], typed: '' },
  }));
  const { set } = copy;
  const { state, messages, chips, checklist, typed } = copy.value;
  const [completion, setCompletion] = useState<AgentSetupCompletion>();
  const isOpen = useRef(true);
  const wasTold = useRef(false);
  const box = useRef<HTMLDivElement>(null);
  const input = useRef<HTMLTextAreaElement>(null);
  const failure = say('Couldn’t set up the agent. Try again.');
  const { running, busy, error, setError, run } = useOneAction(
    (problem, name) =>
      Object(problem).message || (name === 'turn' ? failure : say('Couldn’t create the agent. Try again.')),
    box,
  );

  async function turn(text: string, now: AgentSetupState = state, { isSilent = false } = {}) {
    const message = text.trim();
    if (!message || completion) return;
    await run(async () => {
      const own: ChatMessage = { id: messages.length, role: 'user', content: message };
      const history = isSilent ? messages : [...messages, own];
      if (!isSilent) set({ messages: history });
      const answer = asRecord(
        await request(route`/api/agents/setup-wizard/turn`, {
          method: 'ASK',
          body: { agent_id, message, lang, state: now, history: history.map(withoutId) },
        }).finally(() => !isSilent && set({ typed: '' })),
      );
      const next = { state: readSetupState(answer.state, now) };
      // the agent manager's greeting isn't an edit of the owner's
      const take = (answered: Partial<Conversation>) =>
        isSilent ? copy.mergeRecord({ ...copy.value, ...answered }) : set(answered);
      if (answer.fallback === true) {
        take(next);
        return setError(failure);
      }
      const content = asText(answer.reply) || say('Tell me a little more.');
      take({
        ...next,
        chips: asList(answer.quick_replies).map(readQuickReply),
        checklist: asList(answer.checklist).map(readChecklistItem),
        messages: [...history, { id: history.length, role: 'assistant', content }],
      });
    }, 'turn');
  }

  const complete = () =>
    run(async () => {
      let done = completion;
      if (!done) {
        done = readCompletion(
          await request(route`/api/agents/setup-wizard/complete`, {
            method: 'POST',
            body: { agent_id, state, history: messages.map(withoutId) },
          }),
        );
        copy.end();
        if (!isOpen.current) return;
        setCompletion(done);
        if (done.requirements.length) return;
      }
      if (!wasTold.current) {
        await onCompleted(done.agent);
        if (!isOpen.current) return;
        wasTold.current = true;
      }
      onClose();
    }, 'completion');

  const start = useRef(
    () => void (state.audience && !messages.length && turn('__start__', state, { isSilent: true })),
  );
  useEffect(() => {
    start.current();
    start.current = () => {}; // only once: effects run again when the screen is shown again
  }, []);
  // an answer still counts while the screen is hidden, but not after the wizard was closed
  useInsertionEffect(() => () => void (isOpen.current = false), []);

  function chooseAudience(audience: 'internal' | 'public') {
    if (busy || state.audience === audience) return;
    const next: AgentSetupState = {
      ...state,
      audience,
      primary_channel: audience === 'public' ? 'whatsapp' : 'workspace',
    };
    set({ state: next });
    void turn(
      audience === 'public' ? t('workspace.setup.publicPrompt') : t('workspace.setup.internalPrompt'),
      next,
    );
  }
  function press(chip: SetupQuickReply) {
    if (!isComposeChip(chip)) return void turn(chipText(chip));
    const text = composeChipText(chip, typed);
    set({ typed: text });
    requestAnimationFrame(() => {
      input.current?.focus();
      input.current?.setSelectionRange(text.length, text.length);
    });
  }

  if (completion)
    return (
      <SetupReview
        {...{ completion, error }}
        isLocked={busy}
        isNew={!agent_id}
        onContinue={() => void complete()}
      />
    );
  return (
    <Dialog
      title={t('workspace.setup.title')}
      className="wide agent-setup"
      copy={copy}
      busy={running === 'completion'}
      onClose={onClose}
      error={error}
      actions={
        <>
          <button
            type="button"
            disabled={running === 'completion'}
            onClick={() => {
              copy.end();
              onClose();
            }}
          >
            {say('Not now')}
          </button>
          <button
            type="button"
            className="primary"
            disabled={busy || !isAgentSetupReady(state)}
            onClick={() => void complete()}
          >
            {running === 'completion'
              ? say('Creating agent…')
              : state.audience === 'public' && state.primary_channel === 'whatsapp'
                ? t('workspace.setup.createConnect')
                : say('Create agent')}
          </button>
        </>
      }
    >
      <p className="muted">{say('Tell the agent manager what you need. It asks, and writes the brief.')}</p>
      <Columns>
        <div className="agent-chat">
          <AudienceChooser value={state.audience} disabled={busy} onChoose={chooseAudience} />
          <Log messages={messages} isThinking={running === 'turn'} />
          {!!chips.length && (
            <div className="ns-row">
              {chips.map((chip, at) => (
                <button key={at} type="button" disabled={busy} onClick={() => press(chip)}>
                  <UserText text={chip.label || chip.message} />
                </button>
              ))}
            </div>
          )}
          <div className="agent-input" ref={box}>
            <textarea
              ref={input}
              data-autofocus
              dir="auto"
              rows={2}
              aria-label={say('Your message')}
              placeholder={say('Write to the agent manager')}
              readOnly={busy} // a disabled field would lose the focus while the owner types
              value={typed}
              onChange={({ target }) => set({ typed: target.value })}
              onKeyDown={({ nativeEvent }) => onEnter(() => turn(typed))(nativeEvent)}
            />
            <button
              type="button"
              aria-label={say('Send')}
              data-tip={say('Send')}
              disabled={busy || !typed.trim()}
              onClick={() => void turn(typed)}
            >
              <Icon name="send" turns />
            </button>
          </div>
        </div>
        <AgentBrief
          {...{ state, checklist }}
          disabled={busy}
          onChannel={(primary_channel) => set({ state: { ...state, primary_channel } })}
        />
      </Columns>
    </Dialog>
  );
}

const withoutId = ({ role, content }: ChatMessage) => ({ role, content });

/** The brief stands beside the conversation if there is room, else below it. */
function Columns({ children }: { children: ReactNode }) {
  const isWide = useWideScreen(700);
  return <div className={isWide ? 'agent-columns' : 'agent-stacked'}>{children}</div>;
}

interface AudienceProps {
  value: string;
  disabled: boolean;
  onChoose(audience: 'internal' | 'public'): void;
}

function AudienceChooser({ value, disabled, onChoose }: AudienceProps) {
  const { t } = useI18n();
  return (
    <fieldset className="agent-audience" disabled={disabled}>
      <legend>{t('workspace.setup.audienceQuestion')}</legend>
      <div className="msg-ways">
        {(['internal', 'public'] as const).map((audience) => (
          <button
            key={audience}
            type="button"
            aria-pressed={audience === value}
            onClick={() => onChoose(audience)}
          >
            <strong>{t(`workspace.setup.${audience}Title`)}</strong>
            <span>{t(`workspace.setup.${audience}Body`)}</span>
          </button>
        ))}
      </div>
      {value === 'public' && <p className="ns-faint">{t('workspace.setup.ownerRelationship')}</p>}
    </fieldset>
  );
}

function Log({ messages, isThinking }: { messages: ChatMessage[]; isThinking: boolean }) {
  const { say, t } = useI18n();
  const end = useRef<HTMLDivElement>(null);
  useEffect(() => void end.current?.scrollIntoView({ block: 'nearest' }), [messages, isThinking]);
  return (
    <div className="agent-log" role="log" aria-label={say('Conversation')} tabIndex={0}>
      {messages.map(({ id, role, content }) => (
        <div key={id} className={role === 'user' ? 'own' : undefined}>
          <small className="muted">{role === 'user' ? say('You') : t('workspace.manager')}</small>
          <p dir="auto">{content}</p>
        </div>
      ))}
      {isThinking && (
        <p className="muted" role="status">
          {say('Thinking…')}
        </p>
      )}
      <div ref={end} />
    </div>
  );
}
