import type { WaitingQuestion } from '../../../../shared/records/waiting.ts';
import type { Choice } from '../../chat/cards/index.ts';

/** The answers to choose from, recommended ones first; none if there is only a single answer. */
export function answersOf({ choices, options }: WaitingQuestion): Choice[] {
  const labels = (Array.isArray(choices) ? choices : []).filter(
    (label): label is string => typeof label === 'string' && label.trim() !== '',
  );
  if (labels.length < 2) return [];
  const answers = labels.map((label) => {
    const option = Array.isArray(options) ? options.find((one) => one?.label === label) : undefined;
    return {
      label,
      value: label,
      description: option?.description ?? '',
      recommended: option?.recommended === true,
    };
  });
  return answers.sort((one, other) => Number(other.recommended) - Number(one.recommended));
}
