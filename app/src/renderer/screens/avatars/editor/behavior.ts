// The tab for the avatar's instructions, knowledge, greeting and language.
import { field } from '../../kits/making/index.ts';
import { t } from '../words.ts';
import { languageChoice, textBox } from './controls.ts';
import type { Editor } from './editor.ts';

export function behaviorTab({ config, change, isRivedo }: Editor) {
  const { instructions, knowledge, greeting, language } = config();
  const box = (name: string, value: unknown, rows: number, maxLength: number, placeholder?: string) =>
    textBox(name, value, (text) => change(name, text), { rows, maxLength, placeholder });
  return [
    field(
      t('a:avatarCopy.instructions'),
      box('instructions', instructions, 8, 16_000, t('a:avatarCopy.instructionsHint')),
    ),
    field(
      t('a:avatarCopy.knowledge'),
      box('knowledge', knowledge, 8, 24_000, t('a:avatarCopy.knowledgeHint')),
    ),
    field(t('a:avatarCopy.greeting'), box('greeting', greeting, 3, 600)),
    field(
      t('a:avatarCopy.language'),
      languageChoice(language, (code) => change('language', code), isRivedo()),
      isRivedo() ? t('a:rivedoCopy.englishOnly') : undefined,
    ),
  ];
}
