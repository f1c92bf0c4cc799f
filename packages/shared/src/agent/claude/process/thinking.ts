/*
 * Turns a thinking level and a model into one of three settings: adaptive thinking with an effort,
 * thinking switched off, or a token budget.
 */
import { isAdaptiveThinkingAlwaysOnModel, isClaudeModel } from '../../../config/models.ts';
import {
  getThinkingTokens,
  THINKING_TO_EFFORT,
  type ThinkingEffort,
  type ThinkingLevel,
} from '../../../config/models/thinking.ts';

export type ClaudeThinkingOptions =
  | { thinking: { type: 'adaptive' }; effort: ThinkingEffort }
  | { thinking: { type: 'disabled' } }
  | { maxThinkingTokens: number };

interface ThinkingRequest {
  thinkingLevel: ThinkingLevel;
  model: string;
  minimizeThinking?: boolean;
}

export function resolveClaudeThinkingOptions(request: ThinkingRequest): ClaudeThinkingOptions {
  const { thinkingLevel, model, minimizeThinking = false } = request;
  const effort = THINKING_TO_EFFORT[thinkingLevel];
  const isClaude = isClaudeModel(model);
  // Claude models with "haiku" in their name, in upper or lower case, get a token budget instead
  // of an effort.
  const isAdaptive = isClaude && !model.toLowerCase().includes('haiku');
  if (minimizeThinking || !isClaude || !effort) {
    // Must come before the line below, which could answer "disabled"; these models get the lowest
    // effort instead.
    if (isAdaptiveThinkingAlwaysOnModel(model)) return { thinking: { type: 'adaptive' }, effort: 'low' };
    return isAdaptive ? { thinking: { type: 'disabled' } } : { maxThinkingTokens: 0 };
  }
  if (isAdaptive) return { thinking: { type: 'adaptive' }, effort };
  return { maxThinkingTokens: getThinkingTokens(thinkingLevel, model) };
}
