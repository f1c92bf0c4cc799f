/*
 * Follows a message from the engine to the user: `say` and `tell` turn it into English words plus
 * a `said` record of keys and values, and `translateEngineText` or `describeFailure` makes the
 * user's language out of both. The cases cover nested reasons, reasons without a key, names that
 * look like messages and malformed records.
 */
import { afterEach, expect, it } from 'vitest';
import { EngineError, quote, reasonOf, say, tell, tellFailure } from './say.ts';
import { describeFailure, translateEngineText } from './engine-text.ts';
import { i18n } from './instance.ts';
import { setupI18n } from './setup.ts';

// The instance is shared by the whole process, so a language left set would carry over into the
// next test.
afterEach(() => i18n.changeLanguage('en'));

it('says in English what a window says in its own language, with the reasons inside', async () => {
  const reason = reasonOf(new EngineError(say('engine.air.inBin')));
  const { title, details, said } = tell({
    title: say('engine.air.frameNotRun', { reason }),
    details: [quote<string>('Retry'), say('engine.action.retry')],
  });
  expect([title, ...details]).toEqual(['The frame could not run: Air: its canvas is in the bin.', 'Retry', 'Retry']);
  await setupI18n().changeLanguage('de');
  // As it comes out of a file, or from another server.
  const stored = JSON.parse(JSON.stringify(said));
  expect(translateEngineText(title, stored)).toBe(
    'Der Rahmen konnte nicht ausgeführt werden: Die Leinwand liegt im Papierkorb.',
  );
});

it('translates the reason that a lost connection gave, which comes without its key', async () => {
  await setupI18n().changeLanguage('de');
  // A plain Error has no `said`, so its words alone travel along. They get translated because the
  // value is called 'reason'.
  const reason = reasonOf(new Error('WebSocket error during connection setup'));
  const { message, said } = tell({ message: say('engine.turn.sendFailed', { reason }) });
  expect(translateEngineText(message, said)).toBe(
    'Die Nachricht wurde nicht gesendet. Der Server ist nicht erreichbar',
  );
});

it('leaves a name alone that reads like a text of ours', async () => {
  await setupI18n().changeLanguage('de');
  // The same kind of value under another name than 'reason' is not matched against stored texts,
  // so the flow keeps its name.
  const { message, said } = tell({ message: say('engine.flow.missing', { flow: 'Connection not found' }) });
  expect(translateEngineText(message, said)).toContain('Connection not found');
});

// The first two have no usable key and fall back to the stored texts; in the third the values
// count as empty. In the last, 'Odd' is not shorter than the text that holds it, which ends the
// recursion.
it.each([
  ['a key that this version does not know', { key: 'engine.of.tomorrow' }],
  ['a key of no kind', { key: 7 }],
  ['values of no kind', { key: 'engine.connection.gone', values: 'none' }],
  ['a text that holds itself', { key: 'engine.air.frameNotRun', values: { reason: 'Odd' } }],
])('draws a message that comes with %s', async (_name, source) => {
  await setupI18n().changeLanguage('de');
  expect(translateEngineText('Odd', { Odd: source } as never)).toMatch(/\S/);
});

it('tells the reason of a failed call by its key, whatever its words were', async () => {
  await setupI18n().changeLanguage('de');
  const error = Object.assign(new Error('Worded anew'), { said: { 'Worded anew': { key: 'engine.connection.gone' } } });
  expect(describeFailure(error)).toBe('Verbindung nicht gefunden');
  // `tellFailure` returns a plain record, so the reason is found by its `error` text in the `said`
  // beside it.
  expect(describeFailure(tellFailure(error))).toBe('Verbindung nicht gefunden');
});
