/*
 * Pins down how Markdown becomes Lark posts: first the inline parser alone, then whole messages
 * with code blocks, and lastly the cases that go out as plain text.
 */
import { expect, it } from 'vitest';
import { formatForLarkPost, toLarkText } from './format.ts';
import { parseInline } from './inline.ts';

/**
 * Leaves `style` out when none is given, matching the parser, which adds the field only to styled
 * runs.
 */
const run = (text: string, ...style: string[]) => ({ tag: 'text', text, ...(style.length > 0 && { style }) });

it.each([
  ['**a** b', [run('a', 'bold'), run(' b')]],
  ['*a* _b_', [run('a', 'italic'), run(' '), run('b', 'italic')]],
  ['*see my_file*', [run('see my_file', 'italic')]],
  ['~~a~~', [run('a', 'lineThrough')]],
  ['**a `b` c**', [run('a b c', 'bold')]],
  ['2 * 3, a ` and file_name_here', [run('2 * 3, a ` and file_name_here')]],
  ['\\*a\\*', [run('*a*')]],
  ['**Delete** C:\\old\\a?', [run('Delete', 'bold'), run(' C:\\old\\a?')]],
  ['[a](https://x.test) [b](./c)', [{ tag: 'a', text: 'a', href: 'https://x.test' }, run(' [b](./c)')]],
  ['_a_ https://x.test/_b_/c', [run('a', 'italic'), run(' https://x.test/_b_/c')]],
  [
    '_见 https://x.test_。~~http://y.test~~, b',
    [run('见 https://x.test', 'italic'), run('。'), run('http://y.test', 'lineThrough'), run(', b')],
  ],
  ['****', [run('')]],
])('reads %j', (paragraph, elements) => {
  expect(parseInline(paragraph)).toEqual(elements);
});

it('keeps a code block with empty lines in one row', () => {
  // The fenced text keeps its blank line and its asterisks, whereas the blank line before the
  // fence only ends a paragraph.
  const content = [[run('Run:')], [{ tag: 'code_block', language: 'sh', text: 'a\n\n**b**' }], [run('Done')]];
  expect(formatForLarkPost('Run:\n\n```sh\na\n\n**b**\n```\nDone')).toEqual({
    kind: 'post',
    post: { en_us: { content } },
  });
});

it('sends as text what has no markup, or is too large for a post', () => {
  expect(formatForLarkPost('a\r\n\r\nb ')).toEqual({ kind: 'text', text: 'a\n\nb ' });
  // 20,000 characters of three bytes each make 60,000 bytes, far above the limit of 28,000, so
  // even the bold run cannot make it a post.
  expect(formatForLarkPost(`**a** ${'字'.repeat(20_000)}`).kind).toBe('text');
});

it('lets no text call on everybody', () => {
  const { text } = toLarkText('<at user_id="all"></at> <AT\nuser_id="all"></AT> <atom>');
  // A word joiner now follows `<` in both tags, so the pattern finds only `<atom`, which was never
  // a tag.
  expect(text.match(/<at\w*/gi)).toEqual(['<atom']);
});
