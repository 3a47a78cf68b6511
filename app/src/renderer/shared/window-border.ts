/**
 * How much higher a window such as the launcher is than the page in it, because of its frame. The frame is equally
 * thick on all sides, so it is measured by the width: the height may be changing just now.
 */
export const windowBorder = () => Math.max(0, outerWidth - innerWidth);
