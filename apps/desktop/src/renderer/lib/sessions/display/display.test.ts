/*
 * Pins down what a chat list shows: titles with their previews, whether a chat has an answer, the
 * key for collapsed groups and the names of views. The functions run directly on small literals.
 * Only the answer test first sends a stored chat through `createSessionHeader`, so it also holds
 * the header and its reader to the same fields.
 */
import { createSessionHeader } from '@velto/shared/sessions/format/header';
import { getDefaultViews } from '@velto/shared/views/defaults';
import type { TFunction } from 'i18next';
import { expect, it } from 'vitest';
import { getSessionPreviewText, getSessionTitle } from '../session-title.ts';
import { buildCollapsedGroupsScopeSuffix } from './collapse-scope.ts';
import { hasMessagesMeta } from './session-state.ts';
import { getViewName } from './view-name.ts';

/**
 * 60 characters, 20 up to the last slash and 40 after it, so the title has to cut it at 50.
 */
const link = `https://example.org/${'x'.repeat(40)}`;

// Each row is a session, its title and its preview. The emoji takes two UTF-16 units, the 50th and
// 51st, so a plain cut at 50 would leave half of it.
it.each([
  [{ name: 'Https://A' }, 'https://A', ''],
  [{ preview: '<edit_request>a\nb</edit_request> Fix   <b>it</b>' }, 'Fix it', ''],
  [{ preview: `${'a'.repeat(49)}😀` }, `${'a'.repeat(49)}…`, ''],
  [{ preview: `${link} Read this` }, `${link.slice(0, 50)}…`, 'Read this'],
  [{ name: 'Fix login', preview: 'fix login - page crash' }, 'Fix login', 'page crash'],
  [{ name: 'Fix login', preview: 'Fix login:page' }, 'Fix login', ''],
  [
    { name: 'Bug', preview: '[colleague:ana] Use [skill:w:review] on [file:src/a.ts] and [folder:lib/ol' },
    'Bug',
    'ana Use review on a.ts and ol',
  ],
  [{ name: 'Bug', preview: 'It fails' }, 'Bug', 'It fails'],
])('titles %j', (session, title, preview) => {
  expect([getSessionTitle(session), getSessionPreviewText(session)]).toEqual([title, preview]);
});

it('cuts an endless name', () => expect(getSessionTitle({ name: 'a'.repeat(500_000) }).length).toBeLessThan(2000));

it.each([
  ['assistant', true],
  ['plan', true],
  ['user', false],
])('knows from the list whether a chat with a message of %s has an answer', (type, isAnswered) => {
  const stored = { workspaceRootPath: '/w', messages: [{ id: 'm', type, content: 'Text' }] };
  expect(hasMessagesMeta(createSessionHeader(stored as never))).toBe(isAnswered);
});

it('keeps an id from looking like another field of the scope', () => {
  // Unencoded, this id would put a second `group=` into the key.
  const currentFilter = { kind: 'label', labelId: 'a|group=b' } as const;
  expect(buildCollapsedGroupsScopeSuffix({ currentFilter, groupingMode: 'date' })).toBe(
    'ws=global|filter=label:a%7Cgroup%3Db|group=date',
  );
});

it('translates the names of the built-in views, but none that the user gave', () => {
  // This translator returns the key itself, so a result shows whether a name was translated and by
  // which key.
  const nameOf = (view: { id: string; name: string }) => getViewName(view, ((key: string) => key) as TFunction);
  expect(getDefaultViews().map(nameOf)).toEqual(['view.new', 'view.plan', 'mode.explore', 'view.processing']);
  expect(nameOf({ id: 'view-new', name: 'Fresh' })).toBe('Fresh');
});
