// A journey (a series of steps for customers, such as messages, waits and questions), and the progress of each contact
// in it.

export interface Step {
  id: string;
  type: string;
  label: string;
  position?: { x: number; y: number };
  data: Record<string, unknown>;
}

export interface Condition {
  type?: string;
  value?: string;
  values?: string[];
  text?: string;
  button_id?: string;
  field?: string;
  operator?: string;
  weight?: number;
  rules?: Condition[];
}

export interface Connection {
  id: string;
  source: string;
  target: string;
  label: string;
  condition: Condition;
}

export interface Graph {
  nodes: Step[];
  edges: Connection[];
}

export interface Journey {
  id: string;
  name: string;
  description: string;
  status: string;
  updated: number;
  graph: Graph;
  settings: Record<string, unknown>;
  counters: Counters;
}

interface Counters {
  nodes: Record<string, { entered: number; completed: number; dropoff: number }>;
  edges: Record<string, { passed: number }>;
}

export interface Run {
  id: string;
  journey: string;
  contact: string;
  /** Number of the scripted customer whose behaviour this contact has. */
  like: number;
  status: 'active' | 'paused' | 'completed' | 'stopped' | 'failed';
  node: string;
  /** When the run continues. */
  wakes: number;
  /** What happened at the last step: a reply or an event. */
  reply?: string;
  event?: string;
  steps: number;
  error: string;
  updated: number;
  created: number;
}

export const newJourney = (id: string, name: string, status: string, graph: Graph): Journey => ({
  ...{ id, name, status, graph, description: '', updated: Date.now(), settings: {} },
  counters: { nodes: {}, edges: {} },
});
