/** How much higher a small window is than its page: as much as it is wider. Its height may be changing just now. */
export const windowBorder = () => Math.max(0, outerWidth - innerWidth);
