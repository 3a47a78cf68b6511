// What agents do in the demo, by their kind of work.
import type { Agent } from '../live-model/records.ts';

import type { CanvasWord } from '../words/words.ts';

export interface DemoWork {
  tool: DemoTool;
  goal: CanvasWord;
  tick: CanvasWord;
  /** The text for what the agent has found out, in which "{name}" stands for the agent's name. */
  finding: CanvasWord;
}

const KIND_RE = {
  finance: /כספ|חיוב|גבי|חשבונ|finance|billing|invoice|account/i,
  growth: /צמיח|growth|analytic|signup|דוח|report/i,
  reliability: /אמינות|תקל|קריס|reliab|uptime|incident/i,
  support: /שירות|משוב|support|service|customer|לקוח/i,
  security: /אבטח|security/i,
  quality: /איכות|quality|\bqa\b/i,
  marketing: /שיווק|סושיאל|פרסום|marketing|social|ads/i,
  sales: /מכיר|ליד|sales|lead/i,
  ops: /תפעול|ops|operation/i,
};
type Kind = keyof typeof KIND_RE | 'generic';

export const KIND_ORDER: readonly Kind[] = [...(Object.keys(KIND_RE) as Kind[]), 'generic'];

export const kindOf = ({ name, role }: Agent): Kind =>
  (Object.keys(KIND_RE) as (keyof typeof KIND_RE)[]).find((kind) => KIND_RE[kind].test(`${name} ${role}`)) ??
  'generic';

type DemoToolWord = Extract<CanvasWord, `demo_tool_${string}`>;
type DemoTool = DemoToolWord extends `demo_tool_${infer Tool}` ? Tool : never;

const work = (kind: Kind | 'eph', tool: DemoTool): DemoWork => ({
  tool,
  goal: `demo_${kind}_goal`,
  tick: `demo_${kind}_tick`,
  finding: `demo_${kind}_find`,
});

export const DEMO_KINDS: Record<Kind, DemoWork> = {
  finance: work('finance', 'entity.query'),
  growth: work('growth', 'analytics.query'),
  reliability: work('reliability', 'logs.search'),
  support: work('support', 'inbox.search'),
  security: work('security', 'security.events'),
  quality: work('quality', 'quality.review'),
  marketing: work('marketing', 'ads.insights'),
  sales: work('sales', 'crm.search'),
  ops: work('ops', 'tasks.list'),
  generic: work('generic', 'memory.search'),
};

/** Work that goes to a sub-agent, not to one of the owner's agents. */
export const DEMO_EPH = { ...work('eph', 'web.search'), name: 'demo_eph_name' } as const;
