export type AuthRequestType = 'oauth' | 'oauth-google' | 'oauth-slack' | 'oauth-microsoft' | 'credential';

export type CredentialInputMode = 'bearer' | 'basic' | 'header' | 'query' | 'multi-header';

/** A source that the user must sign in to, or whose credentials the user must type. */
export interface AuthRequest {
  type: AuthRequestType;
  requestId: string;
  sessionId: string;
  sourceSlug: string;
  sourceName: string;
  service?: string;
  mode?: CredentialInputMode;
  labels?: { credential?: string; username?: string; password?: string };
  description?: string;
  hint?: string;
  headerName?: string;
  headerNames?: string[];
  /** Lets a password manager find the stored credentials. */
  sourceUrl?: string;
  passwordRequired?: boolean;
}

export interface QuestionRequest {
  requestId: string;
  sessionId: string;
  question: string;
  options?: string[];
  allowFreeText?: boolean;
}
