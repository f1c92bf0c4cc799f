/*
 * Shows one placeholder text and, when several are given, moves to another at random on an
 * interval.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useInterval } from '../../../lib/use-interval.ts';

const ROTATION_MS = 8000;

export function usePlaceholder(given?: string | string[]): string {
  const { t } = useTranslation();
  const texts = [given ?? t('chat.placeholderStart')].flat();
  const count = texts.length;
  const [turn, setTurn] = useState(0);
  // The step is 1 to count - 1, so the same index never follows itself.
  const anyOther = () => setTurn((last) => last + 1 + Math.floor(Math.random() * (count - 1)));
  useInterval(anyOther, count > 1 ? ROTATION_MS : undefined);
  return texts[turn % count] ?? '';
}
