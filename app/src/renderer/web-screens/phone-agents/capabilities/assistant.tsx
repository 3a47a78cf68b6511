import { useEffect, useRef, useState } from 'react';
import { isFocusLost } from '../../../controls/lost-focus.ts';
import { Failure, useCopyOf, useOneAction, useWorkingCopy } from '../../kit/index.ts';
import { useI18n, type Speech } from '../../runtime/index.ts';
import { phoneErrorText } from '../errors.ts';
import { PanelSection } from '../panel-section.tsx';
import { LongText } from '../settings/text-fields.tsx';
import { AppChoice } from './app-choice.tsx';
import type { CapabilityCheck, CapabilityProposal, Named, VoiceCapabilityConfiguration } from './records.ts';
import type { Capabilities, ChatMessage } from './requests.ts';
import { CapabilitySummary } from './summary.tsx';

const MOST_GOAL = 4000;
const MOST_HISTORY = 12;
/** The code that callers give in the platform's simulation, in place of the one they would get by email. */
const SAMPLE_CODE = '123456';

interface AssistantProps {
  api: Capabilities;
  apps: Named[];
  configuration: VoiceCapabilityConfiguration;
  /** The version of the stored settings. A proposal for another version is outdated. */
  version: unknown;
  onApply(configuration: VoiceCapabilityConfiguration): void;
  /** Whether everything shown is saved and no action is running. */
  canTest: boolean;
  onTest(): void;
  onDesign(text: string): void;
  onWorking(isWorking: boolean): void;
}

/** The owner says what the agent should achieve; the platform proposes the data and actions it needs. */
export function CapabilityAssistant({
  api,
  apps,
  configuration,
  version,
  onApply,
  canTest,
  onTest,
  onDesign,
  onWorking,
}: AssistantProps) {
  const { say } = useI18n();
  const copy = useWorkingCopy(useCopyOf()('goal'), () => ({ goal: '', appIds: [] as string[] }));
  const { goal, appIds } = copy.value;
  const setGoal = (text: string) => copy.set({ goal: text });
  const [conversation, setConversation] = useState<ChatMessage[]>([]);
  const [proposal, setProposal] = useState<CapabilityProposal & { basis: string }>();
  const [check, setCheck] = useState<CapabilityCheck & { of: string }>();
  const { busy, error, setError, run } = useOneAction((failure) => phoneErrorText(failure, say));
  const checkButton = useRef<HTMLButtonElement>(null);

  const now = JSON.stringify(configuration);
  const latest = useRef(now);
  useEffect(() => {
    latest.current = now;
  });
  if (check && check.of !== now) setCheck(undefined);
  const isStale = !!proposal && (proposal.basis !== now || proposal.base_version !== version);

  /** Sends a request, and drops the answer if the settings have changed meanwhile. */
  const ask = <Answer,>(request: () => Promise<Answer>, take: (answer: Answer) => void) =>
    run(async () => {
      onWorking(true);
      const answer = await request().finally(() => onWorking(false));
      if (latest.current === now) take(answer);
      else setError(say('Settings changed during preparation. Request a new proposal.'));
    });

  const propose = () =>
    ask(
      () =>
        api.propose(version, {
          message: goal,
          app_ids: appIds,
          history: conversation.slice(-MOST_HISTORY),
          configuration: proposal?.basis === now ? proposal.configuration : configuration,
        }),
      (answer) => {
        setProposal({ ...answer, basis: now });
        setConversation([
          ...conversation,
          { role: 'user', content: goal },
          { role: 'assistant', content: answer.reply },
        ]);
        copy.saved({ goal, appIds }, { goal: '', appIds }); // keeps what the owner has written meanwhile
        setCheck(undefined);
      },
    );
  const checkSetup = () =>
    ask(
      () => api.check(configuration),
      (answer) => setCheck({ ...answer, of: now }),
    );
  function begin(text: string) {
    setGoal(text);
    setConversation([]);
    setProposal(undefined);
  }
  function apply(proposed: VoiceCapabilityConfiguration) {
    onApply(proposed);
    setProposal(undefined);
    setCheck(undefined);
    checkButton.current?.focus(); // the pressed button disappears with the proposal
  }
  const asked = conversation.flatMap(({ role, content }) => (role === 'user' ? [content] : []));
  const design = () => onDesign([...asked, goal].filter(Boolean).join('\n').slice(-MOST_GOAL));

  const { sources, actions } = configuration;
  return (
    <>
      <PanelSection step={say('1 · What should your agent do?')} title={say('Describe the outcome you want')}>
        <div className="ns-row">
          {examples(say).map(([label, text]) => (
            <button key={label} type="button" onClick={() => begin(text)}>
              {label}
            </button>
          ))}
        </div>
        <LongText
          label={say('Choose an example or describe any other goal')}
          rows={3}
          maxLength={MOST_GOAL}
          placeholder={say(
            'For example: help choose a course, check eligibility and send me a qualified lead…',
          )}
          value={goal}
          onChange={setGoal}
        />
      </PanelSection>
      <PanelSection
        title={say('2 · Where does the information come from?')}
        text={say(
          'Select relevant apps. The proposal uses their structure without reading customer records.',
        )}
      >
        <AppChoice apps={apps} chosen={appIds} onChange={(ids) => copy.set({ appIds: ids })} />
        <p className="ns-faint">
          {say(
            'Using an external system? Connect it in advanced settings. Missing connections will be identified before activation.',
          )}
        </p>
        <button type="button" disabled={busy || !goal.trim()} onClick={propose}>
          {busy ? say('Preparing…') : say('Suggest a setup')}
        </button>
        <Failure>{error}</Failure>
      </PanelSection>
      {proposal && (
        <Review
          key={conversation.length}
          proposal={proposal}
          isStale={isStale}
          canApply={!isStale && !busy}
          onApply={() => apply(proposal.configuration)}
        />
      )}
      <PanelSection title={say('Selected capabilities')}>
        {sources.length || actions.length ? (
          <CapabilitySummary configuration={configuration} />
        ) : (
          <p className="muted">
            {say(
              'No sources or actions selected. Conversation design and lead collection are available separately.',
            )}
          </p>
        )}
        <div className="ns-row">
          <button ref={checkButton} type="button" disabled={busy} onClick={checkSetup}>
            {say('Check setup')}
          </button>
          <button type="button" disabled={!canTest || busy} onClick={onTest}>
            {say('Try a conversation')}
          </button>
          <button type="button" disabled={!canTest || busy} onClick={design}>
            {say('Design the conversation')}
          </button>
        </div>
        {!canTest && (
          <p className="ns-faint">{say('Save the draft to continue to testing or conversation design.')}</p>
        )}
        <div role="status">{check && <Checked check={check} />}</div>
        <p className="ns-faint">
          {say(
            'The simulation uses sample data and the sample verification code {0}. It does not send messages, book appointments or move money. You can test with live capabilities disabled.',
            [SAMPLE_CODE],
          )}
        </p>
      </PanelSection>
    </>
  );
}

const examples = (say: Speech['say']) =>
  [
    [
      say('Sales & advice'),
      say(
        'I want an agent that explains our products and helps callers choose. Propose access to a public product catalog only, excluding personal or internal information.',
      ),
    ],
    [
      say('Appointments'),
      say(
        'I want an agent that helps book appointments. Check existing connections and what is missing to check availability and book after confirmation.',
      ),
    ],
    [
      say('Customer care'),
      say(
        'I want an agent to help customers check orders and diagnose problems. Propose verification before personal data. Do not add credits unless I ask.',
      ),
    ],
    [
      say('Leads & onboarding'),
      say(
        'I want an agent that meets new customers, asks about needs and saves a lead. Explain what to configure in the conversation and which connections, if any, are needed.',
      ),
    ],
  ] as const;

interface ReviewProps {
  proposal: CapabilityProposal;
  isStale: boolean;
  canApply: boolean;
  onApply(): void;
}

/** A proposal to approve. It takes the focus when it appears, unless the owner is busy elsewhere by then. */
function Review({ proposal, isStale, canApply, onApply }: ReviewProps) {
  const { say } = useI18n();
  const { reply, configuration, missing } = proposal;
  const section = useRef<HTMLElement>(null);
  const isNew = useRef(true);
  useEffect(() => {
    if (!isNew.current) return; // the effect also runs when the owner comes back to the screen
    isNew.current = false;
    if (!isFocusLost()) return;
    section.current?.focus({ preventScroll: true });
    section.current?.scrollIntoView(); // the focus alone would show the middle of a long proposal
  }, []);
  return (
    <section ref={section} tabIndex={-1} className="voice-review" aria-label={say('Review proposal')}>
      <PanelSection step={say('3 · Review before approving')} title={say('Your proposed capabilities')}>
        <p className="voice-reply" dir="auto">
          {reply}
        </p>
        <CapabilitySummary configuration={configuration} />
        {missing.length > 0 && (
          <>
            <h3>{say('Still needed')}</h3>
            <ul className="voice-points">
              {missing.map((text) => (
                <li key={text} dir="auto">
                  {text}
                </li>
              ))}
            </ul>
          </>
        )}
        <p className="ns-faint">
          {say(
            'This proposal is not saved. Applying replaces the displayed draft and keeps capabilities off until you enable them.',
          )}
        </p>
        <button type="button" className="primary" disabled={!canApply} onClick={onApply}>
          {say('Apply to draft')}
        </button>
        {isStale && <p role="status">{say('Draft changed. Request an updated proposal.')}</p>}
      </PanelSection>
    </section>
  );
}

function Checked({ check: { ready, issues } }: { check: CapabilityCheck }) {
  const { say } = useI18n();
  return (
    <>
      <p>
        {ready
          ? say('Configuration is ready for simulation. The live connection has not been tested.')
          : say('Some settings need attention:')}
      </p>
      <ul className="voice-points">
        {issues.map(({ code, resource }) => (
          <li key={`${code} ${resource}`}>
            {capabilityIssueText(say, code)} {resource && <bdi>({resource})</bdi>}
          </li>
        ))}
      </ul>
    </>
  );
}

function capabilityIssueText(say: Speech['say'], code: string): string {
  const texts: Record<string, string> = {
    no_capabilities: say(
      'No connected capabilities. Use the conversation designer for questions, leads and fixed knowledge.',
    ),
    verification_required: say('Choose how to verify callers before protected data or actions.'),
    source_unavailable: say('The source or selected fields are unavailable. Check the connection.'),
    connection_required: say('Complete the business connection in advanced settings.'),
  };
  return (Object.hasOwn(texts, code) && texts[code]) || say('Configuration needs review.');
}
