/*
 * Defines sample labels and the strings by which a chat refers to them. A label without a value is
 * stored as its bare id, one with a value as id, two colons and the value: bug stays bug, while
 * priority becomes priority::3.
 */
import type { LabelConfig } from '@velto/shared/labels/types';

export const SAMPLE_LABELS: LabelConfig[] = [
  { id: 'bug', name: 'Bug', color: { light: '#EF4444', dark: '#F87171' } },
  { id: 'priority', name: 'Priority', color: { light: '#F59E0B', dark: '#FBBF24' }, valueType: 'number' },
  { id: 'due-date', name: 'Due Date', color: { light: '#3B82F6', dark: '#60A5FA' }, valueType: 'date' },
  { id: 'sprint', name: 'Sprint', color: { light: '#8B5CF6', dark: '#A78BFA' }, valueType: 'string' },
  { id: 'feature', name: 'Feature', color: { light: '#10B981', dark: '#34D399' } },
  { id: 'estimate', name: 'Estimate', color: { light: '#EC4899', dark: '#F472B6' }, valueType: 'number' },
  { id: 'docs', name: 'Docs', color: { light: '#0EA5E9', dark: '#38BDF8' }, valueType: 'link' },
  { id: 'design', name: 'Design', color: { light: '#8B5CF6', dark: '#A78BFA' } },
];

/**
 * Keys must match label ids exactly. Each sample label that has a valueType has an entry here; the
 * values are strings even for numbers and dates.
 */
const VALUES: Record<string, string> = {
  priority: '3',
  'due-date': '2026-02-01',
  sprint: 'Q1-Sprint-3',
  estimate: '5',
  docs: 'https://docs.example.com/getting-started',
};

/** As a chat stores the label. */
export const withSampleValue = ({ id }: LabelConfig): string => (id in VALUES ? `${id}::${VALUES[id]}` : id);
