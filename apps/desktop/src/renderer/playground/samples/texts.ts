export const fenced = (language: string, code: string): string => `\`\`\`${language}\n${code}\n\`\`\`\n`;

export const TYPESCRIPT = `import { refresh } from './oauth.ts';

/** Hands out tokens that are still good. */
export class TokenStore {
  readonly #tokens = new Map<string, Token>();

  async get(id: string): Promise<Token> {
    const known = this.#tokens.get(id);
    return known && known.expiresAt > Date.now() ? known : refresh(id);
  }
}`;

export const PYTHON = `from dataclasses import dataclass

@dataclass
class User:
    name: str
    email: str | None = None`;

export const MARKDOWN_TOUR = `# How sign-in works

Tokens are **refreshed** when they are *used*, in \`src/auth/tokens.ts\`. See [the standard](https://example.com).

${fenced('typescript', TYPESCRIPT)}
- Passwords
  - with a second factor
- Single sign-on

| Plan | Requests a minute |
| --- | --- |
| Free | 60 |
| Team | 600 |

> A token is never logged.`;

export const PLAN = `# Refresh tokens early

## Steps

1. Add \`expiresAt\` in \`src/auth/tokens.ts\`
2. Refresh a minute before it

## Testing

- An expired token is never sent`;
