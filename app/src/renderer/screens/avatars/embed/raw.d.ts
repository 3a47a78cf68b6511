/** `import text from './file.ts?raw'` gives the one function that the file exports, as JavaScript text. */
declare module '*?raw' {
  const expression: string;
  export default expression;
}
