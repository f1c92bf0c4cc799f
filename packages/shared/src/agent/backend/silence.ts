/** Long enough that a model which only thinks rarely reads as one that is gone; from outside they look the same. */
export const SILENCE_MS = 60_000;

export const MODEL_SILENT = 'Nothing has come from the model for a while, still waiting...';
