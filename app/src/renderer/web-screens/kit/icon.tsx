import { iconSvg } from '../../look/icons.ts';

/** One of the window's icons. `turns` mirrors it in right-to-left languages, for icons that point along the text. */
export const Icon = ({ name, size = 16, turns }: { name: string; size?: number; turns?: boolean }) => (
  <span
    className={turns ? 'icon mirrored' : 'icon'}
    dangerouslySetInnerHTML={{ __html: iconSvg(name, size) }}
  />
);
