export { default as ANALYSIS } from './files/analysis.md?raw';
export { default as CODE_HEAVY } from './files/code-heavy.md?raw';
export { default as FETCHED_PAGE } from './files/fetched-page.md?raw';
export { default as PYTHON_MODULE } from './files/pipeline.py.txt?raw';
export { default as PLAN } from './files/plan.md?raw';
export { default as TYPESCRIPT_MODULE } from './files/token-store.ts.txt?raw';
export { default as MARKDOWN_TOUR } from './files/tour.md?raw';

/**
 * The final line break lets text that follows start on a line of its own. The code must not
 * contain a line of three backticks, which would close the block early.
 */
export const fenced = (language: string, code: string): string => `\`\`\`${language}\n${code}\n\`\`\`\n`;

/**
 * Plain text for display, not code that runs here. A backtick or a dollar sign with a brace added
 * to it must be escaped, or the template literal would act on it.
 */
export const TYPESCRIPT = `import { useEffect, useState } from 'react';

interface User {
  id: number;
  name: string;
  email: string;
}

export function useUsers() {
  const [users, setUsers] = useState<User[]>([]);
  const [isLoading, setLoading] = useState(true);

  useEffect(() => {
    fetch('/api/users')
      .then((response) => response.json())
      .then((found: User[]) => {
        setUsers(found);
        setLoading(false);
      });
  }, []);

  return { users, isLoading };
}`;

/**
 * Lines start at the left edge because the literal keeps leading spaces, and indentation is part
 * of Python's syntax.
 */
export const PYTHON = `from dataclasses import dataclass
from typing import Optional

@dataclass
class User:
    id: int
    name: str
    email: Optional[str] = None

def find_user(user_id: int) -> Optional[User]:
    """The user with this id, if there is one."""
    users = {
        1: User(1, "Ada", "ada@example.com"),
        2: User(2, "Grace"),
    }

    return users.get(user_id)`;
