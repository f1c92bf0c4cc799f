/*
 * Draws the column of connector stickers and, if toggling is allowed, the button that opens the
 * source picker. Each entry is a plain string that is resolved in turn as the browser marker, a
 * known command-line tool or the slug of a source. A source that isn't usable gets a sticker with
 * a fix, which starts the sign-in from here. The only state kept is whether a source's sign-in is
 * under way.
 */
import { BROWSER_TOOL_MARKER } from '@velto/shared/air/spec';
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { isSourceUsable, type LoadedSource } from '@velto/shared/sources/types';
import { Globe, Plus } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../../lib/desktop-api.ts';
import { SourceSelectorPopover } from '../../../chat-input/index.ts';
import { SourceAvatar } from '../../../entities/avatars/SourceAvatar.tsx';
import { toast } from '../../../ui/toaster.tsx';
import { cliChipForMarker } from './cli-icons.ts';
import { Sticker } from './Sticker.tsx';

function SourceSticker({ source, isLit }: { source: LoadedSource; isLit: boolean }) {
  const { t } = useTranslation();
  const [isUnderWay, setUnderWay] = useState(false);
  const { name, slug, mcp, api } = source.config;
  const resolveConnector = async () => {
    // Only OAuth can be completed from the sticker; sources with another kind of authentication,
    // or none stated, get a hint instead. The MCP setting is read before the API one.
    if ((mcp?.authType ?? api?.authType) !== 'oauth') return void toast.info(t('air.connectors.needsSetup', { name }));
    setUnderWay(true);
    // A rejected call is turned into a failed result, so the lines below run either way. Without
    // that the sticker would stay disabled after an error.
    const result = await desktopApi()
      .performOAuth({ sourceSlug: slug })
      .catch((error: unknown) => ({ success: false, error }));
    setUnderWay(false);
    if (!result.success) toast.error(describeFailure(result) ?? t('air.connectors.signInFailed'));
  };
  const fix = { label: t('air.connectors.needsSignIn', { name }), isUnderWay, start: () => void resolveConnector() };
  // The fix is passed only for an unusable source, and its presence is what makes the sticker a
  // button.
  return (
    <Sticker name={name} isLit={isLit} fix={isSourceUsable(source) ? undefined : fix}>
      <SourceAvatar source={source} size="lg" />
    </Sticker>
  );
}

function EntrySticker({ entry, sources, isLit }: { entry: string; sources: LoadedSource[]; isLit: boolean }) {
  const { t } = useTranslation();
  const cli = cliChipForMarker(entry);
  if (entry === BROWSER_TOOL_MARKER) {
    return (
      <Sticker name={t('air.connectors.browser')} isLit={isLit}>
        <Globe className="text-muted size-[22px]" strokeWidth={1.5} />
      </Sticker>
    );
  }
  if (cli) {
    // Some logos are black.
    return (
      <Sticker name={cli.name} isLit={isLit}>
        <img src={cli.icon} alt="" draggable={false} className="size-[26px] rounded-sm dark:bg-[#fff] dark:p-0.5" />
      </Sticker>
    );
  }
  // An entry that matches no source, such as the slug of one since removed, renders nothing.
  const source = sources.find(({ config }) => config.slug === entry);
  return source && <SourceSticker source={source} isLit={isLit} />;
}

interface AirNodeConnectorsProps {
  sources: LoadedSource[];
  /** Slugs and markers, in the order of the stickers. */
  entries: readonly string[];
  /** What the next message may use; the other entries were used earlier. */
  enabledSlugs: string[];
  /**
   * Holds the same strings as `entries`, since a sticker is lit by an exact match.
   */
  activeSlugs: ReadonlySet<string>;
  /**
   * Without it the list is read-only and the add button is left out.
   */
  onToggleSlug?: (slug: string) => void;
}

export function AirNodeConnectors({
  sources,
  entries,
  enabledSlugs,
  activeSlugs,
  onToggleSlug,
}: AirNodeConnectorsProps) {
  const { t } = useTranslation();
  // Entries serve as React keys, so the caller has to pass them without duplicates.
  return (
    <ul className="flex flex-col items-end gap-2">
      {entries.map((entry) => (
        <EntrySticker key={entry} entry={entry} sources={sources} isLit={activeSlugs.has(entry)} />
      ))}
      {onToggleSlug && (
        <li className="pointer-events-auto mr-3">
          <SourceSelectorPopover
            sources={sources}
            selectedSlugs={enabledSlugs}
            onToggleSlug={onToggleSlug}
            side="right"
          >
            <button
              type="button"
              aria-label={t('air.connectors.add')}
              title={t('air.connectors.add')}
              className="border-line-strong text-faint hover:border-accent hover:text-accent-ink hover:bg-paper grid size-10 place-items-center rounded-lg border border-dashed transition-colors"
            >
              <Plus className="size-4" />
            </button>
          </SourceSelectorPopover>
        </li>
      )}
    </ul>
  );
}
