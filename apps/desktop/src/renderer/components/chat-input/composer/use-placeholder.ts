import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';

const ROTATION_MS = 8000;

export function usePlaceholder(given?: string | string[]): string {
  const { t } = useTranslation();
  const texts = [given ?? t('chat.placeholderStart')].flat();
  const count = texts.length;
  const [turn, setTurn] = useState(0);
  useEffect(() => {
    if (count < 2) return undefined;
    // Any but the present one.
    const timer = setInterval(() => setTurn((last) => last + 1 + Math.floor(Math.random() * (count - 1))), ROTATION_MS);
    return () => clearInterval(timer);
  }, [count]);
  return texts[turn % count] ?? '';
}
