/*
 * Checks a client's answer to a credential request and tags it as `credential`; a missing
 * `cancelled` counts as false, and ill-typed fields throw.
 */
import type { CredentialResponse } from '@velto/shared/protocol/sessions';
import { z } from 'zod';

const text = z.string().optional();
const Schema = z.object({
  cancelled: z.boolean().default(false),
  value: text,
  username: text,
  password: text,
  headers: z.record(z.string(), z.string()).optional(),
});

export const readCredentialResponse = (given: unknown): CredentialResponse => ({
  type: 'credential',
  ...Schema.parse(given),
});
