import { describeFailure } from '@velto/shared/i18n/engine-text';
import type { ValidationDto } from '@velto/shared/protocol/tasks';

/** With its place: "expected string, received undefined" alone could be about any line of the file. */
export function describeFirstError({ errors: [first] }: ValidationDto): string | undefined {
  return first && [first.path, describeFailure(first.message, first.said)].filter(Boolean).join(': ');
}
