import type { createStore } from 'jotai';
import type { ComponentType, ReactNode } from 'react';
import type { MockClient } from '../mock/index.ts';

/** In the order of the sidebar. */
export const CATEGORIES = [
  'Controls',
  'Pickers',
  'Dialogs and Menus',
  'Tables and Lists',
  'Mobile WebUI',
  'Automations',
  'Onboarding',
  'Agent Setup',
  'Chat',
  'Island',
  'Browser',
  'Planner',
  'Custom Shadows',
  'Session List',
  'Kanban',
  'Entity Lists',
  'Edit Popover',
  'Turn Cards',
  'TurnCard Modes',
  'Fullscreen',
  'Chat Messages',
  'Chat Inputs',
  'Toast Messages',
  'Markdown',
  'Icons',
  'OAuth',
  'Messaging',
  'Sources',
  'Settings',
  'Feedback',
] as const;

export type Category = (typeof CATEGORIES)[number];
export type Props = Record<string, unknown>;

export type ControlType =
  | { type: 'boolean' }
  | { type: 'string'; placeholder?: string }
  | { type: 'textarea'; placeholder?: string; rows?: number }
  | { type: 'number'; min?: number; max?: number; step?: number }
  | { type: 'select'; options: { label: string; value: unknown }[] };

export interface PropDefinition {
  name: string;
  description?: string;
  control: ControlType;
  defaultValue: unknown;
}

export interface ComponentVariant {
  name: string;
  description?: string;
  props: Props;
}

export interface Surroundings {
  store: ReturnType<typeof createStore>;
  mock: MockClient;
}

export interface EntryFacts {
  id: string;
  name: string;
  category: Category;
  description: string;
  /** "centered" unless said; "top" for what scrolls, "full" for what fills the stage. */
  layout?: 'centered' | 'top' | 'full';
  /** Unless said, "full" clips and the other layouts scroll. */
  previewOverflow?: 'auto' | 'hidden' | 'visible';
  /** In place of the size that the user has dragged, such as a phone's. */
  stageWidth?: number;
  wrapper?: ComponentType<{ children: ReactNode }>;
  /** For forms with keys or passwords: their events are logged without values. */
  holdsSecrets?: boolean;
}

export interface ComponentEntry extends EntryFacts {
  component: ComponentType<Props>;
  props: PropDefinition[];
  variants: ComponentVariant[];
  sample: Props;
  events: Record<string, 'log' | ((props: Props, ...args: unknown[]) => Props)>;
  seed?: (props: Props, surroundings: Surroundings) => void;
}

export interface CategoryGroup {
  name: Category;
  components: ComponentEntry[];
}
