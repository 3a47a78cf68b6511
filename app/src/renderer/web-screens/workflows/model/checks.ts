// Finds problems in a journey without the platform, and reads those that the platform has found.
import { asList, asRecord, asText } from '../../../screens/host/index.ts';
import { missingPartOf, missingPartText } from '../../messages/missing-parts.ts';
import { valuesOf, type MessageTemplate } from '../../messages/templates.ts';
import type { Translate } from '../words.ts';
import type { Speech } from '../../runtime/index.ts';
import {
  hasSocialNodes,
  isTimeout,
  nodeDisplayLabel,
  normalizeNodeType,
  type JourneyEdge,
  type JourneyGraph,
  type JourneyNode,
} from './graph.ts';
import { messagePreviewOf } from './message-preview.ts';
import { socialMessageProblems } from './social.ts';

export interface JourneyIssue {
  severity: 'error' | 'warning';
  message: string;
  nodeId?: string;
  edgeId?: string;
  /** Only problems that the platform has found have an id. */
  id?: string;
}

export function validateJourney(
  graph: JourneyGraph,
  tx: Translate,
  say: Speech['say'],
  templates: MessageTemplate[] = [],
): JourneyIssue[] {
  const { nodes, edges } = graph;
  if (!nodes.length) return [{ severity: 'error', message: tx('workflow.validation.emptyGraph') }];
  const issues: JourneyIssue[] = [];
  const add = (severity: JourneyIssue['severity'], message: string, where: Partial<JourneyIssue> = {}) =>
    void issues.push({ severity, message, ...where });
  const label = (node: JourneyNode) => nodeDisplayLabel(node, tx) || node.id;

  const [incoming, outgoing] = [new Map<string, number>(), new Map<string, number>()];
  for (const { id } of nodes) {
    if (!id) add('error', tx('workflow.validation.nodeMissingId'));
    else if (incoming.has(id)) add('error', tx('workflow.validation.duplicateNode', { id }), { nodeId: id });
    if (id) [incoming, outgoing].forEach((counts) => counts.set(id, 0));
  }
  for (const node of nodes) {
    const problem = messageProblem(node, label(node), { tx, say, templates });
    if (problem) add('error', problem, { nodeId: node.id });
  }
  for (const { id, source, target } of edges) {
    if (!incoming.has(source) || !incoming.has(target)) {
      add('error', tx('workflow.validation.edgeBroken', { id: id ?? '' }), id ? { edgeId: id } : {});
      continue;
    }
    incoming.set(target, incoming.get(target)! + 1);
    outgoing.set(source, outgoing.get(source)! + 1);
  }

  const entry = hasSocialNodes(graph)
    ? nodes.find(({ id }) => incoming.get(id) === 0)
    : (nodes.find(({ type }) => normalizeNodeType(type) === 'whatsapp_template') ?? nodes[0]);
  for (const node of nodes) {
    const type = normalizeNodeType(node.type);
    const here = { nodeId: node.id };
    const warn = (key: 'orphanNode' | 'deadEnd' | 'noDefaultBranch') =>
      add('warning', tx(`workflow.validation.${key}`, { label: label(node) }), here);
    if (node !== entry && !incoming.get(node.id)) warn('orphanNode');
    if (type !== 'end' && !outgoing.get(node.id)) warn('deadEnd');
    for (const problem of socialMessageProblems(node, label(node), say)) add('error', problem, here);
    const branches = edges.filter(({ source }) => source === node.id);
    if (
      type === 'condition' &&
      branches.length &&
      !branches.some(({ condition }) => condition?.type === 'default')
    )
      warn('noDefaultBranch');
    for (const { id, target } of neverTaken(node, branches)) {
      const next = nodes.find((one) => one.id === target);
      if (!next) continue; // this function has already reported the broken connection
      const facts = { label: label(node), next: label(next) };
      add('warning', tx('workflow.validation.neverTaken', facts), id ? { edgeId: id } : here);
    }
  }
  return issues;
}

interface Words {
  tx: Translate;
  say: Speech['say'];
  templates: MessageTemplate[];
}

/** The problem that keeps a step's message from being sent, if any. The same rules hold for campaigns. */
function messageProblem({ type, data }: JourneyNode, label: string, { tx, say, templates }: Words) {
  const kind = normalizeNodeType(type);
  const text = (key: string) => asText(data[key]);
  const isEmpty = () => tx('workflow.validation.emptyMessage', { label });
  if (kind === 'whatsapp_message')
    return ['body', 'text', 'media_url', 'image_url', 'header_media_url'].some(text) ? undefined : isEmpty();
  if (kind === 'sms') return missingPartOf(data, kind) && isEmpty();
  if (kind === 'email') {
    const lack = missingPartOf({ ...data, body_html: text('body_html') || text('body') }, kind);
    return lack === 'content' ? isEmpty() : lack && `${label}: ${missingPartText(lack, { say })}`;
  }
  if (kind !== 'whatsapp_template') return undefined;
  if (!text('template_name')) return tx('workflow.validation.templateMissing', { label });
  const { template } = messagePreviewOf({ type, data }, templates)!;
  const isFilled = valuesOf(data, template).every((value) => value.trim());
  return isFilled ? undefined : `${label}: ${missingPartText('values', { say })}`;
}

/**
 * Connections that are never taken: all that leave an end step; those without a share of the contacts, if others have
 * one; those without a condition, except the first; and a timeout, if the wait has no limit.
 */
function neverTaken({ type, data }: JourneyNode, ways: JourneyEdge[]): JourneyEdge[] {
  const kind = normalizeNodeType(type);
  if (kind === 'end') return ways;
  const hasShare = ({ condition }: JourneyEdge) => Number(condition?.weight) > 0;
  if (ways.some(hasShare)) return ways.filter((way) => !hasShare(way));
  const isEndless = ['wait_reply', 'wait_event'].includes(kind) && !Number(data.timeout_minutes);
  return [
    ...ways.filter(({ condition }) => !condition?.type || condition.type === 'default').slice(1),
    ...ways.filter((way) => isEndless && isTimeout(way)),
  ];
}

export const hasErrors = (issues: JourneyIssue[]) => issues.some(({ severity }) => severity === 'error');

/**
 * All problems. If the app finds errors in a journey on Instagram or Facebook, the platform's problems are left out,
 * since they only repeat these errors.
 */
export const allIssues = (graph: JourneyGraph, ours: JourneyIssue[], answer: unknown, lang: string) =>
  hasSocialNodes(graph) && hasErrors(ours) ? ours : [...ours, ...platformIssues(answer, lang)];

/** Reads the problems that the platform has found. Some are written in two languages, with " / " between them. */
export function platformIssues(answer: unknown, lang: string): JourneyIssue[] {
  const hasHebrew = (text: string) => /[א-ת]/.test(text);
  const ofLanguage = (text: string) => {
    const halves = text.split(' / ');
    return halves.find((half) => hasHebrew(half) === (lang === 'he')) ?? halves[0]!;
  };
  return (['errors', 'warnings'] as const).flatMap((list) =>
    asList(asRecord(answer)[list]).map((text, at) => ({
      id: `program-${list}-${at}`,
      severity: list === 'errors' ? ('error' as const) : ('warning' as const),
      message: ofLanguage(asText(text)),
    })),
  );
}
