/*
 * Tables of input and expected output pin down the text conversions in both directions: Markdown
 * from the agent into Slack's markup, and Slack's markup back into what a person typed. One case
 * measures how a long command is cut into sections, and the last table checks the reason given for
 * each kind of unusable credentials.
 */
import { expect, it } from 'vitest';
import { parseSlackCredentials } from './credentials.ts';
import { buildButtonBlocks, toSlackMrkdwn, unescapeMarkup, withoutPreviews } from './format.ts';

// Code and addresses must come through with their marks untouched. In the last row the NUL
// characters go first; otherwise "7" between them would be read as the placeholder of an eighth
// kept span.
it.each([
  ['**a** __b__ ~~c~~ *d* ***e***', '*a* *b* ~c~ *d* *e*'],
  ['`**a**` and\n```\n# b\n```', '`**a**` and\n```\n# b\n```'],
  ['# Title \n    # no\n#no', '*Title*\n    # no\n#no'],
  ['## 1. **Title**', '*1. Title*'],
  ['# From *.js to *.ts', '*From *.js to *.ts*'],
  ['- a\n  * b', '• a\n  • b'],
  ['**https://x.test/__a__/b** [__c__](https://x.test/__c__)', '*https://x.test/__a__/b* <https://x.test/__c__|*c*>'],
  ['**见 https://x.test/a**。见 **b**', '*见 https://x.test/a*。见 *b*'],
  ['[a](https://x.test/b) [c](./d)', '<https://x.test/b|a> [c](./d)'],
  ['```\ncurl <https://x.test;rm|ls>\n```', '```\ncurl &lt;https://x.test;rm|ls&gt;\n```'],
  ['<!channel>', '&lt;!channel>'],
  ['a List<String> for <@U1> <https://x.test>', 'a List&lt;String> for <@U1> <https://x.test>'],
  ['a \u00007\u0000 `b`', 'a 7 `b`'],
])('converts %j', (markdown, mrkdwn) => {
  expect(toSlackMrkdwn(markdown)).toBe(mrkdwn);
});

it.each([
  ['See https://x.test/a?b=1.', 'See <https://x.test/a?b=1|x.test/a?b=1>.'],
  ['_https://x.test/__a__ https://x.test_', '_<https://x.test/__a__|x.test/__a__> <https://x.test|x.test>_'],
  ['<https://x.test/a|Here> <https://x.test/b>', 'Here (<https://x.test/a|x.test/a>) <https://x.test/b|x.test/b>'],
  ['`https://x.test` <https://x.test|x.test>', '`https://x.test` <https://x.test|x.test>'],
])('names the links of %j by their address', (mrkdwn, named) => {
  expect(withoutPreviews(mrkdwn)).toBe(named);
});

// In the last row "&amp;lt;" has to end as "&lt;", so "&amp;" is decoded after the other two.
it.each([
  ['edit <http://main.py|main.py>', 'edit main.py'],
  ['`curl <https://x.test/a?b=1&amp;c>`', '`curl https://x.test/a?b=1&c`'],
  ['<mailto:a@x.test|a@x.test>, <https://x.test|here>', 'a@x.test, [here](https://x.test)'],
  ['&lt;https://x.test&gt; &amp;lt; <@U1>', '<https://x.test> &lt; <@U1>'],
])('reads %j as it was typed', (text, typed) => {
  expect(unescapeMarkup(text)).toBe(typed);
});

it('keeps every section of a long command in a fence, and in sight', () => {
  const blocks = buildButtonBlocks(`\`\`\`\n${'echo hello\n'.repeat(700)}\`\`\``, []);
  // A fence takes 4 characters at each end, which leaves 2992 of the 3000 in a section. The 7700
  // characters of output therefore need three.
  const fenced = { expand: true, text: { text: expect.stringMatching(/^```\n[^`]{1,2992}\n```$/) } };
  expect(blocks).toMatchObject([fenced, fenced, fenced]);
});

it.each([
  ['', 'are missing'],
  ['{', 'not valid JSON'],
  ['null', 'must be a JSON object'],
  ['{"botToken":"xapp-1"}', '`botToken` must start with "xoxb-"'],
  ['{"botToken":"xoxb-1"}', '`appToken` must start with "xapp-"'],
])('refuses the stored credentials %j', (stored, reason) => {
  expect(() => parseSlackCredentials(stored)).toThrow(reason);
});
