export type { ApiKeySubmitData, CredentialStatus as ApiKeyStatus } from '../records.ts';
export { ApiKeyInput, type ApiKeyInputProps } from './ApiKeyInput.tsx';
