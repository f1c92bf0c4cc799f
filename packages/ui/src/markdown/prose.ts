const CODE = /(```[\s\S]*?(?:```|$)|`[^`\n]*`)/;

/** Changes a Markdown text before it is parsed, but none of the code in it. */
export const changeProse = (text: string, change: (prose: string) => string): string =>
  text
    .split(CODE)
    .map((part, index) => (index % 2 === 1 ? part : change(part)))
    .join('');
