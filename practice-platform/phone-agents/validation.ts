// Finds problems in a flow's graph that would break a call.
import type { FlowDocument, Step } from './records.ts';

interface Issue {
  code: string;
  /** Id of the step; empty for the settings. */
  node: string;
  path: string[];
}

export function validate(document: FlowDocument): { valid: boolean; issues: Issue[] } {
  const issues: Issue[] = [];
  const { nodes, fields, topics, start } = document;
  const granted = document.rules?.actions ?? ['save_lead', 'request_callback'];
  const steps = new Map(nodes.map((step) => [step.id, step]));
  const tell = (code: string, node = '', ...path: string[]) => issues.push({ code, node, path });

  for (const id of repeated(nodes.map((step) => step.id))) tell('duplicate_identifier', id, 'nodes', id);
  for (const key of repeated(fields.map((field) => field.key)))
    tell('duplicate_identifier', '', 'fields', key);
  for (const { key, kind, choices } of fields)
    if (kind === 'choice' && !choices.some((choice) => choice.trim()))
      tell('choice_needs_options', '', 'fields', key, 'choices');
  for (const id of repeated(topics.map((topic) => topic.id))) tell('duplicate_topic', '', 'topics', id);
  for (const title of repeated(topics.map((topic) => plain(topic.title))))
    tell('duplicate_topic', '', 'topics', topics.findLast((topic) => plain(topic.title) === title)!.id);
  if (steps.get(start)?.kind !== 'conversation')
    tell('start_must_be_conversation', steps.has(start) ? start : '', 'start');

  const reached = reach(steps, [start]);
  const unconfirmed = reach(steps, [start], ({ kind }) => kind === 'confirm');
  const leadsOut = (step: Step) =>
    [...reach(steps, [step.id])].some((id) => {
      const { kind, exits } = steps.get(id)!;
      return kind === 'end' || !exits.some(({ target }) => steps.has(target));
    });

  for (const step of nodes) {
    const { id, kind, required, exits, action, success_speech } = step;
    for (const key of required)
      if (!fields.some((field) => field.key === key)) tell('unknown_required_field', id, 'required', key);
    for (const { target } of exits) if (!steps.has(target)) tell('unknown_exit', id, 'exits', target);
    for (const target of repeated(exits.map((exit) => exit.target)))
      tell('duplicate_exit', id, 'exits', target);
    if (!reached.has(id)) tell('unreachable_node', id);

    if (kind === 'end') {
      if (exits.length) tell('end_has_exits', id, 'exits');
      continue;
    }
    if (kind === 'action') {
      if (!action || !success_speech.trim() || exits.length !== 1)
        tell('action_needs_handler_receipt_speech_and_one_exit', id);
      if (action && !granted.includes(action)) tell('action_not_granted', id, 'action');
      if (unconfirmed.has(id)) tell('action_requires_confirmation_node', id);
      const confirmed = nodes
        .filter((one) => one.kind === 'confirm' && leadsTo(steps, one, id))
        .every((one) => required.every((key) => one.required.includes(key)));
      if (!confirmed) tell('confirmation_must_cover_action_fields', id, 'required');
    } else if (!exits.length) tell('missing_exit', id, 'exits');
    // reports a dead end only at the step that causes it
    if (!leadsOut(step)) tell('every_node_needs_path_to_end', id);
  }
  return { valid: !issues.length, issues };
}

const plain = (text: string) => text.trim().toLowerCase();

const repeated = (names: string[]) => new Set(names.filter((name, at) => name && names.indexOf(name) !== at));

/** The steps `from` and all that follow them. What follows a step is left out if `wall` is true for that step. */
function reach(steps: Map<string, Step>, from: string[], wall: (step: Step) => boolean = () => false) {
  const found = new Set(from.filter((id) => steps.has(id)));
  // `found` grows during the loop
  for (const id of found) {
    const step = steps.get(id)!;
    if (!wall(step)) for (const { target } of step.exits) if (steps.has(target)) found.add(target);
  }
  return found;
}

/** Whether a step leads to another without a further confirmation between them. */
const leadsTo = (steps: Map<string, Step>, { exits }: Step, id: string) =>
  reach(
    steps,
    exits.map(({ target }) => target),
    ({ kind }) => kind === 'confirm',
  ).has(id);
