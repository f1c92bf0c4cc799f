export type * from './errors/typed-error.ts';
export { ERROR_DEFINITIONS, RETRY_ACTION } from './errors/definitions.ts';
export { PROVIDER_METADATA, getProviderMetadata } from './errors/provider-metadata.ts';
export {
  canAutoRetry,
  extractErrorMessages,
  extractProviderMessage,
  isBillingError,
  isSDKErrorText,
  isUsedUp,
  parseError,
  parseSDKErrorText,
} from './errors/parse-error.ts';
export { buildProxyErrorMessage, hasHtmlErrorPageSignals, isLikelyProxyInterception } from './errors/proxy-page.ts';
