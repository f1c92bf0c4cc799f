/*
 * Checks that a blob from a tool is saved under an extension that fits its bytes and declared
 * type.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { resultText } from './result-text.ts';

const WORKBOOK = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet';

// The same PK bytes become .xlsx under the workbook's type and .zip without one, while GIF bytes
// outweigh a declared image/png.
test.each([
  ['a workbook', WORKBOOK, 'PK\x03\x04 and more', '.xlsx'],
  ['an archive', undefined, 'PK\x03\x04 and more', '.zip'],
  ['a drawing', 'image/svg+xml', '<svg></svg>', '.svg'],
  ['a picture under a wrong type', 'image/png', 'GIF89a and more', '.gif'],
  ['anything else', undefined, 'whatever', '.bin'],
])('%s that a tool hands over keeps its kind', (_what, mimeType, text, extension) => {
  const sessionPath = mkdtempSync(join(tmpdir(), 'result-'));
  onTestFinished(() => rmSync(sessionPath, { recursive: true }));
  const resource = { uri: 'files://report', mimeType, blob: Buffer.from(text).toString('base64') };
  const said = resultText({ content: [{ type: 'resource', resource }] }, 'mcp__files__read', sessionPath);
  // The saved path is followed by its size in brackets, so this matches only an extension at the
  // path's end.
  expect(said).toContain(`${extension} (`);
});
