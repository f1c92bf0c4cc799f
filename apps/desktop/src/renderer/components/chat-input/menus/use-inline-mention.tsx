import { AGENTS_PLUGIN_NAME, MENTION_PATTERNS } from '@velto/shared/mentions/index';
import type { FileSearchResult } from '@velto/shared/protocol/host';
import type { LoadedSkill } from '@velto/shared/skills/types';
import { toSearched } from '@velto/shared/utils/searched-text';
import { FileTypeIcon } from '@velto/ui';
import { Folder } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { SkillAvatar } from '../../entities/avatars/SkillAvatar.tsx';
import { SourceAvatar } from '../../entities/avatars/SourceAvatar.tsx';
import type { MentionProps } from '../composer/composer-props.ts';
import { rowsOf, type InlineMenuContent, type InlineMenuRow } from './InlineMenu.tsx';

const SEARCH_DELAY_MS = 150;
/** An answer of this length may have been cut off, so a longer query can find more. */
const SERVER_LIMIT = 50;

interface Answer {
  query: string;
  hits: FileSearchResult[];
}

export const filterCacheResults = (hits: FileSearchResult[], query: string): FileSearchResult[] =>
  hits.filter(({ relativePath }) => toSearched(relativePath).includes(toSearched(query)));

const covers = (answer: Answer | undefined, query: string): boolean =>
  answer !== undefined &&
  (answer.query === query || (query.startsWith(answer.query) && answer.hits.length < SERVER_LIMIT));

/** Files for a query that grows key by key: the server is asked only where its last answer can't tell. */
function useFileSearch(basePath: string | undefined, query: string) {
  const [answer, setAnswer] = useState<Answer>();
  const isWanted = Boolean(basePath && query);
  if (!isWanted && answer) setAnswer(undefined);
  const isSearching = isWanted && !covers(answer, query);
  useEffect(() => {
    if (!isSearching || !basePath) return undefined;
    let isCurrent = true;
    const timer = setTimeout(async () => {
      const hits = await desktopApi()
        .searchFiles(basePath, query)
        .catch((error: unknown) => void console.warn('[mention] The file search failed:', error));
      if (isCurrent) setAnswer({ query, hits: hits ?? [] });
    }, SEARCH_DELAY_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [isSearching, basePath, query]);
  return { files: filterCacheResults(answer?.hits ?? [], query), isSearching };
}

/** A bracket without its partner would end a token early, so such a path goes in as plain text. */
function pathToken(kind: 'file' | 'folder', path: string): string {
  const token = `[${kind}:${path}]`;
  return token.match(MENTION_PATTERNS[kind])?.[0] === token ? `${token} ` : `\`${path}\` `;
}

/** The agent's skill tool names a skill by plugin and slug, in Latin letters. Any other folder is a file to read. */
function skillToken({ slug, source, path }: LoadedSkill, workspaceId?: string): string {
  const plugin = source === 'workspace' ? workspaceId : AGENTS_PLUGIN_NAME;
  const token = `[skill:${plugin ? `${plugin}:` : ''}${slug}]`;
  return token.match(MENTION_PATTERNS.skill)?.[0] === token ? `${token} ` : pathToken('file', `${path}/SKILL.md`);
}

function fileRow({ name, type, relativePath }: FileSearchResult): InlineMenuRow {
  const isFolder = type === 'directory';
  return {
    id: relativePath,
    icon: isFolder ? <Folder /> : <FileTypeIcon fileName={name} />,
    label: name,
    detail: relativePath.slice(0, -name.length).replace(/[\\/]$/, ''),
    insert: pathToken(isFolder ? 'folder' : 'file', relativePath),
  };
}

/** The "@" menu for what was typed after the sign; nothing while there is no query. */
export function useInlineMention(query: string | undefined, props: MentionProps): InlineMenuContent | null {
  const { t } = useTranslation();
  const { skills = [], sources = [], colleagues = [], workspaceId, mentionSkillsOnly } = props;
  const { files, isSearching } = useFileSearch(mentionSkillsOnly ? undefined : props.workingDirectory, query ?? '');
  if (query === undefined) return null;

  const matches = ({ id, label }: InlineMenuRow) => `${label}\0${id}`.toLowerCase().includes(query.toLowerCase());
  const skillRows = skills.map((skill) => ({
    id: skill.slug,
    icon: <SkillAvatar skill={skill} size="sm" workspaceId={workspaceId} />,
    label: skill.metadata.name || skill.slug,
    kind: mentionSkillsOnly ? undefined : t('common.skill'),
    insert: skillToken(skill, workspaceId),
  }));
  const sourceRows = sources
    .filter(({ config }) => config.slug && config.name)
    .map((source) => ({
      id: source.config.slug,
      icon: <SourceAvatar source={source} size="sm" />,
      label: source.config.name,
      kind: t('common.source'),
      insert: `[source:${source.config.slug}] `,
    }));
  const colleagueRows = colleagues.map(({ id, name }) => ({
    id,
    label: name,
    kind: t('composer.colleague'),
    insert: `[colleague:${id}] `,
  }));
  const sections = [
    { id: 'colleagues', rows: colleagueRows.filter(matches) },
    { id: 'skills', rows: skillRows.filter(matches) },
    { id: 'sources', rows: sourceRows.filter(matches) },
    { id: 'files', rows: files.map(fileRow) },
  ].filter(({ id }) => !mentionSkillsOnly || id === 'skills');
  // Spaces are for names that hold some; otherwise the sentence has simply gone on.
  if (/\s/.test(query) && rowsOf(sections).length === 0) return null;
  const name = t('chat.mentionFilesSkillsSources');
  const emptyText = query && t(isSearching ? 'common.loading' : 'common.noResults');
  return {
    name,
    sections,
    emptyText,
    isLoading: isSearching,
    ...(mentionSkillsOnly ? { width: 208 } : { header: name, width: 320 }),
  };
}
