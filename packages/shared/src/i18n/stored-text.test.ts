/*
 * Checks that English texts stored without a key can still be shown in the user's language. The
 * first part collects real messages from the validators and output readers, so that a message
 * reworded there without its translation fails here. The tables after it pin single texts: outages
 * that are reworded even in English, and German results that must keep names, paths and codes. The
 * tests share one i18n instance, which each sets to its language first.
 */
import { afterEach, describe, expect, it } from 'vitest';
import { INTERRUPTED } from '../automations/history/open-runs.ts';
import { readOutputContract } from '../flows/replies.ts';
import { validateFlowInput } from '../flows/validation.ts';
import { resolveOutputs } from '../flows/values.ts';
import { validateTaskInput } from '../tasks/validation.ts';
import { i18n } from './instance.ts';
import { setupI18n } from './setup.ts';
import { translateStoredText } from './stored-text.ts';

/**
 * Builds steps with many mistakes at once: 'a' refers to itself, to a missing step and to a
 * missing param, and 'a' and 'b' depend on each other. `list` is the word that references start
 * with, 'steps' for a flow and 'nodes' for a task. The escaped dollar signs leave those references
 * as literal text.
 */
const tangled = (list: string) => [
  { id: 'a', prompt: `\${${list}.a.output} \${${list}.gone.output} \${params.gone}`, depends_on: ['a', 'b', 'gone'] },
  { id: 'b', prompt: 'Go on', depends_on: ['a'], when: '!' },
];

/**
 * The condition chains two comparisons, and `else` names a node that is not in the list.
 */
const loop = { until: 'a == b == c', max: 1000, else: 'gone' };
/**
 * Puts a loop, a for_each and replicas on one route node, and an aggregate and a condition on a
 * map node, to draw messages about such combinations. The single quotes keep the references from
 * being filled in by JavaScript.
 */
const OVERLOADED_NODES = [
  { id: 'a', kind: 'route', prompt: 'Choose', loop, for_each: '${nodes.b.output.items}', replicas: 2 },
  { id: 'b', kind: 'map', prompt: 'Go on', model: 'own', aggregate: 'concat', when: '${params.n} > 5' },
];

afterEach(() => i18n.changeLanguage('en'));

describe('what the engines say', () => {
  const named = { id: 'tangle', title: 'Tangle' };
  // Runs while the tests are being collected, before any of them sets a language. Errors and
  // warnings are pooled, since both reach the user as text.
  const findings = [
    validateFlowInput({ ...named, description: 'Fails', steps: tangled('steps'), defaults: { permissionMode: 'ask' } }),
    validateTaskInput({ ...named, goal: 'Fail', nodes: tangled('nodes') }),
    validateTaskInput({ ...named, goal: 'Fail', nodes: OVERLOADED_NODES, outputs: { sum: '${params.gone}' } }),
    validateFlowInput({ id: 'No slug', title: '', steps: [{ id: 'a', prompt: 'Go', permissionMode: 'wild' }] }),
    validateTaskInput({ ...named, goal: 7, nodes: [{ id: 'a', prompt: 'Go', replicas: -1 }] }),
  ].flatMap((found) => [...found.errors, ...found.warnings].map(({ message }) => message));
  // One required number, used both to read replies and to resolve outputs.
  const outputs = [{ name: 'n', type: 'number', required: true, from: '${steps.a.output.n}' }] as const;
  // Three ways to miss the contract: no JSON block, a block that doesn't parse, and an object
  // without the required 'n'.
  const replies = ['none', '```json\n{\n```', '```json\n{}\n```'].map((reply) =>
    readOutputContract(reply, [...outputs]),
  );
  // The last reading resolves the output with no step results at all. A reading that succeeds has
  // no failure to quote and adds an empty text.
  const failures = [...replies, resolveOutputs([...outputs], { params: {}, stepOutputs: {} })].map((reading) =>
    reading.ok ? '' : reading.failure.words,
  );
  const texts = [...findings, ...failures];

  it('has translations, and stays as it is in English', async () => {
    // A function and not a list, because its result depends on the language at the time of the
    // call.
    const changed = () => texts.filter((text) => translateStoredText(text) !== text);
    await setupI18n().changeLanguage('ja');
    // Each text has to change in Japanese. One without a translation is absent from the result, so
    // the comparison names it.
    expect(changed()).toEqual(texts);
    await i18n.changeLanguage('en');
    // The same texts must come back unchanged in English, which shows that the patterns and the
    // English table agree word for word.
    expect(changed()).toEqual([]);
  });

  // These change even in English, because their wording speaks of sockets, channels or codes. A
  // pattern that begins with a colon checks just the end, after a prefix such as the one for a
  // message not sent. The failed link shows that wrappers around a reason are dropped: of three
  // prefixes none is left.
  it.each([
    ['Failed to send message: WebSocket error during connection setup', /: The server can’t be reached$/],
    ['WebSocket error: getaddrinfo ENOTFOUND box', /^The server can’t be reached: getaddrinfo/],
    ['Request timeout: labels:create (30000ms)', /^The server didn’t answer in time$/],
    ["Only for the server's own windows: browserPane:list", /^This server doesn’t offer that to this window\.$/],
    ['Failed to send message: Connection closed (1006)', /: Disconnected from the server$/],
    ['Unknown or expired OAuth flow', /^OAuth session expired/],
    [
      'Failed to open URL: Cannot open URL on client: HANDLER_ERROR: Nothing on this system opens mailto:a@b.example',
      /^Nothing on this system opens mailto:a@b.example$/,
    ],
    ['Slack auth.test failed: An API error occurred: invalid_auth', /^Slack refused .* \(Invalid credentials\)$/],
  ])('tells an outage in plain English, too: %s', async (text, expected) => {
    await setupI18n().changeLanguage('en');
    expect(translateStoredText(text)).toMatch(expected);
  });

  // The outer sentence and the reason inside it are translated separately, so a known prefix can
  // stand before words that stay as they are: 'Payment Required' becomes German, the provider's
  // sentence after it does not. In the case of the two failed steps, the quoted "a; (b)" holds the
  // same separator that divides the list and must not be split. The last path contains i18next's
  // own syntax for nesting and placeholders, which has to come out literally.
  it.each([
    [
      'This session could not be saved and is kept in memory for now (ENOSPC: no space left).',
      'Dieser Chat ließ sich nicht speichern und bleibt vorerst im Arbeitsspeicher (ENOSPC: no space left).',
    ],
    [
      'Failed to send message: Session 260101-calm-fox not found',
      'Die Nachricht wurde nicht gesendet. Diesen Chat gibt es nicht mehr (260101-calm-fox)',
    ],
    [
      'Failed to export session calm-fox: it is still working. Stop it or wait for its answer.',
      'Der Chat calm-fox wurde nicht gesendet: Er arbeitet noch. Halte ihn an oder warte auf seine Antwort.',
    ],
    [
      'Cannot create branch yet: parent session SDK context is not initialized. Send one message in the parent session and try again.',
      'Dieser Chat kann noch nicht abzweigen. Schick hier erst eine Nachricht und versuche es dann erneut.',
    ],
    [
      '⚠️ 2 attachment(s) could not be stored and will not be sent: a.docx, because the file is damaged; b.txt, because Cannot attach empty file',
      '⚠️ Nicht gespeicherte Anhänge (2), die nicht gesendet werden: a.docx, weil: die Datei ist beschädigt; b.txt, weil: sie ist leer',
    ],
    ['Connection not found', 'Verbindung nicht gefunden'],
    ['The transcriber stopped (1).', 'Das Programm, das Sprache erkennt, hat aufgehört (1).'],
    ['Source requires authentication', 'Der Konnektor verlangt eine Anmeldung'],
    ['Authentication expired or was revoked.', 'Die Anmeldung ist abgelaufen oder wurde widerrufen.'],
    [
      'Local MCP servers are switched off in this workspace.',
      'Lokale MCP-Server sind in diesem Arbeitsbereich ausgeschaltet.',
    ],
    [
      'Token refresh failed: Cannot connect to the sign-in server (ENOTFOUND). Check your connection and try again.',
      'Die Anmeldung konnte nicht erneuert werden: Der Anmeldeserver ist nicht erreichbar (ENOTFOUND). Prüfe deine Verbindung und versuche es erneut.',
    ],
    [
      'The frame could not run: Air: its canvas is in the bin.',
      'Der Rahmen konnte nicht ausgeführt werden: Die Leinwand liegt im Papierkorb.',
    ],
    [INTERRUPTED.words, 'Unterbrochen, bevor alles fertig war.'],
    [
      'Flow "news" does not validate: A flow may have at most 9 steps; this one has 10; A required param cannot have a default',
      'Der Flow „news“ ist fehlerhaft: Ein Flow darf höchstens 9 Schritte haben; dieser hat 10; Ein Pflichtparameter kann keinen Standardwert haben',
    ],
    [
      '2 steps failed: read (timed out after 5s); sum (output contract not satisfied — "n" is required but was null; "m": expected a number, got "a; (b)")',
      '2 Schritte sind fehlgeschlagen: read (Zeit abgelaufen nach 5 s); sum (die Ausgabe entspricht nicht der Vereinbarung: „n“ wird benötigt, war aber null; „m“ muss eine Zahl sein, nicht "a; (b)")',
    ],
    [
      '"topic" is required; "x" is not a param of this flow',
      '„topic“ wird benötigt; Diesen Parameter hat der Flow nicht: „x“',
    ],
    ['The service answered 401', 'Der Dienst hat mit 401 geantwortet'],
    ['No user messages to generate title from', 'Der Chat hat noch keine Nachricht, aus der ein Titel werden könnte.'],
    ['Your credit balance is too low.', 'Your credit balance is too low.'],
    ['Payment Required: Your credit balance is too low.', 'Zahlung erforderlich: Your credit balance is too low.'],
    [
      "Failed to read file: ENOENT: no such file or directory, open '/a, b/c.md'",
      'Diese Datei oder diesen Ordner gibt es nicht: /a, b/c.md',
    ],
    [
      'Failed to send message: ENOSPC: no space left on device, write',
      'Die Nachricht wurde nicht gesendet. Das Laufwerk ist voll',
    ],
    [
      "/a/flows/b could not be deleted: EROFS: read-only file system, access '/a/flows'",
      '/a/flows/b ließ sich nicht löschen: Das Laufwerk ist schreibgeschützt: /a/flows',
    ],
    ['Failed to open URL: URL blocked. URL is malformed and cannot be parsed.', 'Das ist keine gültige Adresse.'],
    ['Directory not found: /tmp/$t(common.save) {{path}}', 'Ordner nicht gefunden: /tmp/$t(common.save) {{path}}'],
  ])('keeps what only it knows: %s', async (text, expected) => {
    await setupI18n().changeLanguage('de');
    // Exact equality, so that a lost detail, a doubled full stop or an untranslated remainder
    // fails.
    expect(translateStoredText(text)).toBe(expected);
  });
});
