/** SVG files are imported as text. */
declare module '*.svg' {
  const markup: string;
  export default markup;
}
