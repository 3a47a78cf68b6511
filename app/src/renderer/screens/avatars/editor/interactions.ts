// What the avatar does in a call besides talking: it shows things, fills a form, asks an agent, and follows up.
import { withOrWithout } from '../../../shared/with-or-without.ts';
import { asList, asText, h, listIn, repaint, texts } from '../../host/index.ts';
import { button, field, note, type Child } from '../../kits/making/index.ts';
import { t, word } from '../words.ts';
import { check, choice, group, hint, textBox } from './controls.ts';
import type { Editor } from './editor.ts';
import {
  canvasKinds,
  fieldTypes,
  interactionBlock,
  MOST_FIELDS,
  newField,
  type CaptureField,
} from './interaction-rules.ts';

interface Agent {
  id: string;
  name: string;
  description: string;
}

const readAgent = (value: unknown): Agent => texts(value, 'id', 'name', 'description');

export function interactionsTab(editor: Editor) {
  const { ctx, config, change, open, routes } = editor;
  /** The owner's agents, read once, when the tab is first shown. */
  let agents: Agent[] | 'asked' | 'failed' | undefined;
  const agentCard = h('section.ns-card.ns-stack');

  const block = () => interactionBlock(config().interaction);
  const set = (key: string, value: unknown, isDrawn = false) =>
    change('interaction', { ...block(), [key]: value }, { isDrawn });

  /** The message below a control that a refusal is about. */
  function issueLine(name: string) {
    const { problem } = open();
    if (!problem?.fields.includes(`interaction.${name}`)) return null;
    const said = word(`a:interactionCopy.${problem.code}`) || t('a:interactionCopy.interaction_invalid');
    return h('p.failure', { role: 'alert' }, said);
  }
  const lines = (key: string, label: string, placeholder: string) =>
    field(
      label,
      textBox(`interaction.${key}`, block()[key], (text) => set(key, text), {
        rows: 3,
        maxLength: 4000,
        placeholder,
      }),
    );
  const toggle = (key: string, label: string, hint?: string) =>
    check(`interaction.${key}`, label, !!block()[key], (isOn) => set(key, isOn, true), { hint });

  function canvas() {
    const now = block();
    const kinds = asList(now.canvas_components);
    const card = [
      h('h3', t('a:interactionCopy.canvasTitle')),
      hint(t('a:interactionCopy.canvasHelp')),
      toggle('canvas_enabled', t('a:interactionCopy.canvasToggle')),
    ];
    if (!now.canvas_enabled) return card;
    const kindBox = (kind: (typeof canvasKinds)[number]) =>
      check(
        'interaction.canvas_components',
        t(`a:interactionCopy.canvasLabels.${kind}`),
        kinds.includes(kind),
        (isOn) => set('canvas_components', withOrWithout(kinds, kind, isOn), true),
      );
    return [
      ...card,
      group(t('a:interactionCopy.canvasTypes'), h('.av-checks', canvasKinds.map(kindBox))),
      issueLine('canvas_components'),
      kinds.includes('image') && [
        field(
          t('a:interactionCopy.imageDomains'),
          textBox(
            'interaction.image_domains',
            asList(now.image_domains).join('\n'),
            (text) => set('image_domains', text.split('\n')),
            { rows: 3, dir: 'ltr', placeholder: 'images.example.com' },
          ),
          t('a:interactionCopy.imageDomainsHelp'),
        ),
        issueLine('image_domains'),
      ],
      kinds.includes('scheduling_embed') && [
        field(
          t('a:interactionCopy.schedulingUrl'),
          textBox('interaction.scheduling_url', now.scheduling_url, (text) => set('scheduling_url', text), {
            type: 'url',
            dir: 'ltr',
            placeholder: 'https://calendly.com/your-name/meeting',
          }),
          t('a:interactionCopy.schedulingHelp'),
        ),
        issueLine('scheduling_url'),
      ],
      lines(
        'canvas_guidance',
        t('a:interactionCopy.canvasGuidance'),
        t('a:interactionCopy.canvasGuidanceHint'),
      ),
    ];
  }

  function capture() {
    const now = block();
    /** The current fields. Buttons call this when pressed, since the list isn't redrawn while the owner types. */
    const fieldsNow = () => asList(block().capture_fields) as CaptureField[];
    const fields = fieldsNow();
    const card = [
      h('h3', t('a:interactionCopy.captureTitle')),
      hint(t('a:interactionCopy.captureHelp')),
      toggle('capture_enabled', t('a:interactionCopy.captureToggle')),
    ];
    if (!now.capture_enabled) return card;
    const setField = (at: number, values: Partial<CaptureField>) => {
      set(
        'capture_fields',
        fieldsNow().map((one, index) => (index === at ? { ...one, ...values } : one)),
      );
    };
    const row = ({ label, type, required }: CaptureField, at: number) => {
      const name = `interaction.capture_fields.${at}`;
      const removal = t('remove');
      return h(
        'li.av-capture',
        field(
          t('a:interactionCopy.fieldLabel'),
          textBox(`${name}.label`, label, (text) => setField(at, { label: text }), {
            maxLength: 120,
            placeholder: t('a:interactionCopy.fieldLabelHint'),
            'data-row-name': '',
          }),
        ),
        field(
          t('type'),
          choice(
            `${name}.type`,
            fieldTypes.map((one) => ({ value: one, label: t(`a:interactionCopy.fieldTypes.${one}`) })),
            type,
            (value) => setField(at, { type: value as CaptureField['type'] }),
          ),
        ),
        check(`${name}.required`, t('a:interactionCopy.fieldRequired'), required, (isOn) =>
          setField(at, { required: isOn }),
        ),
        button(
          '',
          () =>
            set(
              'capture_fields',
              fieldsNow().filter((_, index) => index !== at),
              true,
            ),
          { icon: 'trash', small: true, title: label ? `${removal}: ${label}` : removal },
        ),
        issueLine(`capture_fields.${at}.label`),
      );
    };
    const contact = () => [
      newField('text', t('a:interactionCopy.presetName')),
      newField('email', t('email')),
      newField('phone', t('a:interactionCopy.presetPhone')),
    ];
    return [
      ...card,
      group(t('a:interactionCopy.captureFields'), h('ul.ns-stack', fields.map(row))),
      issueLine('capture_fields'),
      h(
        '.ns-row',
        button(
          t('a:interactionCopy.addField'),
          () => set('capture_fields', [...fieldsNow(), newField()], true),
          {
            kind: 'plain',
            icon: 'plus',
            small: true,
            disabled: fields.length >= MOST_FIELDS,
          },
        ),
        !fields.length &&
          button(t('a:interactionCopy.contactPreset'), () => set('capture_fields', contact(), true), {
            kind: 'plain',
            small: true,
          }),
      ),
      lines(
        'capture_instructions',
        t('a:interactionCopy.captureInstructions'),
        t('a:interactionCopy.captureInstructionsHint'),
      ),
    ];
  }

  async function askForAgents() {
    agents = 'asked';
    try {
      agents = listIn(await routes.actionAgents(), 'agents').map(readAgent);
    } catch {
      agents = 'failed';
    }
    if (ctx.alive) paintAgents();
  }

  function agentPart(): Child {
    const chosen = asText(block().agent_id);
    const listed = Array.isArray(agents) ? agents : [];
    const agent = listed.find(({ id }) => id === chosen);
    const options = [
      { value: '', label: t('a:interactionCopy.agentNone') },
      ...(chosen && !agent ? [{ value: chosen, label: t('a:interactionCopy.agentUnavailable') }] : []),
      ...listed.map(({ id, name }) => ({ value: id, label: name })),
    ];
    return [
      h('h3', t('a:interactionCopy.agentTitle')),
      hint(t('a:interactionCopy.agentHelp')),
      field(
        t('agent'),
        choice(
          'interaction.agent_id',
          options,
          chosen,
          (id) => {
            set('agent_id', id);
            paintAgents();
          },
          { disabled: agents === 'asked' },
        ),
      ),
      agents === 'asked' && hint(t('a:interactionCopy.agentsLoading')),
      agents === 'failed' &&
        h(
          '.ns-row',
          h('p.failure', { role: 'alert' }, t('a:interactionCopy.agentsError')),
          button(t('request_retry'), askForAgents, { kind: 'plain', small: true }),
        ),
      Array.isArray(agents) && !agents.length && hint(t('a:interactionCopy.agentsEmpty')),
      Array.isArray(agents) &&
        chosen &&
        !agent &&
        h('p.failure', { role: 'alert' }, t('a:interactionCopy.agentUnavailable')),
      issueLine('agent_id'),
      agent?.description && h('p.ns-faint', { dir: 'auto' }, agent.description),
      h(
        '.ns-row',
        button(t('a:interactionCopy.agentsManage'), () => ctx.openOutside('/agents?tab=team'), {
          icon: 'external',
          small: true,
        }),
      ),
      chosen &&
        lines(
          'agent_instructions',
          t('a:interactionCopy.agentInstructions'),
          t('a:interactionCopy.agentInstructionsHint'),
        ),
    ];
  }
  const paintAgents = () => repaint(agentCard, agentPart);

  function draw(): Child {
    if (editor.isRivedo()) return note(t('a:rivedoCopy.noInteractions'));
    if (!agents) void askForAgents();
    paintAgents();
    return [
      hint(t('a:interactionCopy.interactionsIntro')),
      h('section.ns-card.ns-stack', canvas()),
      h('section.ns-card.ns-stack', capture()),
      agentCard,
      h(
        'section.ns-card.ns-stack',
        h('h3', t('a:interactionCopy.followupTitle')),
        toggle('handoff_enabled', t('a:interactionCopy.handoffToggle'), t('a:interactionCopy.handoffHelp')),
        toggle('post_call_summary', t('a:interactionCopy.summaryToggle'), t('a:interactionCopy.summaryHelp')),
      ),
    ];
  }
  return { draw };
}
