export type {
  AuthRequest,
  AuthRequestType,
  CredentialInputMode,
  QuestionRequest,
} from '@velto/session-tools-core/types';
