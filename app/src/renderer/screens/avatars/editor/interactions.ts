// What the avatar does in a call besides talking: it shows things, fills a form, asks an agent, and follows up.
import { asList, asRecord, asText, h, listIn, repaint } from '../../host/index.ts';
import { button, field, note, type Child } from '../../kits/making/index.ts';
import { A, word } from '../words.ts';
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

const readAgent = (value: unknown): Agent => {
  const { id, name, description } = asRecord(value);
  return { id: asText(id), name: asText(name), description: asText(description) };
};

export function interactionsTab(editor: Editor) {
  const { ctx, config, change, open, routes } = editor;
  /** Asked for once, when the tab is first seen. */
  let agents: Agent[] | 'asked' | 'failed' | undefined;
  const agentCard = h('section.ns-card.ns-stack');

  const block = () => interactionBlock(config().interaction);
  const set = (key: string, value: unknown, isDrawn = false) =>
    change('interaction', { ...block(), [key]: value }, { isDrawn });

  /** Under the control that a refusal is about. */
  function issueLine(name: string) {
    const { problem } = open();
    if (!problem?.fields.includes(`interaction.${name}`)) return null;
    const said = word(`interactionCopy.${problem.code}`) || A('interactionCopy.interaction_invalid');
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
      h('h3', A('interactionCopy.canvasTitle')),
      hint(A('interactionCopy.canvasHelp')),
      toggle('canvas_enabled', A('interactionCopy.canvasToggle')),
    ];
    if (!now.canvas_enabled) return card;
    const kindBox = (kind: (typeof canvasKinds)[number]) =>
      check(
        'interaction.canvas_components',
        A(`interactionCopy.canvasLabels.${kind}`),
        kinds.includes(kind),
        (isOn) =>
          set('canvas_components', isOn ? [...kinds, kind] : kinds.filter((one) => one !== kind), true),
      );
    return [
      ...card,
      group(A('interactionCopy.canvasTypes'), h('.av-checks', canvasKinds.map(kindBox))),
      issueLine('canvas_components'),
      kinds.includes('image') && [
        field(
          A('interactionCopy.imageDomains'),
          textBox(
            'interaction.image_domains',
            asList(now.image_domains).join('\n'),
            (text) => set('image_domains', text.split('\n')),
            { rows: 3, dir: 'ltr', placeholder: 'images.example.com' },
          ),
          A('interactionCopy.imageDomainsHelp'),
        ),
        issueLine('image_domains'),
      ],
      kinds.includes('scheduling_embed') && [
        field(
          A('interactionCopy.schedulingUrl'),
          textBox('interaction.scheduling_url', now.scheduling_url, (text) => set('scheduling_url', text), {
            type: 'url',
            dir: 'ltr',
            placeholder: 'https://calendly.com/your-name/meeting',
          }),
          A('interactionCopy.schedulingHelp'),
        ),
        issueLine('scheduling_url'),
      ],
      lines('canvas_guidance', A('interactionCopy.canvasGuidance'), A('interactionCopy.canvasGuidanceHint')),
    ];
  }

  function capture() {
    const now = block();
    const fields = asList(now.capture_fields) as CaptureField[];
    const card = [
      h('h3', A('interactionCopy.captureTitle')),
      hint(A('interactionCopy.captureHelp')),
      toggle('capture_enabled', A('interactionCopy.captureToggle')),
    ];
    if (!now.capture_enabled) return card;
    const setField = (at: number, values: Partial<CaptureField>) => {
      const latest = asList(block().capture_fields) as CaptureField[];
      set(
        'capture_fields',
        latest.map((one, index) => (index === at ? { ...one, ...values } : one)),
      );
    };
    const row = ({ label, type, required }: CaptureField, at: number) => {
      const name = `interaction.capture_fields.${at}`;
      const removal = A('interactionCopy.removeField');
      return h(
        'li.av-capture',
        field(
          A('interactionCopy.fieldLabel'),
          textBox(`${name}.label`, label, (text) => setField(at, { label: text }), {
            maxLength: 120,
            placeholder: A('interactionCopy.fieldLabelHint'),
            'data-row-name': '',
          }),
        ),
        field(
          A('interactionCopy.fieldType'),
          choice(
            `${name}.type`,
            fieldTypes.map((one) => ({ value: one, label: A(`interactionCopy.fieldTypes.${one}`) })),
            type,
            (value) => setField(at, { type: value as CaptureField['type'] }),
          ),
        ),
        check(`${name}.required`, A('interactionCopy.fieldRequired'), required, (isOn) =>
          setField(at, { required: isOn }),
        ),
        button(
          '',
          () =>
            set(
              'capture_fields',
              (asList(block().capture_fields) as CaptureField[]).filter((_, index) => index !== at),
              true,
            ),
          { icon: 'trash', small: true, title: label ? `${removal}: ${label}` : removal },
        ),
        issueLine(`capture_fields.${at}.label`),
      );
    };
    const contact = () => [
      newField('text', A('interactionCopy.presetName')),
      newField('email', A('interactionCopy.presetEmail')),
      newField('phone', A('interactionCopy.presetPhone')),
    ];
    return [
      ...card,
      group(A('interactionCopy.captureFields'), h('ul.ns-stack', fields.map(row))),
      issueLine('capture_fields'),
      h(
        '.ns-row',
        button(A('interactionCopy.addField'), () => set('capture_fields', [...fields, newField()], true), {
          kind: 'plain',
          icon: 'plus',
          small: true,
          disabled: fields.length >= MOST_FIELDS,
        }),
        !fields.length &&
          button(A('interactionCopy.contactPreset'), () => set('capture_fields', contact(), true), {
            kind: 'plain',
            small: true,
          }),
      ),
      lines(
        'capture_instructions',
        A('interactionCopy.captureInstructions'),
        A('interactionCopy.captureInstructionsHint'),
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
      { value: '', label: A('interactionCopy.agentNone') },
      ...(chosen && !agent ? [{ value: chosen, label: A('interactionCopy.agentUnavailable') }] : []),
      ...listed.map(({ id, name }) => ({ value: id, label: name })),
    ];
    return [
      h('h3', A('interactionCopy.agentTitle')),
      hint(A('interactionCopy.agentHelp')),
      field(
        A('interactionCopy.agentChoose'),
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
      agents === 'asked' && hint(A('interactionCopy.agentsLoading')),
      agents === 'failed' &&
        h(
          '.ns-row',
          h('p.failure', { role: 'alert' }, A('interactionCopy.agentsError')),
          button(A('interactionCopy.retry'), askForAgents, { kind: 'plain', small: true }),
        ),
      Array.isArray(agents) && !agents.length && hint(A('interactionCopy.agentsEmpty')),
      Array.isArray(agents) &&
        chosen &&
        !agent &&
        h('p.failure', { role: 'alert' }, A('interactionCopy.agentUnavailable')),
      issueLine('agent_id'),
      agent?.description && h('p.ns-faint', { dir: 'auto' }, agent.description),
      h(
        '.ns-row',
        button(A('interactionCopy.agentsManage'), () => ctx.openOutside('/agents?tab=team'), {
          icon: 'external',
          small: true,
        }),
      ),
      chosen &&
        lines(
          'agent_instructions',
          A('interactionCopy.agentInstructions'),
          A('interactionCopy.agentInstructionsHint'),
        ),
    ];
  }
  const paintAgents = () => repaint(agentCard, agentPart);

  function draw(): Child {
    if (editor.isRivedo()) return note(A('rivedoCopy.noInteractions'));
    if (!agents) void askForAgents();
    paintAgents();
    return [
      hint(A('interactionCopy.interactionsIntro')),
      h('section.ns-card.ns-stack', canvas()),
      h('section.ns-card.ns-stack', capture()),
      agentCard,
      h(
        'section.ns-card.ns-stack',
        h('h3', A('interactionCopy.followupTitle')),
        toggle('handoff_enabled', A('interactionCopy.handoffToggle'), A('interactionCopy.handoffHelp')),
        toggle('post_call_summary', A('interactionCopy.summaryToggle'), A('interactionCopy.summaryHelp')),
      ),
    ];
  }
  return { draw };
}
