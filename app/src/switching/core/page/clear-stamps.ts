import { deepQ } from './shared/deep.ts';

export function swClearSubStamps(subAttr = 'data-qve2-swid-sub') {
  const stamped = deepQ(`[${subAttr || 'data-qve2-swid-sub'}]`);
  for (const element of stamped) element.removeAttribute(subAttr || 'data-qve2-swid-sub');
  return { cleared: stamped.length };
}
