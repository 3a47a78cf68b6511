// Ready-made journeys that answer people who write to the business on Instagram or Facebook.
import type { Speech } from '../runtime/index.ts';
import type { Translate } from './words.ts';
import { defaultNodeData, type Data, type JourneyCondition, type JourneyGraph } from './model/graph.ts';

export interface Starter {
  id: string;
  name: string;
  about: string;
  graph: Pick<JourneyGraph, 'nodes' | 'edges'>;
}

export function socialStarters(say: Speech['say'], tx: Translate): Starter[] {
  const step = (id: string, type: string, x: number, y: number, data: Data = {}) => ({
    ...{ id, type, label: tx(`workflow.node.${type}`), position: { x, y } },
    data: { ...defaultNodeData(type), ...data },
  });
  const edge = (source: string, target: string, condition: JourneyCondition = {}) => ({
    ...{ id: `e_${source}_${target}`, source, target, label: '', condition },
  });
  const on = (value: string): JourneyCondition => ({ type: 'event', value });
  const link = step('answer', 'social_message', 120, 220, {
    body: say('Hi {{first_name}}! Here’s the link you asked for.'),
    buttons: [{ type: 'url', title: say('Open'), url: '' }],
  });
  return [
    {
      id: 'link',
      name: say('Answer with a link'),
      about: say('Sends your link to whoever writes.'),
      graph: { nodes: [link, step('end', 'end', 500, 220)], edges: [edge('answer', 'end')] },
    },
    {
      id: 'follow',
      name: say('Ask for a follow first'),
      about: say('The link comes once they follow you.'),
      graph: {
        nodes: [
          step('follow', 'social_follow', 120, 220),
          step('ask', 'social_message', 500, 400, {
            body: say('Follow us first, then tap the button to get your link.'),
            buttons: [{ type: 'reply', title: say('I follow you') }],
          }),
          step('wait', 'wait_reply', 880, 400),
          step('again', 'social_follow', 1240, 400),
          { ...link, position: { x: 1600, y: 100 } },
          step('end', 'end', 1980, 220),
        ],
        edges: [
          edge('follow', 'answer', on('following')),
          edge('follow', 'ask', { type: 'default' }),
          edge('ask', 'wait'),
          edge('wait', 'again'),
          edge('again', 'answer', on('following')),
          edge('again', 'end', { type: 'default' }),
          edge('answer', 'end'),
        ],
      },
    },
    {
      id: 'email',
      name: say('Collect an email address'),
      about: say('Asks for it and saves it on the contact.'),
      graph: {
        nodes: [
          step('ask', 'social_message', 120, 220, {
            body: say('What’s your email address? We’ll send it there.'),
          }),
          step('wait', 'wait_reply', 500, 220),
          step('detail', 'contact_detail', 880, 220),
          step('thanks', 'social_message', 1240, 100, { body: say('Thank you! It’s on its way.') }),
          step('again', 'social_message', 1240, 400, {
            body: say('That doesn’t look like an email address. Try again?'),
          }),
          step('end', 'end', 1600, 100),
        ],
        edges: [
          edge('ask', 'wait'),
          edge('wait', 'detail'),
          edge('detail', 'thanks', on('valid')),
          edge('detail', 'again', on('invalid')),
          edge('thanks', 'end'),
          edge('again', 'wait'),
        ],
      },
    },
  ];
}
