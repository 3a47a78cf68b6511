// Checks an avatar's configuration before it is saved or published. A refusal contains a code, but no text.
import { asText, Refusal } from '../server/routes.ts';

export type Config = Record<string, unknown>;

/** Reports all wrong fields at once, as a validator does. */
export function checkForm(config: Config) {
  const wrong = [
    !asText(config.name).trim() && 'name',
    !(Number(config.max_call_duration) >= 60 && Number(config.max_call_duration) <= 3600) &&
      'max_call_duration',
    !(Number(config.daily_call_limit_per_user) >= 1 && Number(config.daily_call_limit_per_user) <= 100) &&
      'daily_call_limit_per_user',
  ].filter((name) => !!name);
  if (wrong.length)
    throw new Refusal(
      422,
      wrong.map((name) => ({ loc: ['body', 'config', name], msg: 'Input should be valid' })),
    );
}

const isOn = (interaction: Config) =>
  ['canvas_enabled', 'capture_enabled', 'handoff_enabled', 'post_call_summary'].some(
    (key) => interaction[key],
  );

/** The code of the first problem that prevents publishing. */
export function publishIssue(config: Config): string | undefined {
  const interaction = Object(config.interaction) as Config;
  if (!asText(config.instructions).trim()) return 'instructions_required';
  if (config.engine === 'rivedo') {
    if (config.language !== 'en') return 'rivedo_english_only';
    if (isOn(interaction)) return 'rivedo_interactions_unsupported';
    const length = asText(config.instructions).length + asText(config.knowledge).length;
    return length > 8000 ? 'rivedo_prompt_too_long' : undefined;
  }
  if (interaction.agent_id === 'agent-gone') return 'interaction_agent_unavailable';
  if (config.source === 'existing') return config.face_id ? undefined : 'face_required';
  if (!config.media_url) return 'media_required';
  if (!config.rights_confirmed) return 'consent_required';
  if (config.source === 'image' && !config.voice_name && !config.voice_id) return 'voice_required';
  return undefined;
}
