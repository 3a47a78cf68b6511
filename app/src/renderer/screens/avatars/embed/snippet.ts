// The two texts that an owner pastes elsewhere: a snippet for any website, and a tag for an app built on the platform.
import { asNumber, asText } from '../../host/index.ts';
import { avatarLocale } from '../languages.ts';
import type { Avatar, Config } from '../records.ts';
import { customization, widgetWords } from './widget-words.ts';
import startRoutine from './start-overlay.ts?raw';

interface Embedded {
  deploymentId: string;
  language?: string;
  experience?: Config;
  poster?: string;
}

export const isDeploymentId = (id: string) => /^[\w-]{1,100}$/.test(id);

/** What a website needs to show the published avatar; undefined if the avatar can't be embedded. */
export function embeddedAvatar({ sharing, runtime }: Avatar): Embedded | undefined {
  const isShared = sharing.status === 'ready' || sharing.status === 'origin_restricted';
  if (!isShared || !isDeploymentId(sharing.embedId)) return undefined;
  const { embedId, language, experience } = sharing;
  return { deploymentId: embedId, language, experience, poster: runtime.poster };
}

/** JSON for use inside a script tag: no text in it can close the tag. */
const scriptJson = (value: unknown) =>
  JSON.stringify(value).replace(
    /[<>\u2028\u2029]/g,
    (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );

const inAttribute = (text: string) =>
  text.replace(
    /[&<>"']/g,
    (letter) => ({ '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' })[letter] ?? '&#39;',
  );

const shapes: Record<string, number> = { '9:16': 9 / 16, '4:3': 4 / 3 };

export function playerSize(experience: Config = {}) {
  const height = Math.min(1000, Math.max(320, asNumber(experience.height) || 560));
  return { height, width: Math.round(height * (shapes[asText(experience.aspect_ratio)] ?? 16 / 9)) };
}

/** The snippet for any website. `script` is the address of the player's own script. Empty if the id isn't valid. */
export function embedCode(
  { deploymentId, language = 'en', experience, poster = '' }: Embedded,
  script: string,
): string {
  if (!isDeploymentId(deploymentId)) return '';
  const { dir, words } = avatarLocale(language);
  const { width, height } = playerSize(experience);
  const settings = { customization: customization(widgetWords(language), experience) };
  const given = [experience ?? {}, { join: words.join, disclosure: words.disclosure }, poster].map(
    scriptJson,
  );
  const box = `position:relative;width:100%;max-width:${width}px;height:min(${height}px,78svh);min-height:320px;margin:auto;border-radius:20px;overflow:hidden`;
  const run = [
    `var player=document.currentScript.previousElementSibling.querySelector('tavus-embed');`,
    `(${startRoutine})(player,${given.join(',')});`,
    `if(document.querySelector('script[data-qve-tavus-embed]'))return;`,
    `var script=document.createElement('script');script.async=true;script.src=${scriptJson(script)};`,
    `script.setAttribute('data-qve-tavus-embed','true');document.head.appendChild(script);`,
  ];
  return [
    `<div dir="${dir}" style="${box}">`,
    `  <tavus-embed deployment-id="${deploymentId}" override-config="${inAttribute(JSON.stringify(settings))}" style="display:block;width:100%;height:100%"></tavus-embed>`,
    `</div>`,
    `<script>(function(){${run.join('')}})();</script>`,
  ].join('\n');
}

/** The avatar's code for apps made with the platform's app builder, which have the component `TalkingAvatar`. */
export function componentCode({ deploymentId, language = 'en', experience, poster = '' }: Embedded): string {
  if (!isDeploymentId(deploymentId)) return '';
  const json = (value: unknown) => JSON.stringify(value).replaceAll('<', '\\u003c');
  const attributes = [
    `deploymentId="${deploymentId}"`,
    `language=${JSON.stringify(language)}`,
    experience && `experience={${json(experience)}}`,
    /^https:\/\//i.test(poster) && `poster={${json(poster)}}`,
  ].filter(Boolean);
  return `import TalkingAvatar from '@/components/TalkingAvatar';\n\n<TalkingAvatar ${attributes.join(' ')} />`;
}
