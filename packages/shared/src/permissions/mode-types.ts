/** How an agent's tool calls are treated; windows import this file too. */
export type PermissionMode = 'safe' | 'ask' | 'allow-all';
type CanonicalPermissionMode = 'explore' | 'ask' | 'execute';

/** The order in menus, and the cycle where a workspace enables fewer than two modes. */
export const PERMISSION_MODE_ORDER: readonly PermissionMode[] = ['safe', 'ask', 'allow-all'];

export const PERMISSION_MODE_TO_CANONICAL: Readonly<Record<PermissionMode, CanonicalPermissionMode>> = {
  safe: 'explore',
  ask: 'ask',
  'allow-all': 'execute',
};

interface PermissionModeDisplay {
  displayName: string;
  shortName: string;
  description: string;
  /** Drawn as one stroked path. */
  svgPath: string;
  colorClass: { text: string; bg: string; border: string };
}

// The class names stand here in full, since the style build finds only names that it can read.
export const PERMISSION_MODE_CONFIG: Readonly<Record<PermissionMode, PermissionModeDisplay>> = {
  safe: {
    displayName: 'Explore',
    shortName: 'Explore',
    description: 'Read-only exploration. Blocks writes, never prompts.',
    svgPath:
      'M16.24 7.76l-1.804 5.411a2 2 0 0 1-1.265 1.265L7.76 16.24l1.804-5.411a2 2 0 0 1 1.265-1.265z M12 2a10 10 0 1 0 0 20 10 10 0 0 0 0-20z',
    colorClass: { text: 'text-foreground/60', bg: 'bg-foreground/60', border: 'border-foreground/60' },
  },
  ask: {
    displayName: 'Ask to Edit',
    shortName: 'Ask',
    description: 'Prompts before making edits.',
    svgPath: 'M12 2a10 10 0 1 0 0 20 10 10 0 0 0 0-20zM12 8v4m0 4h.01',
    colorClass: { text: 'text-info', bg: 'bg-info', border: 'border-info' },
  },
  'allow-all': {
    displayName: 'Execute',
    shortName: 'Execute',
    description: 'Automatic execution, no prompts.',
    svgPath: 'm17 1 4 4-4 4M3 11V9a4 4 0 0 1 4-4h14M7 23l-4-4 4-4M21 13v2a4 4 0 0 1-4 4H3',
    colorClass: { text: 'text-accent', bg: 'bg-accent', border: 'border-accent' },
  },
};

const MODE_NAMES: ReadonlyMap<string, PermissionMode> = new Map([
  ['safe', 'safe'],
  ['explore', 'safe'],
  ['ask', 'ask'],
  ['ask-to-edit', 'ask'],
  ['ask_to_edit', 'ask'],
  ['ask to edit', 'ask'],
  ['allow-all', 'allow-all'],
  ['execute', 'allow-all'],
]);

export function parsePermissionMode(text: string): PermissionMode | null {
  return MODE_NAMES.get(text.trim().toLowerCase()) ?? null;
}

/** For values read from files and messages, which may hold anything. */
export function normalizePermissionMode(value: unknown): PermissionMode | undefined {
  return typeof value === 'string' ? (parsePermissionMode(value) ?? undefined) : undefined;
}
