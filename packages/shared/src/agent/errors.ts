export type * from './errors/typed-error.ts';
export { ERROR_DEFINITIONS, RETRY_ACTION } from './errors/definitions.ts';
export { getProviderMetadata } from './errors/provider-metadata.ts';
export { extractProviderMessage, isUsedUp, parseError, parseSDKErrorText } from './errors/parse-error.ts';
