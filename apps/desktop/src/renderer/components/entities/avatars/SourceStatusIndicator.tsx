/*
 * Works out how a source's connection stands and shows it as a coloured dot with a tooltip.
 * deriveConnectionStatus judges by what the config records; useConnectionStatus takes a
 * 'connected' from it and tests that against the latest attempt. ConnectionDot adds the error text
 * and passes both to SourceStatusIndicator, which knows nothing of sources.
 */
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { sourceNeedsAuthentication, type LoadedSource, type SourceConnectionStatus } from '@velto/shared/sources/types';
import { cn, Tooltip, TooltipContent, TooltipTrigger } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { useTranslation } from 'react-i18next';
import { connectionAttemptAtom, localMcpEnabledAtom } from '../../../atoms/entities/source-connections.ts';

/**
 * Titles and descriptions are translation keys. The Record type demands a row for each status, so
 * a new status doesn't compile without one.
 */
export const STATUS_LOOKS: Record<SourceConnectionStatus, { dot: string; title: string; description: string }> = {
  connected: { dot: 'bg-success', title: 'sourceStatus.connected', description: 'sourceStatus.connectedDesc' },
  needs_auth: { dot: 'bg-info', title: 'sourceStatus.needsAuth', description: 'sourceStatus.needsAuthDesc' },
  failed: { dot: 'bg-destructive', title: 'sourceStatus.failed', description: 'sourceStatus.failedDesc' },
  untested: { dot: 'bg-foreground/40', title: 'sourceStatus.untested', description: 'sourceStatus.untestedDesc' },
  local_disabled: { dot: 'bg-foreground/30', title: 'sourceStatus.disabled', description: 'sourceStatus.disabledDesc' },
};
const SIZES = { xs: 'size-1.5', sm: 'size-2', md: 'size-2.5' };

/**
 * The order decides. A stdio source is 'local_disabled' while local MCP is off, even if a failure
 * is recorded, and a recorded problem goes before the check for a sign-in. A source with nothing
 * recorded can come out as 'connected', so use useConnectionStatus for what is shown.
 */
export function deriveConnectionStatus(source: LoadedSource, localMcpEnabled: boolean): SourceConnectionStatus {
  const { type, mcp, connectionStatus } = source.config;
  if (mcp?.transport === 'stdio' && !localMcpEnabled) return 'local_disabled';
  if (connectionStatus && connectionStatus !== 'connected') return connectionStatus;
  // An agent's test records a service as connected also when it only answers that it wants a key.
  if (sourceNeedsAuthentication(source)) return 'needs_auth';
  // Only a visit tells whether a site knows the user.
  return type === 'browser' && !connectionStatus ? 'untested' : 'connected';
}

/** The status to show. A source without a sign-in has none recorded, and would count as connected untried. */
export function useConnectionStatus(source: LoadedSource): SourceConnectionStatus {
  const attempt = useAtomValue(connectionAttemptAtom(source));
  const localMcpEnabled = useAtomValue(localMcpEnabledAtom);
  const { config } = source;
  const recorded = deriveConnectionStatus(source, localMcpEnabled);
  // An attempt can't lift a recorded problem or a missing sign-in; it only counts where the record
  // says 'connected'.
  if (recorded !== 'connected') return recorded;
  // An attempt with a refusal gives 'failed' even though the record says 'connected'.
  if (attempt) return attempt.refusal ? 'failed' : 'connected';
  // Without an attempt, 'connected' needs some ground. An API source that needs no sign-in and has
  // no recorded status is 'connected' above and becomes 'untested' here.
  return config.connectionStatus || config.isAuthenticated || config.type === 'local' ? 'connected' : 'untested';
}

interface SourceStatusIndicatorProps {
  status?: SourceConnectionStatus;
  /**
   * Shown only when the status is 'failed', so it may be passed along with any other.
   */
  errorMessage?: string;
  size?: keyof typeof SIZES;
  className?: string;
}

export function SourceStatusIndicator({
  status = 'untested',
  errorMessage,
  size = 'sm',
  className,
}: SourceStatusIndicatorProps) {
  const { t } = useTranslation();
  const { dot, title, description } = STATUS_LOOKS[status];
  // Colour alone says nothing to a screen reader, so the dot is an image named by its title. Only
  // 'connected' pulses, and not for users who ask for reduced motion.
  return (
    <Tooltip>
      <TooltipTrigger>
        <span
          role="img"
          aria-label={t(title)}
          className={cn('relative inline-flex shrink-0 rounded-full', SIZES[size], dot, className)}
        >
          {status === 'connected' && (
            <span className="bg-success/60 size-full rounded-full [animation-duration:2s] motion-safe:animate-ping" />
          )}
        </span>
      </TooltipTrigger>
      <TooltipContent side="top">
        <span className="flex max-w-64 flex-col wrap-anywhere">
          <span className="font-medium">{t(title)}</span>
          <span className="opacity-60">
            {t(description)}
            {status === 'failed' && errorMessage && `: ${errorMessage}`}
          </span>
        </span>
      </TooltipContent>
    </Tooltip>
  );
}

interface ConnectionDotProps extends Pick<SourceStatusIndicatorProps, 'size' | 'className'> {
  source: LoadedSource;
}

export function ConnectionDot({ source, ...props }: ConnectionDotProps) {
  // There may have been no attempt yet; the empty object then leaves the refusal undefined.
  const { refusal } = useAtomValue(connectionAttemptAtom(source)) ?? {};
  const { connectionError, said } = source.config;
  // A recorded error goes before the refusal of an attempt, which is shown untranslated.
  const errorMessage = connectionError ? translateEngineText(connectionError, said) : refusal;
  return <SourceStatusIndicator status={useConnectionStatus(source)} errorMessage={errorMessage} {...props} />;
}
