/*
 * Checks with one table of cases that the same typed values give the expected completeness and the
 * expected answer. A row holds a spec without its requestId, the values, whether they suffice, and
 * the part of the answer that differs. Incomplete forms have their answer compared too.
 */
import type { TFunction } from 'i18next';
import { describe, expect, it } from 'vitest';
import {
  getCredentialFields,
  isCredentialComplete,
  toCredentialResponse,
  type CredentialFormSpec,
} from './credential-form.ts';

/**
 * Labels come out as their keys, which is enough because only completeness and the answer are
 * asserted.
 */
const t = ((key: string) => key) as unknown as TFunction;
/**
 * The blanks show that answers are trimmed: ' ada ' becomes 'ada'.
 */
const BASIC = { username: ' ada ', password: ' pw ' };

describe('the form for a key or a password', () => {
  it.each<[string, Omit<CredentialFormSpec, 'requestId'>, Record<string, string>, boolean, object]>([
    ['a key', { mode: 'bearer' }, { value: ' k ' }, true, { value: 'k' }],
    ['a blank key', { mode: 'query' }, { value: '  ' }, false, { value: '' }],
    ['a password', { mode: 'basic' }, BASIC, true, { username: 'ada', password: 'pw' }],
    ['a missing password', { mode: 'basic' }, { username: 'ada' }, false, { username: 'ada', password: '' }],
    [
      'a password that the service has no use for',
      { mode: 'basic', passwordRequired: false },
      BASIC,
      true,
      { username: 'ada', password: '' },
    ],
    [
      'one of two headers',
      { mode: 'multi-header', headerNames: ['A', 'B'] },
      { A: 'a ' },
      false,
      { headers: { A: 'a', B: '' } },
    ],
  ])('%s', (_name, fields, values, isComplete, answer) => {
    const spec = { requestId: 'r', ...fields };
    expect(isCredentialComplete(spec, getCredentialFields(spec, t), values)).toBe(isComplete);
    expect(toCredentialResponse(spec, values)).toEqual({ type: 'credential', cancelled: false, ...answer });
  });
});
