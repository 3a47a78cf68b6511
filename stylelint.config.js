export default {
  plugins: ['stylelint-plugin-logical-css'],
  rules: {
    'logical-css/require-logical-properties': true,
    'logical-css/require-logical-keywords': true,
    'color-no-hex': true,
    'color-named': 'never',
    // With `h2 + *` or `* ~ *` on a page, each element that is added anywhere has the whole page styled again.
    'selector-disallowed-list': [
      ['/(^|(?<!\\.[\\w-]+) )[+~] \\*/'],
      { message: 'Write :not(:first-child) or a class' },
    ],
  },
};
