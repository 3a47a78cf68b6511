/** Drawings are built in as text. */
declare module '*.svg' {
  const markup: string;
  export default markup;
}
