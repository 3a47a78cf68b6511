/** A module that exports one function, built by itself: the text of an expression that gives this function. */
declare module '*?raw' {
  const expression: string;
  export default expression;
}
