import type { TokenUsage } from '@velto/core/index';
import { extractLabelId } from '../labels/values.ts';
import { compileExpression } from './expression.ts';
import type { ExpressionContext, ExpressionValue } from './expression.ts';
import type { ViewConfig } from './types.ts';

export type ViewEvaluationContext = ExpressionContext;

/** The fields of a listed session that view expressions can name. */
interface ViewSessionFields {
  name?: string;
  preview?: string;
  sessionStatus?: string;
  permissionMode?: string;
  model?: string;
  lastMessageRole?: string;
  lastMessageAt?: number;
  createdAt?: number;
  messageCount?: number;
  isFlagged?: boolean;
  hasUnread?: boolean;
  isProcessing?: boolean;
  labels?: readonly string[];
  tokenUsage?: Partial<TokenUsage>;
}

export interface CompiledView {
  view: ViewConfig;
  matches: (context: ViewEvaluationContext) => boolean;
}

/** What a session without the field counts as, so that `hasUnread == false` finds the sessions that never had it. */
const EMPTY_CONTEXT = {
  name: null,
  preview: null,
  sessionStatus: 'todo',
  permissionMode: 'ask',
  model: null,
  lastMessageRole: null,
  lastMessageAt: null,
  createdAt: null,
  messageCount: 0,
  isFlagged: false,
  hasUnread: false,
  isProcessing: false,
  hasPendingPlan: false,
  labels: [],
  inputTokens: 0,
  outputTokens: 0,
  totalTokens: 0,
  contextTokens: 0,
  costUsd: 0,
  cacheReadTokens: 0,
  cacheCreationTokens: 0,
  contextWindow: 0,
} as const satisfies Record<string, ExpressionValue>;

const FIELDS: ReadonlySet<string> = new Set(Object.keys(EMPTY_CONTEXT));

export function buildViewContext(session: ViewSessionFields): ViewEvaluationContext {
  const { tokenUsage, labels = [], ...fields } = session;
  const given = Object.entries({ ...fields, ...tokenUsage }).filter(([, value]) => value != null);
  return {
    ...EMPTY_CONTEXT,
    ...Object.fromEntries(given),
    // With a value ("priority::3") a label counts under its id too.
    labels: [...new Set(labels.flatMap((entry) => [entry, extractLabelId(entry)]))],
    hasPendingPlan: session.lastMessageRole === 'plan',
  };
}

/** A view whose expression can't be read matches nothing, so that one typo does not empty the whole sidebar. */
export function compileAllViews(views: readonly ViewConfig[]): CompiledView[] {
  return views.map((view) => ({ view, matches: compileView(view) }));
}

export function evaluateViews(context: ViewEvaluationContext, views: readonly CompiledView[]): ViewConfig[] {
  return views.filter((compiled) => compiled.matches(context)).map((compiled) => compiled.view);
}

function compileView(view: ViewConfig): CompiledView['matches'] {
  try {
    return compileExpression(view.expression, FIELDS);
  } catch (error) {
    console.warn(`[views] The expression of "${view.name}" can't be used:`, error);
    return () => false;
  }
}
