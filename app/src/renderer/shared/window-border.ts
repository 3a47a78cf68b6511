/** How much higher a small window is than its page. Measured by the widths, since the height may be changing. */
export const windowBorder = () => Math.max(0, outerWidth - innerWidth);
