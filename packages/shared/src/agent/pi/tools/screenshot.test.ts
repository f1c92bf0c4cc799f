/*
 * Saves small fake pictures into a temporary folder and reads the path back from the preview block
 * in the result's text.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { withSavedScreenshot } from './screenshot.ts';

it('saves every screenshot under a name of its own, and says when it cannot', () => {
  const folder = mkdtempSync(join(tmpdir(), 'screenshot-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const shot = (text: string) => ({
    content: 'Taken',
    isError: false,
    image: { data: btoa(text), mimeType: 'image/png' },
  });
  withSavedScreenshot(shot('first'), folder);
  const { content } = withSavedScreenshot(shot('second'), folder);
  const { src } = JSON.parse(/```image-preview\n([^`]+)```$/.exec(content)![1]!);
  // The first picture took the plain name, so the second gets "-1", and its bytes are the decoded
  // ones.
  expect([src, readFileSync(src, 'utf8')]).toEqual([join(folder, 'downloads', 'browser-screenshot-1.png'), 'second']);
  // A file stands in the folder's place here, so saving fails; five bytes round to 0KB.
  expect(withSavedScreenshot(shot('third'), src).content).toContain('(0KB image/png) but failed to save');
});
