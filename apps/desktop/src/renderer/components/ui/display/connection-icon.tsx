/*
 * Shows the logo that belongs to a connection, or a brain symbol where none is found. The source
 * comes from `getProviderIcon`, and `ProviderIcon` draws it or the fallback. On request a hint
 * below names the connection and its default model.
 */
import type { LlmConnectionWithStatus } from '@velto/shared/config/llm/llm-connections';
import { getModelDisplayName } from '@velto/shared/config/models';
import { cn, Hint } from '@velto/ui';
import { Brain } from 'lucide-react';
import { getProviderIcon } from '../../../lib/providers/provider-icons.ts';
import { ProviderIcon } from './provider-icon.tsx';

interface ConnectionIconProps {
  connection: Pick<LlmConnectionWithStatus, 'name' | 'baseUrl' | 'piAuthProvider' | 'defaultModel'> & {
    providerType?: string;
    type?: string;
  };
  size?: number;
  className?: string;
  showTooltip?: boolean;
}

/** The mark of a connection's provider. */
export function ConnectionIcon({ connection, size = 16, className, showTooltip }: ConnectionIconProps) {
  const { name, providerType, type, baseUrl, piAuthProvider, defaultModel } = connection;
  // `||` rather than `??`, so that an empty `providerType` also gives way to `type`.
  const src = getProviderIcon(providerType || type || '', baseUrl, piAuthProvider);
  // The box has a fixed size, so the layout is the same with or without a logo. The tinted ground
  // is for the fallback alone, whose symbol takes 70 percent of the box: 11 px at a size of 16.
  const mark = (
    <span
      className={cn(
        'inline-flex shrink-0 items-center justify-center overflow-hidden rounded-xs',
        !src && 'bg-foreground/10',
        className,
      )}
      style={{ width: size, height: size }}
    >
      <ProviderIcon
        src={src}
        className="size-full"
        fallback={<Brain size={Math.round(size * 0.7)} className="opacity-50" />}
      />
    </span>
  );
  if (!showTooltip) return mark;
  return (
    <Hint side="bottom" label={defaultModel ? `${name} · ${getModelDisplayName(defaultModel)}` : name}>
      {mark}
    </Hint>
  );
}
