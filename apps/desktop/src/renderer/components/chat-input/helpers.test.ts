/*
 * Pins down the chat input's helpers with small tables: what opens a caret menu, how labels are
 * found, which model picker is offered, how usage is shown and how pasted files are named.
 */
import { describe, expect, it } from 'vitest';
import { createLabelMenuItems, filterItems } from '../../lib/text/label-menu.ts';
import { namePastedFiles } from './attachments/file-attachments.ts';
import { findTrigger } from './menus/triggers.ts';
import { derivePickerMode, formatTokenCount } from './models/model-picker-helpers.ts';
import { contextUsage } from './toolbar/ContextUsageBadge.tsx';

// The caret stands at the end of each text. A slash needs a space or the start before it, so
// "and/or" opens nothing, and 101 letters are one more than a mention may hold.
describe('the caret menus', () => {
  it.each([
    ['/', 'slash:'],
    ['run /plugin:code-review', 'slash:plugin:code-review'],
    ['and/or', undefined],
    ['use (@app availability.md', 'mention:app availability.md'],
    ['ann@example.org', undefined],
    [`@${'a'.repeat(101)}`, undefined],
    ['ship it #area/we', 'label:area/we'],
    ['see @Verbräuche', 'mention:Verbräuche'],
    ['#Büro', 'label:Büro'],
    ['#urgent now', undefined],
    ['a#b', undefined],
  ])('open on %j: %s', (text, expected) => {
    const trigger = findTrigger(text, text.length);
    expect(trigger ? `${trigger.kind}:${trigger.query}` : undefined).toBe(expected);
  });

  const children = [
    { id: 'web', name: 'Web' },
    { id: 'api', name: 'Api' },
  ];
  const labels = [
    { id: 'area', name: 'Area', children },
    { id: 'fix', name: 'hot_fix' },
    { id: 'affix', name: 'Affix' },
  ];
  // The order counts as well: "fix" puts "hot_fix" before "Affix", though the full list has them
  // the other way round. "are/we" reaches "Web" through its parent.
  it.each([
    ['/', ['affix', 'api', 'area', 'fix', 'web']],
    ['are/we', ['web']],
    ['area', ['area', 'api', 'web']],
    ['fix', ['fix', 'affix']],
  ])('find labels by %j', (filter, ids) => {
    expect(filterItems(createLabelMenuItems(labels), filter).map(({ id }) => id)).toEqual(ids);
  });
});

describe('the toolbar', () => {
  // Two connections give a switcher in an empty session, but a locked picker once it is no longer
  // empty.
  it.each([
    [{ connectionUnavailable: true, isEmptySession: true, connectionCount: 5 }, 'unavailable'],
    [{ connectionDefaultModel: 'm', isEmptySession: true, connectionCount: 2 }, 'switcher'],
    [{ connectionDefaultModel: 'm', connectionCount: 2 }, 'locked-single'],
    [{ connectionAlwaysSwitchable: true, connectionCount: 4 }, 'switcher'],
    [{ isEmptySession: true, connectionCount: 1 }, 'flat'],
  ])('offers models for %j as %s', (input, mode) => expect(derivePickerMode(input)).toBe(mode));

  it('warns of a filling context from 80 percent, and never says 100', () => {
    const usage = (inputTokens: number) => contextUsage({ inputTokens, contextWindow: 200_000 });
    // 124,000 is 62 percent of the window and yet shows as 80, so the share is measured against a
    // smaller limit. A full window is held at 99.
    expect([123_000, 124_000, 200_000].map(usage)).toEqual([null, 80, 99]);
    // The unit is settled before rounding, so 999,999 reads "1000k".
    expect([999, 9999, 999_999, 1_250_000].map(formatTokenCount)).toEqual(['999', '10.0k', '1000k', '1.3M']);
  });
});

it('numbers nameless pasted pictures after those that are attached', () => {
  const files = [
    new File([], 'image.png', { type: 'image/png' }),
    new File([], '', { type: 'image/jpeg' }),
    new File([], 'a.pdf'),
  ];
  // Counting goes on after the attached 3, across both image types. "image.png" counts as
  // nameless, and the extension comes from the type.
  expect(namePastedFiles(files, ['pasted-image-3.png'])).toEqual([
    'pasted-image-4.png',
    'pasted-image-5.jpeg',
    'a.pdf',
  ]);
});
