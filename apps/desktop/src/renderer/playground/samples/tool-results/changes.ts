/*
 * Builds sample file changes for the playground from pairs of source texts, one before and one
 * after an edit. `change` turns a pair into a `FileChange`, and the exports offer the results as a
 * list over several files and as a lone edit. The texts are plain strings that nothing here runs,
 * so the imports inside them need not resolve.
 */
import type { FileChange } from '@velto/ui';

const SIGN_IN_BEFORE = `async withPassword(email: string, password: string) {
  const user = await this.users.verify(email, password);
  return this.sessions.open(user.id);
}`;

/**
 * The limiter is asked before the password is checked, and its throw stands outside the `try`, so
 * a refused attempt never reaches the audit log. `return await` keeps a failure of `open` inside
 * the `try`; a plain `return` would let it slip past the `catch`.
 */
const SIGN_IN_AFTER = `async withPassword(email: string, password: string) {
  const waitMs = this.limiter.take(email);
  if (waitMs > 0) {
    throw new TooManyAttempts(waitMs);
  }

  try {
    const user = await this.users.verify(email, password);
    this.limiter.forget(email);
    return await this.sessions.open(user.id);
  } catch (error) {
    if (error instanceof SignInError) {
      await auditLog.failure(email);
    }
    throw error;
  }
}`;

/**
 * Left without its closing brace, which `change-2` adds on both sides, so the two texts differ by
 * the lines of `NEW_OPTIONS` alone.
 */
const OPTIONS = `export interface OAuthOptions {
  clientId: string;
  redirectUri: string;
  scopes: string[];`;

const NEW_OPTIONS = `  /** Each refresh token works once. */
  rotatesTokens?: boolean;
  /** How long a user may take to sign in. */
  timeoutMs?: number;`;

/**
 * `take` appends times in order, so `recent[0]` is the oldest. With five attempts in the window
 * and the oldest made 20 s ago, it returns 60000 - 20000 = 40000 ms.
 */
const RATE_LIMITER = `/** Allows so many attempts for each key within a sliding window. */
export class RateLimiter {
  private readonly attempts = new Map<string, number[]>();

  constructor(
    private readonly limit = 5,
    private readonly windowMs = 60_000,
  ) {}

  /** Counts an attempt, or tells how long to wait for the next one. */
  take(key: string): number {
    const now = Date.now();
    const recent = this.recent(key, now);

    if (recent.length >= this.limit) {
      return recent[0] + this.windowMs - now;
    }

    this.attempts.set(key, [...recent, now]);
    return 0;
  }

  forget(key: string): void {
    this.attempts.delete(key);
  }

  private recent(key: string, now: number): number[] {
    const all = this.attempts.get(key) ?? [];
    return all.filter((time) => now - time < this.windowMs);
  }
}`;

const IMPORTS = `import { Sessions } from './sessions.ts';
import { Users } from './users.ts';`;

const NEW_IMPORTS = `import { RateLimiter } from '../middleware/rate-limiter.ts';
import { auditLog } from './audit-log.ts';`;

const BUTTON_BEFORE = `export function Button({ children, onClick }: ButtonProps) {
  return (
    <button className="button" onClick={onClick}>
      {children}
    </button>
  );
}`;

const BUTTON_AFTER = `export function Button({ children, variant = 'primary', disabled, onClick }: ButtonProps) {
  return (
    <button
      className={classes('button', variant)}
      disabled={disabled}
      onClick={onClick}
    >
      {children}
    </button>
  );
}`;

/**
 * An original without text stands for a file that is newly written, hence `Write`; any other
 * original gives `Edit`.
 */
function change(id: string, filePath: string, original: string, modified: string): FileChange {
  return { id, filePath, original, modified, toolType: original ? 'Edit' : 'Write' };
}

/**
 * `change-1` and `change-4` share a path, so an entry is told apart by its id and not by its file.
 */
export const MULTI_FILE_CHANGES = [
  change('change-1', 'src/auth/index.ts', SIGN_IN_BEFORE, SIGN_IN_AFTER),
  change('change-2', 'src/auth/oauth.ts', `${OPTIONS}\n}`, `${OPTIONS}\n${NEW_OPTIONS}\n}`),
  change('change-3', 'src/middleware/rate-limiter.ts', '', RATE_LIMITER),
  change('change-4', 'src/auth/index.ts', IMPORTS, `${NEW_IMPORTS}\n${IMPORTS}`),
];

export const SINGLE_CHANGE = change('single-1', 'src/components/Button.tsx', BUTTON_BEFORE, BUTTON_AFTER);
