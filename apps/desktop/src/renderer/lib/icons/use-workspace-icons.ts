import { isIconUrl } from '@velto/shared/icons/constants';
import { svgToDataUrl } from '@velto/ui/foreign/draw-apart';
import { useEffect, useMemo, useState } from 'react';
import { isSvg, readIcon } from './read-icon.ts';

interface WorkspaceWithIcon {
  id: string;
  /** A web address, or a file's with the time of its last change, so that a new picture has a new address. */
  iconUrl?: string;
}

const pictures = new Map<string, { sourceUrl: string; dataUrl: string }>();

function knownIcon({ id, iconUrl }: WorkspaceWithIcon): string | undefined {
  const picture = pictures.get(id);
  return picture && picture.sourceUrl === iconUrl ? picture.dataUrl : undefined;
}

function knownIcons(workspaces: readonly WorkspaceWithIcon[]): ReadonlyMap<string, string> {
  const icons = new Map<string, string>();
  for (const workspace of workspaces) {
    const icon = knownIcon(workspace);
    if (icon) icons.set(workspace.id, icon);
  }
  return icons;
}

function placeOf(iconUrl = ''): string | undefined {
  if (isIconUrl(iconUrl)) return iconUrl;
  return iconUrl.startsWith('file://') ? iconUrl.split(/[\\/]/).at(-1)?.split('?')[0] : undefined;
}

async function loadIcon(workspace: WorkspaceWithIcon): Promise<void> {
  const { id, iconUrl } = workspace;
  const place = placeOf(iconUrl);
  if (!iconUrl || !place || knownIcon(workspace)) return;
  try {
    const content = await readIcon(id, place);
    if (content) pictures.set(id, { sourceUrl: iconUrl, dataUrl: isSvg(content) ? svgToDataUrl(content) : content });
  } catch (error) {
    console.error(`Failed to load icon for workspace ${id}:`, error);
  }
}

/** Addresses that an image can show, by workspace id. Pass the same list until the workspaces change. */
export function useWorkspaceIcons(workspaces: readonly WorkspaceWithIcon[]): ReadonlyMap<string, string> {
  const [icons, setIcons] = useState(() => knownIcons(workspaces));
  useEffect(() => {
    let isCurrent = true;
    const show = () => isCurrent && setIcons(knownIcons(workspaces));
    // Each by itself: a website that doesn't answer would keep all others waiting.
    for (const workspace of workspaces) void loadIcon(workspace).then(show);
    return () => {
      isCurrent = false;
    };
  }, [workspaces]);
  return icons;
}

export function useWorkspaceIcon(workspace?: WorkspaceWithIcon | null): string | undefined {
  const { id, iconUrl } = workspace ?? {};
  const list = useMemo(() => (id ? [{ id, iconUrl }] : []), [id, iconUrl]);
  return useWorkspaceIcons(list).get(id ?? '');
}
