export const COLLEAGUE_VERSION = 1;
export const AVATAR_EXTENSIONS: readonly string[] = ['.png', '.jpg', '.jpeg', '.gif', '.webp', '.svg'];

/** A persona of a workspace, which can be called into any chat. */
export interface Colleague {
  version: number;
  /** Also the name of its folder; it never changes. */
  id: string;
  name: string;
  role: string;
  /** An emoji, or the absolute path of the picture in its folder. */
  icon?: string;
  instructions?: string;
  /** The prompts of the chain of blocks that it was made from. */
  steps?: { blockId: string; prompt: string }[];
  model?: string;
  llmConnection?: string;
  sources: string[];
  skills: string[];
  flows?: string[];
  automations?: string[];
  files: string[];
  bornFrom?: { blockId: string; at: number };
  createdAt: number;
  updatedAt: number;
}

/** An empty text or list removes an optional field. */
export type ColleaguePatch = Partial<Colleague>;
export type CreateColleagueRequest = Pick<Colleague, 'name' | 'role'> & Omit<ColleaguePatch, 'steps'>;

export interface CrystalliseRequest {
  blockId: string;
  name: string;
  role: string;
  icon?: string;
}
