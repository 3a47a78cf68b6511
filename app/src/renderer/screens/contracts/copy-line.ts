import { h } from '../kits/making/index.ts';
import { inOwnDirection } from '../../words/isolate.ts';
import { copiesOf, type Spec } from './records.ts';
import { t } from './words.ts';

/** Names those who get a copy of the signed contract besides the signers. Returns nothing if there are none. */
export function copyLine(spec: Spec) {
  const copies = copiesOf(spec);
  return (
    copies.length > 0 &&
    h(
      'p',
      h('span.muted', `${t('Copies after signing is complete')} `),
      h('b', copies.map(inOwnDirection).join(', ')),
    )
  );
}
