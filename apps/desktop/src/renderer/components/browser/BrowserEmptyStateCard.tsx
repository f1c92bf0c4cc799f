/*
 * Fills an empty browser view with a title, a description and clickable example prompts, each with
 * a translated fallback or a switch to hide it. A click hands the whole sample to the caller,
 * which decides what to do with it.
 */
import { Globe } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';

/**
 * The short text is the button's label and its React key, so two samples must not share it. The
 * full text is the prompt built around it.
 */
export interface PromptSample {
  short: string;
  full: string;
}

interface BrowserEmptyStateCardProps {
  /**
   * A missing title falls back to the translation, whereas an empty string is kept and shows an
   * empty heading; description behaves alike.
   */
  title?: string;
  description?: string;
  showExamplePrompts?: boolean;
  showSafetyHint?: boolean;
  /** Stands between the description and the examples. */
  children?: ReactNode;
  onPromptSelect(sample: PromptSample): void;
}

export function BrowserEmptyStateCard({
  title,
  description,
  showExamplePrompts = true,
  showSafetyHint = true,
  children,
  onPromptSelect,
}: BrowserEmptyStateCardProps) {
  const { t } = useTranslation();
  // Each short task is translated first and then set into the translated prompt as its task, so
  // both texts follow the current language. They are built anew at each render.
  const samples = [t('browser.sampleNews'), t('browser.sampleCompare')].map((short) => ({
    short,
    full: t('browser.samplePrompt', { task: short }),
  }));
  return (
    <div className="m-auto flex max-w-xl flex-col items-center gap-3 p-6 text-center">
      <Globe className="text-accent size-8" />
      <h1 className="text-xl font-semibold text-balance">{title ?? t('browser.readyTitle')}</h1>
      <p className="text-muted text-sm">{description ?? t('browser.readyDescription')}</p>
      {children}
      {showExamplePrompts && (
        <div className="my-2 flex flex-wrap justify-center gap-2">
          {samples.map((sample) => (
            <button
              key={sample.short}
              type="button"
              onClick={() => onPromptSelect(sample)}
              className="border-line hover:bg-foreground/5 rounded-full border px-3 py-1.5 text-sm"
            >
              {sample.short}
            </button>
          ))}
        </div>
      )}
      {showSafetyHint && <p className="text-faint text-xs">{t('browser.safetyHint')}</p>}
    </div>
  );
}
