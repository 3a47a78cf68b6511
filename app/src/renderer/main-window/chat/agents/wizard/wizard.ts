// The platform turns a short job description into questions or a proposed agent, which fills the dialog's fields.
import './wizard.css';
import type { AgentProposal } from '../../../../../shared/records/agent.ts';
import { iconEl } from '../../../../look/icons.ts';
import { fill, h } from '../../../../shared/h.ts';
import { onEnter } from '../../../../shared/keys.ts';
import { localize } from '../../../../shared/localized-nodes.ts';
import { qv2OfOpenBusiness } from '../../../ground/businesses/index.ts';
import type { formDialog } from '../form-dialog.ts';
import { t } from './words.ts';

type Form = Pick<ReturnType<typeof formDialog>, 'say' | 'action'>;
type Proposed = NonNullable<Extract<AgentProposal, { mode: 'ready' }>['agent']>;

export function createWizard({ say, action }: Form, name: HTMLInputElement, role: HTMLTextAreaElement) {
  const own = qv2OfOpenBusiness();
  let asked: { question: string; field: HTMLInputElement }[] = [];
  let persona = '';

  const label = h('span');
  const suggest = fill(action('', '', exchange), iconEl('sparkle', 15), label);
  suggest.id = 'btn-wizard';
  const questions = h('div', { id: 'wizard-questions', hidden: true });
  const help = h('p.panel-hint', () => t('wizard_help'));
  const wizardLabel = () => localize(label, () => t('wizard_suggest'));
  wizardLabel();

  async function exchange() {
    if (!role.value.trim()) {
      say(() => t('wizard_need_text'));
      return role.focus();
    }
    const prompt = [name.value.trim(), role.value.trim()].filter(Boolean).join(': ');
    const answers = asked.map(({ question, field }) => ({ q: question, a: field.value }));
    const [described, focused] = [role.value, document.activeElement];
    localize(label, () => t('wizard_working'));
    const answer = await own.generateAgent(prompt, answers).finally(wizardLabel);
    if (answer.mode === 'questions' && answer.questions?.length)
      ask(answer.questions, document.activeElement === focused);
    if (answer.mode === 'ready' && answer.agent) propose(answer.agent, role.value === described);
  }

  /** Shows the questions. `takesFocus` is false if the focus has moved since the owner asked for suggestions. */
  function ask(texts: string[], takesFocus: boolean) {
    // without a placeholder, the caret of an empty `dir="auto"` field ignores the page's direction
    asked = texts.map((question) => ({
      question,
      field: h('input', { dir: 'auto', placeholder: ' ', autocomplete: 'off' }),
    }));
    fill(
      questions,
      h('p', () => t('wizard_questions_intro')),
      asked.map(({ question, field }) => h('label.field', h('span', { dir: 'auto' }, question), field)),
    ).hidden = false;
    for (const { field } of asked) field.onkeydown = onEnter(() => suggest.click());
    if (takesFocus) asked[0]?.field.focus();
  }

  /** Fills in the proposed agent. What the owner wrote about its job while the platform was answering stays. */
  function propose(agent: Proposed, fillsRole: boolean) {
    if (!name.value.trim()) name.value = agent.name ?? '';
    if (fillsRole) role.value = agent.role || agent.description || role.value;
    persona = agent.persona ?? '';
    role.dispatchEvent(new Event('input', { bubbles: true })); // tells the form to keep the new text
    if (questions.contains(document.activeElement)) name.focus();
    asked = [];
    fill(questions).hidden = true;
    say(() => t('wizard_done'), 'muted');
  }

  return {
    nodes: [h('.wizard-offer', suggest, help), questions],
    persona: { get: () => persona, set: (kept: string) => void (persona = kept) },
  };
}
