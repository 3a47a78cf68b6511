/** Kinds of releases, each with its button's text. Those that fail at the start are signed like a good one. */
export const releaseKinds = {
  good: 'A good version',
  'other-key': 'Signed by another key',
  throws: 'Throws while loading',
  'no-window': 'Its window never comes',
  'newer-loader': 'For a newer loader',
  required: 'Required',
  'full-install': 'Needs the full installer',
};

export type ReleaseKind = keyof typeof releaseKinds;
