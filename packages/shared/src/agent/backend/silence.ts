import { say, tell } from '../../i18n/say.ts';

/** Long enough that a model which only thinks rarely reads as one that is gone; from outside they look the same. */
export const SILENCE_MS = 60_000;

export const MODEL_SILENT = {
  type: 'status',
  ...tell({ message: say('engine.retry.silent') }),
  isRetry: true,
} as const;
