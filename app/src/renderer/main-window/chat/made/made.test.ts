import { expect, test } from 'vitest';
import type { Artifact } from '../../../../shared/records/media.ts';
import { knowPlatformOrigin } from '../../../shared/chat-markdown/media-address.ts';
import { distinctArtifacts } from './distinct-artifacts.ts';
import { recordedMedia } from './recorded-media.ts';

test('a thing is one card: by its address, and a picture also by its title', () => {
  const rows = [
    ['image', 'Logo', '/a.png', 'stays'],
    ['image', 'Logo', '/b.png', 'goes'],
    ['file', 'Copy', '/a.png', 'goes'],
    ['file', 'Logo', '/c.pdf', 'stays'],
    ['file', 'Logo', '/d.pdf', 'stays'],
    ['image', '', '', 'stays'],
    ['image', '', '', 'stays'],
  ] as const;
  const list = rows.map(([kind, title, url, tool]): Artifact => ({
    kind,
    title,
    url,
    tool,
    ts: '',
    run_id: '',
    origin: 'platform',
  }));
  expect(distinctArtifacts(list)).toEqual(list.filter(({ tool }) => tool === 'stays'));
});

test('of what a run recorded only the platform’s media are shown, each once', () => {
  knowPlatformOrigin('https://platform.example');
  const metadata = {
    media: [{ url: 'HTTPS://WWW.Platform.example/API/Uploads/Tour.MP4?v=2', name: 'Tour' }, null, { url: 7 }],
    images: [
      '/api/uploads/in-the-words.png',
      '/api/uploads/Tour.MP4',
      '/api/uploads/%2e%2e/auth/me.png',
      '/api/uploads/menu.pdf',
      'https://elsewhere.example/api/uploads/a.png',
    ],
    image: '/api/agent-media/last.webp',
  };
  expect(recordedMedia(metadata, ['/api/uploads/in-the-words.png'])).toEqual([
    { kind: 'video', path: '/api/uploads/Tour.MP4', name: 'Tour' },
    { kind: 'image', path: '/api/agent-media/last.webp', name: '' },
  ]);
});
