import { route } from '../../../shared/platform-path.ts';
import './campaigns.css';
import {
  Activity,
  useDeferredValue,
  useEffect,
  useMemo,
  useRef,
  useState,
  type ReactNode,
  type RefObject,
} from 'react';
import { flushSync } from 'react-dom';
import { isFocusLost } from '../../controls/lost-focus.ts';
import { reportLateFailure } from '../../controls/late-failures.ts';
import { endCopies, isSame } from '../../controls/working-copy.ts';
import {
  Failure,
  EarlierChangesNote,
  IconButton,
  RecordAround,
  useAsShown,
  useConfirmDialog,
  useFocusBack,
  useInSight,
  useUnsavedWork,
  useWideScreen,
  useWorkingCopy,
} from '../kit/index.ts';
import { selectedSenderIds } from '../messages/message-form.ts';
import type { MessageAuthoringOptions } from '../messages/new-whatsapp-message.tsx';
import { chosenTemplate, type MessageTemplate } from '../messages/templates.ts';
import type { Request } from '../messages/requests.ts';
import type { WhatsAppNumber } from '../messages/whatsapp-accounts.ts';
import { useI18n, useScreen } from '../runtime/index.ts';
import { t } from '../../words/lookup.ts';
import {
  campaignAudienceFilters,
  campaignFormDefaults,
  draftForm,
  isWhatsApp,
  type CampaignForm,
} from './campaign-form.ts';
import { openConfirming } from './confirming.ts';
import { DeliveryFields } from './delivery.tsx';
import { CloseQuestion, DraftStatus } from './draft-status.tsx';
import { MessageFields } from './message.tsx';
import { CampaignPreviewPanel } from './preview.tsx';
import { ReplyFields, replySummary, useMayDropFlow, type Named, type OpenFlow } from './reply.tsx';
import { campaignApi } from './requests.ts';
import { CampaignReview } from './review.tsx';
import { firstStep, stepsOf, type StepId } from './steps.ts';
import { audienceFilterSummary, audienceSourceSummary, leavingSummary } from './summaries.ts';
import { CampaignTimingFields } from './timing.tsx';
import { useAudienceCount } from './use-audience-count.ts';
import { useDefaultSender } from './use-default-sender.ts';
import { useDraft } from './use-draft.ts';
import { useReplyAgents } from './use-reply-agents.ts';
import { useSenderTemplates } from './use-sender-templates.ts';

/** The props of the fields that choose the recipients. */
interface AudienceFieldsProps {
  value: CampaignForm;
  /** Changes the form, also late: a new list may only be ready once the owner has gone on to another step. */
  onChange(changes: Partial<CampaignForm>): void;
  /** The form as it is by now: after an answer, `value` may be out of date. */
  latest(): CampaignForm;
  /** The filters by which the recipients are counted. */
  filters: object;
  /** To be called when the lists or their contacts have changed. */
  recount(): void;
}

interface Props {
  /** Calls the platform. Paths begin with "/api/". */
  request: Request;
  /** The channel of the new campaign. If missing, the owner chooses one. */
  channel?: string;
  /** What a new campaign begins with, or the planned send that is edited. */
  initial?: Record<string, unknown>;
  /** Unsaved changes to `initial`, if that is a planned send that has gone out or was canceled meanwhile. */
  changes?: Partial<CampaignForm>;
  isEditing?: boolean;
  draft?: { id: string; revision: number; form: unknown };
  lists: { id: string; name: string }[];
  readLists(): Promise<{ id: string }[]>;
  /** Draws the fields that choose the recipients, whose lists belong to the screen around the composer. */
  audienceFields(props: AudienceFieldsProps): ReactNode;
  senders: WhatsAppNumber[];
  workflows: (Named & { status: string })[];
  hasWorkflows: boolean;
  /** Whether marketing messages are switched off, by the owner or by the platform. */
  disabled?: boolean;
  /** The composer sets this to a function that asks whether another campaign may take its place. */
  mayLeave?: RefObject<() => Promise<boolean>>;
  onClose(): void;
  /** `leaves` says when the first message goes out. It is empty if that message has already gone out. */
  onSaved(form: CampaignForm, leaves: string): void;
}

/** Composes one campaign, from its channel to the final review. */
export default function CampaignComposer(props: Props) {
  const { request, channel = '', initial = {}, changes, isEditing = false, draft, readLists } = props;
  const { lists, workflows, hasWorkflows, disabled = false, onClose, onSaved, audienceFields } = props;
  const speech = useI18n();
  const { say } = speech;
  const ask = useConfirmDialog();
  const isAsShown = useAsShown();
  const api = useMemo(() => campaignApi(request), [request]);

  const [opened] = useState(() => {
    if (draft) return draftForm(draft.form, speech);
    const form = { ...campaignFormDefaults(channel, initial, { speech, isEditing }), ...changes };
    return channel ? form : { ...form, channel: '' };
  });
  // a new campaign is stored as a draft on the platform; changes to a planned send are stored on this computer
  const { copyOf } = useScreen();
  const copy = useWorkingCopy(
    copyOf(
      'planned send',
      isEditing ? String(initial.id) : '',
      route`/api/audience/campaigns/${String(initial.id)}`,
    ),
    () => opened,
  );
  const [written, setWritten] = useState(opened);
  const form = isEditing ? copy.value : written;
  const newest = useRef(form);
  newest.current = form;
  const [hasChanged, setChanged] = useState(!!changes);
  const [step, setStep] = useState<StepId>(() => firstStep(opened, channel));
  const [error, setError] = useState('');
  const [isConfirming, setConfirming] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const [isAsking, setAsking] = useState(false);
  const [showsPreview, setPreview] = useState(false);
  const [isEditingInPreview, setEditingInPreview] = useState(false);
  const [given, setSenders] = useState({ from: props.senders, now: props.senders });
  if (given.from !== props.senders) setSenders({ from: props.senders, now: props.senders });
  const senders = given.now;
  const [flow, setFlow] = useState<OpenFlow>();
  const [isFlowEdited, setFlowEdited] = useState(false);
  const isWide = useWideScreen(960);
  const box = useRef<HTMLElement>(null);
  const heading = useRef<HTMLHeadingElement>(null);
  const [confirmCampaign] = useState(() => {
    const { id, updated_at } = initial;
    const planned = isEditing ? { id: String(id), updatedAt: String(updated_at) } : undefined;
    return openConfirming(api, planned);
  });

  const isInSight = useInSight();
  const isLocked = isConfirming || isBusy;
  useFocusBack(isLocked, box);
  const keeper = useDraft({
    store: api.drafts,
    form,
    isActive: !isEditing && !isLocked,
    hasChanged,
    initial: draft && { ...draft, form: opened },
  });
  const mayBeLost = isEditing ? copy.isBegun() : keeper.isUnsaved || keeper.isSaving;
  const mayLeave = useUnsavedWork(
    mayBeLost || isConfirming ? form.name || say('New campaign') : '',
    isEditing ? undefined : keeper.save,
    isConfirming,
    isEditing && !isConfirming ? copy : undefined,
  );

  const mayDropFlow = useMayDropFlow({ flow, isFlowEdited, onFlowEdited: setFlowEdited });
  const { mayLeave: told } = props;
  useEffect(() => {
    if (told) told.current = async () => (await mayLeave()) && mayDropFlow();
  });

  function change(next: CampaignForm) {
    if (isEditing) copy.change(next);
    else setWritten(next);
    setChanged(true);
    setError('');
  }
  const takeDefaultSender = (next: CampaignForm) =>
    isEditing ? copy.mergeRecord({ ...opened, app_id: next.app_id }) : setWritten(next);
  /** Where this computer stores unsaved forms that belong to the campaign, such as that of a test message. */
  const place = isEditing ? copy.place : copyOf('draft', keeper.id);
  const audience = useAudienceCount(api, form);
  const { templates, ...loading } = useSenderTemplates(api.writing, form);
  const agents = useReplyAgents(api);

  const steps = stepsOf(form);
  const at = Math.max(steps.indexOf(step), 0);
  const current = steps[at]!;
  useDefaultSender(
    api.writing,
    form.channel === 'email' && !form.app_id && at > steps.indexOf('message') && !isLocked,
    (app_id) => takeDefaultSender({ ...form, app_id }),
  );
  function goTo(next: StepId) {
    setStep(next);
    setError('');
    setEditingInPreview(false);
    setPreview(false);
  }
  const moved = useRef<StepId>(undefined);
  useEffect(() => {
    // at the opening the heading takes the focus only if nothing else has it: the owner may be writing elsewhere
    if (moved.current ? moved.current !== current : isFocusLost()) heading.current?.focus();
    moved.current = current;
  }, [current]);

  const authoring: MessageAuthoringOptions = {
    api: api.writing,
    senders,
    senderIds: selectedSenderIds(form),
    showPreview: false,
    onBusyChange: setBusy,
    onTemplateCreated: templates.add,
  };

  /** Asks the owner before their changes replace what somebody else has changed in the same fields. */
  const isMineMeant = async () =>
    !copy.clashes().length ||
    ask({
      title: t('clash_title'),
      message: t('clash_body'),
      confirmLabel: t('clash_mine'),
      cancelLabel: t('unsaved_stay'),
    });
  /**
   * Whether the owner sees what will be sent: lists and the text of a WhatsApp template may have changed. If the texts
   * can't be read now, those on the screen count as current.
   */
  function isSendShown() {
    const { audience_scope, list_ids } = form;
    let left = list_ids;
    let reached = { people: 0, leftOut: 0 };
    let written = templates.all;
    const textsIn = (all: MessageTemplate[]) =>
      [{}, ...(form.sequence_steps ?? []).map((step) => step.content)].map(
        (own) => chosenTemplate(all, { ...form, ...own })?.components,
      );
    return isAsShown({
      seen: {
        ...{ list_ids, people: audience.count, leftOut: audience.leftOut },
        texts: textsIn(templates.all),
      },
      async read() {
        const read = audience_scope === 'lists' ? readLists() : undefined;
        const texts = templates.load().catch(() => templates.all);
        const [lists, found, now] = await Promise.all([read, api.countAudience(form), texts]);
        if (lists) left = list_ids.filter((id) => lists.some((one) => one.id === id));
        reached = found;
        written = now;
        // on a narrow screen the texts are only in the preview, so the preview is opened
        if (!isWide && !isSame(textsIn(now), textsIn(templates.all))) flushSync(() => setPreview(true));
        return { list_ids: left, ...found, texts: textsIn(now) };
      },
      show() {
        templates.put(written);
        if (left.length < list_ids.length) change({ ...form, list_ids: left });
        else audience.put(reached);
      },
    });
  }
  async function confirm() {
    if (!(await isMineMeant())) return;
    copy.keepMine();
    await copy.send(send);
  }
  async function send() {
    const outcome = await confirmCampaign(
      form,
      { audience, isFlowEdited, templates: templates.all },
      {
        ...{ say, isWantedNow },
        onSending() {
          setConfirming(true);
          setError('');
        },
        ...{ isShown: isSendShown, saveDraft: keeper.save },
      },
    );
    if (!outcome) return;
    if (outcome === 'confirmed') {
      keeper.abandon(); // the draft has become a campaign, so it isn't saved again
      endCopies(place);
      onSaved(form, leavingSummary(form, speech, { isSent: true }));
    } else {
      if (outcome.step) goTo(outcome.step);
      setError(outcome.problem);
      if (outcome.problem && !isInSight()) reportLateFailure(form.name, outcome.problem, outcome);
    }
    setConfirming(false);
  }

  const isWantedNow = () =>
    ask({
      title: say('This time has passed'),
      message: say('What was planned for it would reach people right away.'),
      confirmLabel: say('Send now'),
      cancelLabel: say('Choose another time'),
    });

  function close() {
    if (mayBeLost || isFlowEdited) setAsking(true);
    else if (keeper.isSaved) onClose();
    else leave();
  }
  function leave() {
    keeper.abandon();
    endCopies(place);
    if (isFlowEdited) endCopies(copyOf('workflow', flow?.id));
    onClose();
  }

  const names: Record<StepId, string> = {
    delivery: say('Delivery'),
    message: say('Message'),
    audience: say('Audience'),
    reply: say('Continuation'),
    timing: say('Timing'),
    review: say('Review'),
  };
  const source = audienceSourceSummary(form, lists, speech);
  const conditions = audienceFilterSummary(form, speech);
  const reply = replySummary(form, { agents: agents.all, workflows, flow }, speech);
  const shown = useDeferredValue(form);
  const isPreviewAlone = !isWide && showsPreview;
  const isLast = current === 'review';
  const title = isEditing ? say('Edit campaign') : say('New campaign');

  const fields: Record<StepId, () => ReactNode> = {
    delivery: () => (
      <DeliveryFields
        {...{ isEditing, senders }}
        value={form}
        onChange={change}
        accounts={api.writing.accounts}
        onSendersChange={(now) => setSenders({ ...given, now })}
      />
    ),
    message: () => (
      <MessageFields
        {...{ authoring, loading, senders, api }}
        value={form}
        onChange={change}
        onDefaultSender={takeDefaultSender}
        templates={templates.all}
        isEditedInPreview={isEditingInPreview}
        disabled={disabled || isLocked}
      />
    ),
    audience: () =>
      audienceFields({
        value: form,
        onChange: (changes) => change({ ...newest.current, ...changes }),
        latest: () => newest.current,
        filters: campaignAudienceFilters(form),
        recount: audience.recount,
      }),
    reply: () => (
      <ReplyFields
        {...{ request, lists, senders, workflows, hasWorkflows, flow, setFlow, isFlowEdited, disabled }}
        value={form}
        onChange={change}
        templates={templates.all}
        agents={agents.all}
        onAgentCreated={agents.add}
        onBusyChange={setBusy}
        onFlowEdited={setFlowEdited}
        onError={setError}
      />
    ),
    timing: () => (
      <CampaignTimingFields
        {...{ isEditing, authoring }}
        value={form}
        onChange={change}
        templates={templates.all}
        allowPacing={isWhatsApp(form) && !isEditing}
      />
    ),
    review: () => (
      <CampaignReview
        {...{ api, senders, source, audience, conditions, reply, goTo }}
        form={form}
        templates={templates.all}
        disabled={disabled || isLocked}
      />
    ),
  };

  const primary = !isLast
    ? say('Continue')
    : isConfirming
      ? say('Saving…')
      : isEditing
        ? say('Save changes')
        : form.send_strategy === 'immediate'
          ? say('Confirm and send now')
          : say('Confirm schedule');

  return (
    <RecordAround value={place}>
      <section className="cmp" ref={box} aria-label={title}>
        <header className="cmp-head">
          <h2>{title}</h2>
          {!isEditing && <DraftStatus keeper={keeper} disabled={isLocked} />}
          {!isWide && (
            <button type="button" className="ghost" onClick={() => setPreview(!showsPreview)}>
              {showsPreview ? say('Back to editing') : say('Preview campaign')}
            </button>
          )}
          <IconButton icon="close" label={say('Close setup')} disabled={isLocked} onClick={close} />
        </header>
        <nav className="ns-tabs cmp-steps" aria-label={say('Campaign setup')}>
          {steps.map((one, index) => (
            <button
              key={one}
              type="button"
              className="ns-tab"
              aria-current={one === current ? 'step' : undefined}
              disabled={isLocked}
              onClick={() => goTo(one)}
            >
              <span aria-hidden="true">{index + 1}</span> {names[one]}
            </button>
          ))}
        </nav>
        {isEditing && <EarlierChangesNote copy={copy} />}
        <div className="cmp-body" key={copy.resetCount}>
          {(!isPreviewAlone || isFlowEdited) && (
            <div className="cmp-fields" hidden={isPreviewAlone}>
              <h3 ref={heading} tabIndex={-1}>
                {names[current]}
              </h3>
              <fieldset disabled={isLocked}>
                {current !== 'reply' && fields[current]()}
                {/* a flow with unsaved edits stays as it is while the owner looks at other steps */}
                {(current === 'reply' || isFlowEdited) && (
                  <Activity mode={current === 'reply' ? 'visible' : 'hidden'}>{fields.reply()}</Activity>
                )}
              </fieldset>
            </div>
          )}
          {(isWide || showsPreview) && (
            <CampaignPreviewPanel
              {...{ api: api.writing, senders, audience, source, conditions, reply, authoring }}
              form={isEditingInPreview ? form : shown}
              templates={templates.all}
              isEditing={isEditingInPreview}
              onEditingChange={setEditingInPreview}
              onChange={change}
              onDefaultSender={takeDefaultSender}
              disabled={isLocked}
            />
          )}
        </div>
        <footer className="cmp-foot">
          {/* errors are shown in the footer, since it stays in sight however long the fields are */}
          <Failure>{error}</Failure>
          <button type="button" disabled={isLocked} onClick={() => (at ? goTo(steps[at - 1]!) : close())}>
            {at ? say('Back') : say('Cancel')}
          </button>
          <span className="ns-faint">{say('Visit sections in any order')}</span>
          <button
            type="button"
            className="primary"
            disabled={
              isLocked ||
              (isLast &&
                (disabled ||
                  (!isEditing && keeper.isSaving) ||
                  loading.isLoading ||
                  audience.isLoading ||
                  !!audience.error))
            }
            onClick={() => (isLast ? void confirm() : goTo(steps[at + 1]!))}
          >
            {primary}
          </button>
        </footer>
        {isAsking && (
          <CloseQuestion
            {...{ isEditing, keeper, isFlowEdited }}
            onStay={() => setAsking(false)}
            onLeave={leave}
            onClose={onClose}
          />
        )}
      </section>
    </RecordAround>
  );
}
