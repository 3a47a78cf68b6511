import { expect, test } from 'vitest';
import type { ScreenName } from '../names.ts';
import { wayOf, type ScreenPaths, type Way } from './paths.ts';

const rows: [ScreenName, { paths?: ScreenPaths }][] = [
  [
    'outreach',
    { paths: { home: '/audiences/campaigns', routes: ['/audiences', '/audiences/:section', '/audience'] } },
  ],
  ['phone', { paths: { home: '/voice-agents', routes: ['/voice-agents'] } }],
  ['social', {}],
  ['voice', {}],
  ['voice_talk', {}],
];

test.each<[string, Way]>([
  ['/audiences/lists?sort=name#top', { screen: 'outreach', path: '/audiences/lists?sort=name#top' }],
  ['/audience/', { screen: 'outreach', path: '/audience/' }],
  ['/voice-agents?numbers=1', { screen: 'phone', path: '/voice-agents?numbers=1' }],
  ['/content/calendar', { screen: 'social' }],
  ['/voice', { screen: 'voice_talk' }],
  ['/voice-studio/1', { screen: 'voice' }],
  // two paths that "outreach" can't draw, one of no screen, one whose screen isn't in `rows`, and two of the start page
  ['/audiences/a/b', 'platform page'],
  ['/audience/x', 'platform page'],
  ['/voices', 'platform page'],
  ['/billing', 'platform page'],
  ['/', 'nowhere'],
  ['/dashboard/?x=1', 'nowhere'],
])('%s leads to %j', (path, way) => {
  expect(wayOf(path, rows)).toEqual(way);
});
