// The look and the texts of a visitor's call: the owner's settings, and default texts in the avatar's language. The
// field names are those that the player expects, the avatar provider's element that shows a call on a website.
import { asRecord, asText } from '../../host/index.ts';
import { avatarLocale } from '../languages.ts';
import type { Config } from '../records.ts';

export function widgetWords(language: string) {
  const { words } = avatarLocale(language);
  return {
    preview: { title: words.permission, description: words.intro, btn_title: words.join },
    haircheck: {
      permission_request_title: words.permission,
      permission_request_description: words.permissionHelp,
      permission_granted_title: words.permissionReady,
      permission_granted_description: words.permissionReadyHelp,
      permission_denied_title: words.permissionDenied,
      permission_denied_description: words.permissionDeniedHelp,
      join_button: words.join,
      cancel_btn: words.cancel,
    },
    after_call: { title: words.afterTitle, description: words.ended },
  };
}

type WidgetWords = ReturnType<typeof widgetWords>;

/** The player's settings. Texts that the owner left empty come from `words`, in the avatar's language. */
export function customization(words: WidgetWords, experience?: Config): Config {
  if (!experience) return words;
  const told = (key: string) => asText(experience[key]);
  const isOn = (key: string) => experience[key] !== false;
  const over = <Own extends object>(own: Own, values: Partial<Record<keyof Own, string>>) => ({
    ...own,
    ...Object.fromEntries(Object.entries(values).filter(([, value]) => value)),
  });
  return {
    ...words,
    style: { mode: told('theme') || 'system', style: told('style') || 'basic', icon_library: 'lucide' },
    show_haircheck: isOn('show_device_check'),
    conversation: { enable_chat: isOn('enable_chat'), enable_closed_captions: isOn('enable_captions') },
    preview: over(words.preview, {
      description: told('visual_disclosure'),
      btn_title: told('start_label'),
    }),
    haircheck: over(words.haircheck, {
      permission_request_title: told('preparation_title'),
      permission_granted_title: told('preparation_title'),
      permission_request_description: told('preparation_description'),
      permission_granted_description: told('preparation_description'),
      join_button: told('start_label'),
    }),
    after_call: over(words.after_call, { title: told('end_title'), description: told('end_description') }),
  };
}

/** The texts in the middle of the player before a call: its button, and the notice below it. */
export function startWords(language: string, settings: unknown) {
  const { words } = avatarLocale(language);
  const { start_label, visual_disclosure } = asRecord(settings);
  return {
    join: asText(start_label) || words.join,
    disclosure: asText(visual_disclosure) || words.disclosure,
  };
}

/** Whether the start button is centered, which is the default. */
export const isCentered = (settings: unknown) => (asRecord(settings).start_position || 'center') === 'center';
