import { desktopApi } from '../desktop-api.ts';
import { tameSvg } from './svg.ts';

export const isSvg = (content: string): boolean => !content.startsWith('data:');

/**
 * The one way to an icon of a workspace, by its path or web address: the text of an SVG, else a data URL. Whoever made
 * the icon, the window can draw it in a moment; one that it can't is a picture of itself, or missing.
 */
export async function readIcon(workspaceId: string, place: string): Promise<string | undefined> {
  const content = await desktopApi().readWorkspaceImage(workspaceId, place);
  return content && isSvg(content) ? tameSvg(content) : (content ?? undefined);
}
