// The record of an app idea, and texts made from it.
import { asList, asRecord, asText, texts } from '../host/readers.ts';

/** The categories in the order of their buttons, each with its emoji. */
export const marks = {
  saas: '🚀',
  marketplace: '🏪',
  ai_tool: '🤖',
  productivity: '⚡',
  ecommerce: '🛒',
  health: '💚',
  education: '📚',
  finance: '💰',
  social: '👥',
  developer: '💻',
  marketing: '📢',
  hr: '👔',
  real_estate: '🏠',
  food: '🍕',
  travel: '✈️',
  gaming: '🎮',
  fitness: '💪',
  legal: '⚖️',
  crm: '📋',
  analytics: '📊',
};

export type Category = keyof typeof marks;
export const categories = Object.keys(marks) as Category[];

export type AppIdea = ReturnType<typeof readIdea>;

/** Reads an idea, which has a Hebrew and an English title. Every language but Hebrew shows the English title. */
export function readIdea(answer: unknown, language: string) {
  const idea = asRecord(answer);
  const [hebrew, english] = [asText(idea.title), asText(idea.title_en)];
  return {
    ...texts(idea, 'id', 'idea', 'problem', 'monetization', 'prompt'),
    title: language === 'he' ? hebrew || english : english || hebrew,
    category: categories.find((category) => category === idea.category) ?? 'saas',
    tags: asList(idea.tags).map(asText),
  };
}

const CONCEPT_ON_CARD = 160;

/** The beginning of the idea, for its card. Half a character at the cut is removed. */
export const shortConcept = ({ idea }: AppIdea) =>
  idea.length > CONCEPT_ON_CARD ? `${idea.slice(0, CONCEPT_ON_CARD).replace(/[\ud800-\udbff]$/, '')}…` : idea;

/** The parts of an idea that its sheet and its prompt contain, in this order. Each is also the key of its label. */
export const aspects = ['problem', 'idea', 'monetization'] as const;

export function composedPrompt(
  idea: AppIdea,
  word: (key: (typeof aspects)[number] | 'additional_notes') => string,
) {
  const notes = aspects.map((aspect) => `- ${word(aspect)}: ${idea[aspect]}`);
  return [idea.prompt, '', `${word('additional_notes')}:`, ...notes].join('\n');
}
