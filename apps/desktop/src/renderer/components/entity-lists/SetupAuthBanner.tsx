/*
 * Shows a title and a single action button for a state that needs the user, either as a slim strip
 * or as a centred card. The state picks its texts from `TEXT_KEYS`, and `variant` picks the
 * layout.
 */
import { useTranslation } from 'react-i18next';
import { Button } from '../ui/button.tsx';

/**
 * Read by position: title, description, button. Since `BannerState` is derived from these keys, a
 * row added here also adds a state.
 */
const TEXT_KEYS = {
  mcp_auth: ['auth.connectionRequired', 'auth.connectToServices', 'auth.connect'],
  api_auth: ['auth.apiCredentialsRequired', 'auth.enterApiCredentials', 'auth.addCredentials'],
  error: ['auth.somethingWentWrong', 'auth.somethingWentWrongRetry', 'common.retry'],
} as const;

export type BannerState = 'hidden' | keyof typeof TEXT_KEYS;

interface SetupAuthBannerProps {
  state: BannerState;
  /** In place of the usual description. */
  reason?: string;
  variant?: 'banner' | 'inputAreaCover';
  onAction: () => void;
}

/** Asks for what the workspace's sources still need. */
export function SetupAuthBanner({ state, reason, variant = 'banner', onAction }: SetupAuthBannerProps) {
  const { t } = useTranslation();
  // Must stay below the hook, which has to run on every render. It also narrows `state` to the
  // keys of `TEXT_KEYS`.
  if (state === 'hidden') return null;
  const [titleKey, descriptionKey, actionKey] = TEXT_KEYS[state];
  const button = (
    <Button variant="outline" size="sm" onClick={onAction}>
      {t(actionKey)}
    </Button>
  );
  // The strip never shows the description; a `reason` appears there only as a tooltip.
  if (variant === 'banner') {
    return (
      <div className="border-line flex h-12 shrink-0 items-center gap-2 border-b pr-2 pl-4">
        <span title={reason} className="min-w-0 flex-1 truncate font-medium select-none">
          {t(titleKey)}
        </span>
        {button}
      </div>
    );
  }
  // In the card an empty `reason` also gives way to the usual description, because `||` is used.
  return (
    <div className="border-line-strong bg-paper flex flex-col items-center gap-1 rounded-xl border p-5 text-center">
      <h3 className="font-semibold">{t(titleKey)}</h3>
      <p className="text-muted mb-2 wrap-anywhere">{reason || t(descriptionKey)}</p>
      {button}
    </div>
  );
}
