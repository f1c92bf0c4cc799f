// Sources, skills and automations on their way from one workspace to another.
export { exportResources } from './export.ts';
export { importResources } from './import.ts';
export { sanitizeSourceConfig } from './strip-secrets.ts';
export { validateResourceBundle } from './validation.ts';
export type * from './types.ts';
