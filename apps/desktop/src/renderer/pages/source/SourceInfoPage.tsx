/*
 * Shows one source of a workspace: its menu, connection, permission rules, guide and, for an MCP
 * server, its tools. The page finds the source by slug and hands it to `Facts`, which reads the
 * permissions file first and only then lets `useTools` ask for the tools. What comes of that
 * listing is also written to the connection attempt atom of the source, so it reaches beyond this
 * page's own state. Texts come from translation keys, some of them picked by the helpers in
 * `source-facts.ts`.
 */
import { describeFailure } from '@velto/shared/i18n/engine-text';
import type { PermissionsConfigFile } from '@velto/shared/permissions/rules/permissions-schema';
import { sourceNeedsAuthentication, type LoadedSource } from '@velto/shared/sources/types';
import { useSetAtom } from 'jotai';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { connectionAttemptAtom } from '../../atoms/entities/source-connections.ts';
import { EditButton, EditPopover, getEditConfig } from '../../components/edit-popover/EditPopover.tsx';
import { SourceAvatar } from '../../components/entities/avatars/SourceAvatar.tsx';
import { SourceMenu } from '../../components/entity-lists/ResourceMenus.tsx';
import { getBrowserSignIn } from '../../components/entity-lists/source-sign-in.ts';
import { useResourceActions } from '../../components/entity-lists/use-resource-actions.tsx';
import {
  Info_Alert,
  Info_Page,
  Info_Section,
  PermissionsDataTable,
  ToolsDataTable,
} from '../../components/info/index.ts';
import { Button } from '../../components/ui/button.tsx';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useAnswer } from '../../hooks/use-answer.ts';
import { useSources } from '../../hooks/use-workspace-entities.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { MarkdownSection } from '../MarkdownSection.tsx';
import { ConnectionSection, type SourceSectionProps } from './ConnectionSection.tsx';
import {
  buildApiPermissionsData,
  buildMcpPermissionsData,
  buildToolsData,
  getPermissionsDescription,
} from './source-facts.ts';

/**
 * Both fallbacks live outside the components to keep one identity across renders; a fresh `[]` or
 * `{}` in place would look like a change to whatever compares by reference, such as the memo in
 * `Facts`.
 */
const NO_ROWS: never[] = [];
const NO_RULES: PermissionsConfigFile = {};

/** Of any other recorded state the server answers only that. */
const isConnectable = (source: LoadedSource) =>
  [undefined, 'connected'].includes(source.config.connectionStatus) && !sourceNeedsAuthentication(source);

/** Of an MCP server, once its rules are known, which decide what is allowed. */
function useTools({ workspaceId, source }: SourceSectionProps, rules: unknown) {
  const { config } = source;
  const keepAttempt = useSetAtom(connectionAttemptAtom(source));
  const { t } = useTranslation();
  // Replaces the earlier attempt whole, so an undefined refusal clears an old one. Only a
  // connectable source gets a time.
  const keep = (refusal?: string) => keepAttempt({ refusal, at: isConnectable(source) ? Date.now() : undefined });
  const list = async () => {
    // `undefined` is neither rows nor a refusal, so the tools table of an MCP source stays in its
    // loading state until the rules are there.
    if (config.type !== 'mcp' || !rules) return undefined;
    try {
      const { tools = [], error, said, lacks } = await desktopApi().getSourceMcpTools(workspaceId, config.slug);
      const refusal = describeFailure(error, said);
      // That local servers are off says nothing of this one, and would outlive the switch.
      if (lacks === 'local-servers') keepAttempt(undefined);
      else keep(refusal);
      return {
        rows: buildToolsData(tools),
        refusal: lacks === 'sign-in' ? t('sourceInfo.authenticateToViewTools') : refusal,
      };
    } catch (failure) {
      // The failure is both kept and thrown on: the atom gets its text, and the rethrow lets
      // `useAnswer` report it as `error`.
      keep(describeFailure(failure) ?? String(failure));
      throw failure;
    }
  };
  // A listing connects, or starts a program: only what changes its answer repeats it.
  const recorded = isConnectable(source) ? undefined : config.connectionStatus;
  // A string compares by content, where a new but equal config object would not. `recorded` is
  // blank both for no status and for a usable `connected`, so moving from one to the other with
  // the rest unchanged gives the same text. `rules` turns from `false` into an object once the
  // file is read, which changes the text.
  const version = JSON.stringify([config.mcp, config.isAuthenticated, config.lastTestedAt, recorded, rules]);
  const { value, error, reload } = useAnswer(list, version);
  // A thrown failure wins over a refusal that came inside an answer.
  return { rows: value?.rows, refusal: error ?? value?.refusal, reload };
}

function Facts({ workspaceId, source }: SourceSectionProps) {
  const { t } = useTranslation();
  const { config, folderPath } = source;
  const isMcp = config.type === 'mcp';
  // A source without a permissions file counts as one with no rules.
  const read = async () => (await desktopApi().getSourcePermissions(workspaceId, config.slug)) ?? NO_RULES;
  const { value: file = NO_RULES, error, isLoading } = useAnswer(read, source);
  // Every type other than `mcp` goes through the API builder, local sources included.
  const rules = useMemo(() => (isMcp ? buildMcpPermissionsData : buildApiPermissionsData)(file), [isMcp, file]);
  const { rows, refusal, reload } = useTools({ workspaceId, source }, !isLoading && file);
  const edit = folderPath && (
    <EditPopover trigger={<EditButton />} {...getEditConfig('source-permissions', folderPath)} />
  );
  // Offered only where asking again can reach the server; in any other recorded state the answer
  // would be that state once more.
  const retry = refusal && isConnectable(source) && (
    <Button variant="ghost" size="sm" onClick={reload}>
      {t('common.retry')}
    </Button>
  );
  // A failed read puts an alert in place of the rules. The tools table loads only while it has
  // neither rows nor a refusal, so an empty list ends the loading too.
  return (
    <>
      <ConnectionSection workspaceId={workspaceId} source={source} />
      <Info_Section
        title={t('sourceInfo.permissions')}
        description={t(getPermissionsDescription(config))}
        actions={edit}
      >
        {error ? (
          <Info_Alert variant="error">{error}</Info_Alert>
        ) : (
          <PermissionsDataTable data={rules} hideTypeColumn={isMcp} fullscreen />
        )}
      </Info_Section>
      {isMcp && (
        <Info_Section title={t('sourceInfo.tools')} actions={retry}>
          <ToolsDataTable data={rows ?? NO_ROWS} loading={!rows && !refusal} error={refusal} />
        </Info_Section>
      )}
    </>
  );
}

export function SourceInfoPage({ sourceSlug }: { sourceSlug: string }) {
  const { t } = useTranslation();
  const { activeWorkspaceId: workspaceId } = useAppShellContext();
  const { sources, isLoading, error } = useSources(workspaceId);
  const { actionsOf, dialog } = useResourceActions('source');
  const source = sources.find(({ config }) => config.slug === sourceSlug);
  // Stands below all the hooks, which React needs called on each render. A source that is found is
  // shown even if the list is loading or has failed, as both flags are read only here.
  if (!source) {
    return (
      <Info_Page loading={isLoading} error={error} empty={t('sourceInfo.notFound')}>
        <Info_Page.Header title={sourceSlug} />
      </Info_Page>
    );
  }
  const { config, folderPath, guide } = source;
  // `false` for a built-in source, which has no menu; the header then gets `undefined`.
  const menu = !source.isBuiltin && (
    <SourceMenu
      {...actionsOf({ slug: sourceSlug, name: config.name, folderPath })}
      onSignIn={getBrowserSignIn(workspaceId, source)}
      signedIn={config.connectionStatus === 'connected'}
    />
  );
  // An empty guide shows the same fallback text as a missing one, because `||` catches both.
  return (
    <Info_Page>
      <Info_Page.Header title={config.name} titleMenu={menu || undefined} />
      <Info_Page.Content>
        <Info_Page.Hero avatar={<SourceAvatar fluid source={source} />} title={config.name} tagline={config.tagline} />
        <Facts workspaceId={workspaceId} source={source} />
        <MarkdownSection title={t('sourceInfo.guide')} kind="source-guide" folderPath={folderPath}>
          {guide?.raw || t('skillInfo.noInstructions')}
        </MarkdownSection>
      </Info_Page.Content>
      {dialog}
    </Info_Page>
  );
}
