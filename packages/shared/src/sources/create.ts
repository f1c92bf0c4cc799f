/*
 * Creates a source in a workspace: picks a free slug, writes the config and guide, then sees to
 * the icon. An icon from the input is used first; without one, a logo is looked up by the
 * service's address and added to the saved config afterwards.
 */
import { randomUUID } from 'node:crypto';
import { isIconUrl } from '../icons/constants.ts';
import { validateIconValue } from '../icons/values.ts';
import { wholeOrNot } from '../utils/disk/whole-or-not.ts';
import { toPlainLetters } from '../utils/plain-letters.ts';
import { findFreeName } from '../workspaces/records.ts';
import { BUILT_IN_MCP_SERVERS } from './built-in-servers.ts';
import { starterGuide } from './guide.ts';
import { getHighQualityLogoUrl } from './logo-search.ts';
import { deriveServiceUrl } from './logo-url.ts';
import { downloadSourceIcon, getSourcePath, loadSourceConfig, saveSourceConfig, saveSourceGuide } from './storage.ts';
import type { CreateSourceInput, FolderSourceConfig } from './types.ts';

const MAX_SLUG_LENGTH = 50;

export function generateSourceSlug(root: string, name: string): string {
  const words = toPlainLetters(name).replace(/[^a-z0-9]+/g, '-');
  // Each run of other characters is already one hyphen, so one cut at each end is enough: `my
  // api!` becomes `my-api-`, then `my-api`. A name that leaves nothing gives `source`.
  const base = words.replace(/^-|-$/g, '').slice(0, MAX_SLUG_LENGTH) || 'source';
  // The tools of a source named like a built-in server would pass for that server's.
  return findFreeName(root, 'source', base, (slug) => BUILT_IN_MCP_SERVERS.has(slug));
}

/** The source is complete before its icon is fetched, which may take a while or fail. */
export async function createSource(root: string, input: CreateSourceInput): Promise<FolderSourceConfig> {
  const { name, provider, type, enabled, tagline } = input;
  const slug = generateSourceSlug(root, name);
  const icon = validateIconValue(input.icon, 'Sources');
  const now = Date.now();
  // Only the settings under the key that `type` names are kept: with `mcp`, an `api` block in the
  // input is dropped.
  const config: FolderSourceConfig = {
    id: `${slug}_${randomUUID().slice(0, 8)}`,
    name,
    slug,
    enabled: enabled ?? true,
    provider,
    type,
    createdAt: now,
    updatedAt: now,
    ...(input[type] && { [type]: input[type] }),
    ...(tagline && { tagline }),
    ...(icon && { icon }),
  };
  await wholeOrNot(getSourcePath(root, slug), () => {
    saveSourceConfig(root, config);
    saveSourceGuide(root, slug, starterGuide(name));
  });
  if (!icon) return (await addLogo(root, config)) ?? config;
  // Only an address needs a download; any other icon value is already complete in the config.
  if (isIconUrl(icon)) await downloadSourceIcon(root, slug, icon);
  return config;
}

async function addLogo(root: string, config: FolderSourceConfig): Promise<FolderSourceConfig | undefined> {
  const serviceUrl = deriveServiceUrl(config);
  const icon = serviceUrl && (await getHighQualityLogoUrl(serviceUrl, config.provider));
  // The icon enters the config only after its download has worked.
  if (!icon || !(await downloadSourceIcon(root, config.slug, icon))) return undefined;
  // The source may have been changed or deleted while its logo was fetched.
  const current = loadSourceConfig(root, config.slug);
  // An icon set in the meantime goes before the found logo, and a deleted source is not written
  // back.
  if (!current || current.icon) return undefined;
  // This spreads the record just loaded, as the older `config` would undo changes saved during the
  // fetch.
  saveSourceConfig(root, { ...current, icon });
  return { ...current, icon };
}
