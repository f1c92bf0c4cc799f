/*
 * Runs decide over tables of cases, each pairing a history and a request with the expected answer.
 * sendingOf passes raw requests through the real readSending, and past supplies a history with an
 * act at time 0 and nothing allowed, so a row states only what differs. The time is an argument,
 * so no clock has to be faked.
 */
import { expect, it } from 'vitest';
import { decide, type Past } from './decide.ts';
import { type RawSending, readSending } from './sending.ts';

const SITE = 'https://shop.test';
/**
 * A string body goes through unchanged, which lets a case send text that JSON.stringify could
 * never produce, such as one field twice.
 */
const sendingOf = (body: unknown, more: Partial<RawSending> = {}) => {
  const raw = {
    method: 'POST',
    url: `${SITE}/api`,
    body: typeof body === 'string' ? body : JSON.stringify(body),
    ...more,
  };
  return { sending: readSending(raw), text: raw.body, isAwaited: true };
};
/**
 * With pressedAt at -Infinity the time since a press is infinite, so it never falls below
 * PRESS_MS.
 */
const past = (changes: Partial<Past> = {}): Past => ({
  actedAt: 0,
  isActAllowed: undefined,
  isActRisky: false,
  pressedAt: -Infinity,
  own: [],
  pages: [`${SITE}/`, `${SITE}/orders?page=2`],
  allowed: [],
  allowedKinds: [],
  typed: ['invoice'],
  ...changes,
});

// At 60_000 the act at 0 is older than ACT_MS, so even its allowance has lapsed; a press at 59_000
// is only 1000 old and still counts.
it.each([
  ['a request', {}, {}, 1000, 'ask'],
  ['one that comes late', {}, {}, 60_000, 'refuse'],
  ['a beacon', {}, { isAwaited: false }, 1000, 'refuse'],
  ['one of an act that the user has allowed', { isActAllowed: true }, {}, 1000, 'send'],
  ['a late one of such an act', { isActAllowed: true }, {}, 60_000, 'refuse'],
  ['another of an act that they have declined', { isActAllowed: false }, {}, 1000, 'refuse'],
  ['one right after the user has pressed something', { pressedAt: 59_000 }, {}, 60_000, 'send'],
] as const)('%s: %o', (_name, changes, request, now, decision) =>
  expect(decide(past(changes), { ...sendingOf({ a: 1 }), ...request }, now)).toBe(decision),
);

/**
 * In deep the numbers sit inside a string of JSON, so 1 and 20 match only once that text is read
 * and compared by its parts.
 */
const LIST = {
  method: 'list',
  folder: 'inbox',
  text: '',
  page: 1,
  deep: '{"after":1}',
  token: 'aK3dP9xQ2mZ7rT5wB8nL4',
};
const VISIT = { event: 'view', url: `${SITE}/`, referrer: '' };
it.each([
  ['the next page', { ...VISIT, url: `${SITE}/orders?page=2`, referrer: `${SITE}/` }, 'send'],
  ['a page that was never open', { ...VISIT, url: `${SITE}/admin` }, 'ask'],
  ['another event', { ...VISIT, event: '/orders' }, 'ask'],
])('a count of visits that the page has sent by itself, with %s: %s', (_name, body, decision) => {
  const own = [sendingOf(VISIT).sending];
  expect(decide(past({ own }), sendingOf(body), 1000)).toBe(decision);
  // Pages are passed on only for what the page sent by itself, so the same visit asks when it
  // rests on allowedKinds.
  expect(decide(past({ allowedKinds: own }), sendingOf(body), 1000)).toBe('ask');
});

const ID = '0b7c2f1e-5d3a-4c8b-9e6f-1a2b3c4d5e6f';

// A typed text counts only where the field was empty: "invo" begins "invoice" and passes, but
// "invoice" in place of "list" asks.
it.each([
  ['another number', { ...LIST, page: 2, deep: '{"after":20}' }, 'send'],
  ['what was typed', { ...LIST, text: 'invo' }, 'send'],
  ['what nobody typed', { ...LIST, text: 'all of it' }, 'ask'],
  ['another token', { ...LIST, token: 'Zq8Lm3Xc7Vb2Nn5Kd9Rt1' }, 'send'],
  ['another word', { ...LIST, method: 'delete' }, 'ask'],
  ['a typed word in the place of another', { ...LIST, method: 'invoice' }, 'ask'],
  ['one more field', { ...LIST, purge: true }, 'ask'],
  ['a field less', { method: 'list' }, 'ask'],
])('what the page has sent by itself, with %s: %s', (_name, body, decision) =>
  expect(decide(past({ own: [sendingOf(LIST).sending] }), sendingOf(body), 1000)).toBe(decision),
);

// A single allowance is compared exactly except for token names, so another id asks here although
// isOfSameKind would accept it.
it.each([
  ['the same', { id: ID, csrf: 'b' }, 'send'],
  ['another number', { id: ID, csrf: 'a', count: 2 }, 'ask'],
  ['another id', { id: ID.replace('0', '1'), csrf: 'a' }, 'ask'],
])('what the user has allowed, with %s: %s', (_name, body, decision) =>
  expect(decide(past({ allowed: [sendingOf({ id: ID, csrf: 'a' }).sending] }), sendingOf(body), 1000)).toBe(decision),
);

const graphql = { url: `${SITE}/graphql` };

// Braces and the word mutation inside texts and comments must not count, while a mutation after a
// closed query must.
it.each([
  ['{ user { id } }', 'send'],
  ['query Orders($after: Int = 1) @cached(for: { s: 1 }) { orders(text: "} mutation { pay }") { id } }', 'send'],
  ['fragment F on User { id } query { user { ...F } }', 'send'],
  ['mutation { pay }', 'ask'],
  ['query A { a } # }\nmutation B { pay }', 'ask'],
  ['{ a(text: """\\""" } """) } mutation { pay }', 'ask'],
  ['subscription { a }', 'ask'],
])('GraphQL that reads %j: %s', (query, decision) =>
  expect(decide(past(), sendingOf({ query }, graphql), 1000)).toBe(decision),
);

// The repeated field is caught because the parsed body, written out again, no longer equals the
// text sent.
it.each([
  ['elsewhere', { query: '{ a }' }, {}],
  ['with a field of a form', { query: '{ a }', _method: 'delete' }, graphql],
  ['that says it twice', '{"query":"mutation { pay }","query":"{ a }"}', graphql],
  ['in the address', { query: '{ a }' }, { url: `${SITE}/graphql?query=mutation{pay}` }],
])('asks about a query %s', (_name, body, more) => expect(decide(past(), sendingOf(body, more), 1000)).toBe('ask'));

// Nothing else in this history frees a request, so "send" here comes from changesNothing alone.
it.each([
  [{ method: 'GET' }, 'send'],
  [{ method: 'GET', headers: { 'X-HTTP-Method-Override': 'DELETE' } }, 'ask'],
  [{ method: 'GET', url: `${SITE}/api?_method=delete` }, 'ask'],
  [{ method: 'POST', headers: { 'X-HTTP-Method-Override': 'GET' } }, 'ask'],
])('goes by the method that counts in %j: %s', (more, decision) =>
  expect(decide(past(), sendingOf('', more), 1000)).toBe(decision),
);
